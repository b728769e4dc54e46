import { ActivityIndicator, Pressable, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import type { Icon } from '#/ui/icons/drawnIcon';
import { Check, Download, TriangleAlert } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

export const ACTION_SIZE = 32;

export type RowDownloadState = { kind: 'saved' } | { kind: 'progress'; label: string } | { kind: 'idle' };
export type CurrentPillTone = 'accent' | 'muted' | 'warning';

export function DownloadControl({ state, onPress }: { state: RowDownloadState; onPress: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const { primary, iconStrong } = useThemeColors();
  const label =
    state.kind === 'progress'
      ? t('Downloading {label}. Open Downloads', { label: state.label })
      : state.kind === 'saved'
        ? t('Saved. Open Downloads')
        : t('Download');
  return (
    <Pressable role="button" aria-label={label} hitSlop={8} onPress={onPress} style={[styles.round, styles.download]}>
      {state.kind === 'idle' && <Download size={16} color={iconStrong} />}
      {state.kind === 'saved' && <Check size={16} color={primary} />}
      {state.kind === 'progress' && <ActivityIndicator size={16} color={primary} />}
    </Pressable>
  );
}

/** Icon for what a press on the row does. Not a button itself. */
export function RowIcon({ icon: MarkIcon }: { icon: Icon }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={[styles.round, styles.mark]}>
      <MarkIcon size={15} color={useThemeColors().textDark} />
    </View>
  );
}

export function CurrentPill({ label, tone }: { label: string; tone: CurrentPillTone }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const { color, backgroundColor, ToneIcon } = {
    accent: { color: colors.primary, backgroundColor: colors.primaryMuted, ToneIcon: Check },
    muted: { color: colors.textSecondary, backgroundColor: colors.darkSurfaceLight, ToneIcon: null },
    warning: { color: colors.warning, backgroundColor: withAlpha(colors.warning, 0.14), ToneIcon: TriangleAlert },
  }[tone];
  return (
    <View style={[styles.pill, { backgroundColor }]}>
      {ToneIcon && <ToneIcon size={12} color={color} />}
      <Text style={[styles.pillText, { color }]}>{label}</Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  round: {
    width: ACTION_SIZE,
    height: ACTION_SIZE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
  },
  download: { backgroundColor: colors.popupButton },
  mark: { backgroundColor: colors.primary },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 4,
    paddingHorizontal: 9,
    paddingVertical: 4,
    borderRadius: radius.full,
  },
  pillText: { fontSize: 11, fontWeight: '700' },
}));
