import { Text, View } from 'react-native';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { AlertCircle, ShieldCheck } from '../icons/icons';

interface FormNoticeProps {
  /** Nothing is drawn without one. */
  text: string | undefined;
  kind?: 'error' | 'good';
}

const ICONS: Record<NonNullable<FormNoticeProps['kind']>, Icon> = { error: AlertCircle, good: ShieldCheck };

/** What came of sending a form, in a band above its fields. A screen reader reads it out as it appears. */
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

/** The error colour, light enough to be read on its own tint. */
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
