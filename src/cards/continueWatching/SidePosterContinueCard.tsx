import { StyleSheet, Text, View } from 'react-native';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { BADGE_PILL } from '#/cards/badges/BadgePlate';
import { t } from '#/i18n/messages';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { ProgressBar } from '../ProgressBar';
import { type ContinueCardProps, NextUpBorder, NextUpMark, OfflineBadge, styles as shared } from './ContinueCard';
import { SIDE_POSTER } from './continueCardData';
import { EpisodeChip } from './EpisodeChip';

export function SidePosterContinueCard({ entry, data, size, summary, isDownloaded }: ContinueCardProps) {
  const themedSheet = useThemedStyles(themedStyles);
  const { isNextUp, displaySeason, displayEpisode, progress, subline, posterUri, posterFallbackUri } = data;
  const isEpisode = (isNextUp || entry.type === 'series') && displaySeason != null && displayEpisode != null;
  return (
    <View style={[styles.card, themedSheet.card, size, isNextUp && themedSheet.nextUp]}>
      <NimboImage
        uri={posterUri}
        fallbackUri={posterFallbackUri}
        recyclingKey={entry.imdbId}
        fallbackLabel={data.title}
        transition={180}
        style={SIDE_POSTER}
      />
      <View style={styles.texts}>
        <View aria-hidden style={styles.badges}>
          {isEpisode && (
            <View style={styles.episode}>
              {isNextUp && <NextUpMark />}
              <Text style={shared.badgeText}>
                {t('S{displaySeason}E{displayEpisode}', { displaySeason, displayEpisode })}
              </Text>
            </View>
          )}
          <EpisodeChip summary={summary} suppressSeasonLabel />
          {isDownloaded && <OfflineBadge />}
        </View>
        <Text numberOfLines={2} style={[styles.title, themedSheet.title]}>
          {data.title}
        </Text>
        {subline && (
          <View aria-hidden style={styles.progress}>
            <ProgressBar progress={progress} height={3} style={styles.bar} />
            <Text numberOfLines={1} style={[styles.subline, themedSheet.subline]}>
              {subline}
            </Text>
          </View>
        )}
        {isNextUp && (
          <Text aria-hidden numberOfLines={1} style={[styles.subline, styles.ready, themedSheet.ready]}>
            {t('Ready to watch')}
          </Text>
        )}
      </View>
      {isNextUp && <NextUpBorder />}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { flexDirection: 'row', overflow: 'hidden', borderRadius: radius.md },
  texts: { flex: 1, minWidth: 0, padding: 10, gap: 4 },
  badges: { flexDirection: 'row', flexWrap: 'wrap', gap: 6 },
  episode: { ...BADGE_PILL, backgroundColor: 'rgba(255, 255, 255, 0.1)' },
  title: { fontSize: 14, lineHeight: 18, fontWeight: '700' },
  progress: { flexDirection: 'row', alignItems: 'center', gap: 8, marginTop: 'auto' },
  bar: { flex: 1 },
  subline: { fontSize: 11, lineHeight: 14, fontWeight: '600' },
  ready: { marginTop: 'auto' },
});

const themedStyles = themed((colors) => ({
  card: { backgroundColor: colors.cardBackground },
  nextUp: { backgroundImage: `linear-gradient(${withAlpha(colors.focus, 0.08)}, ${withAlpha(colors.focus, 0.08)})` },
  title: { color: colors.text },
  subline: { color: colors.textSecondary },
  ready: { color: colors.focus },
}));
