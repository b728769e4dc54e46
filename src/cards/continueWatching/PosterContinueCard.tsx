import { StyleSheet, Text, View } from 'react-native';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { BadgePlate } from '#/cards/badges/BadgePlate';
import { t } from '#/i18n/messages';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { ProgressBar } from '../ProgressBar';
import { type ContinueCardProps, NextUpBorder, NextUpMark, OfflineBadge, styles as shared } from './ContinueCard';
import { EpisodeChip } from './EpisodeChip';

/** Height of a two-line title. */
export const POSTER_CARD_TEXT_HEIGHT = scaleForTablet(7) + 2 * scaleForTablet(17);

export function PosterContinueCard({ entry, data, size, summary, isDownloaded }: ContinueCardProps) {
  const { cardBackground } = useThemeColors();
  const { isNextUp, displaySeason, displayEpisode, progress, subline, posterUri, posterFallbackUri } = data;
  const beneath = { uri: posterUri, ...size };
  return (
    <>
      <View aria-hidden style={[styles.box, size, { backgroundColor: cardBackground }]}>
        <NimboImage
          uri={posterUri}
          fallbackUri={posterFallbackUri}
          recyclingKey={entry.imdbId}
          fallbackLabel={data.title}
          transition={180}
          style={StyleSheet.absoluteFill}
        />
        {isNextUp ? <NextUpBorder /> : <ProgressBar progress={progress} style={styles.progress} />}
        <View style={styles.badges}>
          {entry.type === 'series' && displaySeason != null && displayEpisode != null && (
            <BadgePlate blurSource={beneath}>
              {isNextUp && <NextUpMark />}
              <Text style={shared.badgeText}>
                {t('S{displaySeason}·E{displayEpisode}', { displaySeason, displayEpisode })}
              </Text>
            </BadgePlate>
          )}
          {subline && (
            <BadgePlate blurSource={beneath} style={styles.subline}>
              <Text style={shared.badgeText}>{subline}</Text>
            </BadgePlate>
          )}
          <View style={styles.chip}>
            <EpisodeChip summary={summary} suppressSeasonLabel blurSource={beneath} />
          </View>
        </View>
        {isDownloaded && <OfflineBadge style={styles.offline} />}
      </View>
      <Text numberOfLines={2} style={styles.title}>
        {data.title}
      </Text>
    </>
  );
}

const styles = StyleSheet.create({
  box: { overflow: 'hidden', borderRadius: radius.md },
  progress: { position: 'absolute', bottom: 8, start: 8, end: 8 },
  badges: { position: 'absolute', top: 6, start: 6, end: 6, flexDirection: 'row', flexWrap: 'wrap', gap: 5 },
  // Aligned to the end, also if a long episode number wraps it to the next line.
  subline: { marginStart: 'auto' },
  chip: { width: '100%', alignItems: 'flex-start' },
  offline: { position: 'absolute', bottom: 18, start: 6 },
  title: { marginTop: 7, color: colors.text, fontSize: 13, lineHeight: 17, fontWeight: '600' },
});
