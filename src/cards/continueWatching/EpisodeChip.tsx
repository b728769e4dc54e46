import { type StyleProp, StyleSheet, Text, type ViewStyle } from 'react-native';
import { BADGE, BadgePlate, type BlurSource } from '#/cards/badges/BadgePlate';
import { useToday } from '#/core/useToday';
import { type EpisodeAvailabilitySummary, episodeSignal } from '#/library/episodes/episodeAvailability';
import { Clock, Sparkles } from '#/ui/icons/icons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';

interface EpisodeChipProps {
  summary: EpisodeAvailabilitySummary | null | undefined;
  /** Doesn't announce a new season, for cards that name the next episode anyway. */
  suppressSeasonLabel?: boolean;
  blurSource?: BlurSource;
  style?: StyleProp<ViewStyle>;
}

/** A badge for new episodes of a series, or the date of the next one. */
export function EpisodeChip({ summary, suppressSeasonLabel = false, blurSource, style }: EpisodeChipProps) {
  const { primary } = useThemeColors();
  const noon = new Date(`${useToday()}T12:00:00`);
  const signal = episodeSignal(summary, noon, { suppressSeasonLabel });
  if (signal.kind === 'none') return null;
  const isUpcoming = signal.kind === 'upcoming';
  return (
    <BadgePlate blurSource={blurSource} style={style}>
      {isUpcoming ? (
        <Clock size={BADGE.icon} color="rgba(255, 255, 255, 0.62)" />
      ) : (
        <Sparkles size={BADGE.icon} color={primary} />
      )}
      <Text numberOfLines={1} style={[styles.label, isUpcoming && styles.upcoming]}>
        {signal.label}
      </Text>
    </BadgePlate>
  );
}

const styles = StyleSheet.create({
  label: { color: '#ffffff', fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
  upcoming: { color: 'rgba(255, 255, 255, 0.72)' },
});
