import { Text, View } from 'react-native';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { AlertCircle, ShieldCheck } from '../icons/icons';

interface FormNoticeProps {
  text: string | undefined;
  kind?: 'error' | 'good';
}

const ICONS: Record<NonNullable<FormNoticeProps['kind']>, Icon> = { error: AlertCircle, good: ShieldCheck };

/** The result of submitting a form, above its fields. Screen readers announce it. */
export function FormNotice({ text, kind = 'error' }: FormNoticeProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  if (!text) return null;
  const NoticeIcon = ICONS[kind];
  const color = kind === 'error' ? ERROR_TEXT : primary;
  return (
    <View role={kind === 'error' ? 'alert' : 'status'} style={[styles.band, styles[kind]]}>
      <NoticeIcon size={18} color={color} />
      <Text style={[styles.text, { color }]}>{text}</Text>
    </View>
  );
}

/** A lighter error colour, readable on the red background. */
const ERROR_TEXT = '#fca5a5';

const themedStyles = themed((colors) => ({
  band: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    paddingVertical: spacing.md,
    paddingHorizontal: 14,
    borderRadius: radius.lg,
  },
  error: { backgroundColor: withAlpha(colors.error, 0.14) },
  good: { backgroundColor: colors.primaryMuted },
  text: { flex: 1, fontSize: 14, lineHeight: 19, fontWeight: '500' },
}));
