import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { BADGE } from '#/cards/badges/BadgePlate';
import { t } from '#/i18n/messages';
import type { EpisodeAvailabilitySummary } from '#/library/episodes/episodeAvailability';
import { IGNORES_LONG_PRESS } from '#/platform/views/viewStyles';
import { Download, SkipForward } from '#/ui/icons/icons';
import type { CardSize } from '#/ui/layout/cardShape';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { backdropCardLine } from '../cardText';
import type { ContinueCardData, ContinueEntry } from './continueCardData';

export interface ContinueCardProps {
  entry: ContinueEntry;
  data: ContinueCardData;
  size: CardSize;
  summary: EpisodeAvailabilitySummary | undefined;
  isDownloaded: boolean;
}

interface ContinueCardFrameProps extends Pick<ContinueCardProps, 'entry' | 'data'> {
  onPress: (entry: ContinueEntry) => void;
  onLongPress: ((entry: ContinueEntry) => void) | undefined;
  width: number;
  children: ReactNode;
}

/** The button around a card of any layout. Screen readers get the title from `children`, and the progress as a hint. */
export function ContinueCardFrame({ entry, data, width, onPress, onLongPress, children }: ContinueCardFrameProps) {
  const { displaySeason: season, displayEpisode: episode, isNextUp, subline } = data;
  const line = backdropCardLine({ type: entry.type, season, episode, isNextUp, subline });
  return (
    <Pressable
      {...IGNORES_LONG_PRESS}
      role="button"
      accessibilityHint={line ?? undefined}
      onPress={() => onPress(entry)}
      onLongPress={onLongPress && (() => onLongPress(entry))}
      style={({ pressed }) => [styles.card, { width }, pressed && styles.pressed]}
    >
      {children}
    </Pressable>
  );
}

/** An overlay instead of a border, so that the image keeps its size. */
export function NextUpBorder() {
  return <View style={[StyleSheet.absoluteFill, styles.border, useThemedStyles(themedStyles).border]} />;
}

export function NextUpMark() {
  const { primary } = useThemeColors();
  return (
    <>
      <SkipForward size={10} color={primary} />
      <Text style={[styles.badgeText, { color: primary }]}>{t('Next Up')}</Text>
    </>
  );
}

export function OfflineBadge({ style }: { style?: StyleProp<ViewStyle> }) {
  return (
    <View style={[styles.offline, style]}>
      <Download size={10} strokeWidth={3} color={OFFLINE_TEXT} />
      <Text style={[styles.badgeText, { color: OFFLINE_TEXT }]}>{t('Saved')}</Text>
    </View>
  );
}

const OFFLINE_TEXT = '#04210f';

export const styles = StyleSheet.create({
  card: { borderRadius: radius.md },
  pressed: { opacity: 0.8 },
  border: { borderWidth: 1, borderRadius: radius.md, pointerEvents: 'none' },
  badgeText: { color: '#ffffff', fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
  offline: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    height: BADGE.height,
    paddingHorizontal: BADGE.padX,
    gap: BADGE.gap,
    borderRadius: BADGE.radius,
    backgroundColor: '#4ade80',
  },
});

const themedStyles = themed((colors) => ({
  border: { borderColor: withAlpha(colors.focus, 0.55) },
}));
