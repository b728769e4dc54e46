import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { backdropCardLine } from '../cardText';
import { ProgressBar } from '../ProgressBar';
import { type ContinueCardProps, NextUpBorder, OfflineBadge } from './ContinueCard';
import { cardArtView } from './cardArt';
import { EpisodeChip } from './EpisodeChip';
import { useContinueArt } from './useContinueArt';

/** Blur radius of the poster that is shown until the backdrop is known. */
const STAND_IN_BLUR = 14;

export function BackdropContinueCard({ entry, data, size, summary, isDownloaded }: ContinueCardProps) {
  const themedSheet = useThemedStyles(themedStyles);
  const { isNextUp, displaySeason, displayEpisode, progress, subline, posterUri, posterFallbackUri, backdropUri } =
    data;
  const art = useContinueArt(data.imdbId);
  const { backdrop, logo, ready } = cardArtView(art, backdropUri);
  const [failedLogo, setFailedLogo] = useState<string | null>(null);
  const background = ready ? backdrop || posterUri : undefined;
  const line = backdropCardLine({
    type: entry.type,
    season: displaySeason,
    episode: displayEpisode,
    year: art === 'pending' ? null : art?.year,
    isNextUp,
    subline,
  });
  const hasBar = !isNextUp && progress > 0;

  return (
    <View style={[styles.card, themedSheet.card, size]}>
      <NimboImage
        uri={background}
        fallbackUri={backdropUri ? posterUri : posterFallbackUri}
        recyclingKey={entry.imdbId}
        transition={240}
        blurRadius={ready ? 0 : STAND_IN_BLUR}
        style={StyleSheet.absoluteFill}
      />
      <View
        // Labels the image until the logo or title is rendered.
        {...(!ready && { role: 'img', 'aria-label': data.title })}
        style={[StyleSheet.absoluteFill, styles.shade, isNextUp && themedSheet.nextUpShade]}
      />
      <View aria-hidden style={styles.badges}>
        <EpisodeChip summary={summary} suppressSeasonLabel blurSource={{ uri: background, ...size }} />
        {isDownloaded && <OfflineBadge />}
      </View>
      <View style={[styles.texts, hasBar && styles.aboveBar]}>
        {ready && logo && logo !== failedLogo && (
          <NimboImage
            uri={logo}
            aria-label={data.title}
            recyclingKey={`logo:${data.imdbId}`}
            contentFit="contain"
            contentPosition="start bottom"
            placeholder={false}
            transition={240}
            onFailed={() => setFailedLogo(logo)}
            style={{ width: Math.round(0.6 * size.width), height: 36 }}
          />
        )}
        {ready && (!logo || logo === failedLogo) && (
          <Text numberOfLines={2} style={styles.title}>
            {data.title}
          </Text>
        )}
        {line && (
          <Text aria-hidden numberOfLines={1} style={[styles.line, isNextUp && themedSheet.nextUpLine]}>
            {line}
          </Text>
        )}
      </View>
      {hasBar && <ProgressBar progress={progress} style={styles.progress} />}
      {isNextUp && <NextUpBorder />}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { overflow: 'hidden', borderRadius: radius.md },
  shade: {
    backgroundImage:
      'linear-gradient(to bottom, rgba(5, 8, 15, 0.04) 0%, rgba(5, 8, 15, 0.14) 40%, rgba(5, 8, 15, 0.86) 100%)',
    pointerEvents: 'none',
  },
  badges: { position: 'absolute', top: 10, start: 10, end: 10, flexDirection: 'row', flexWrap: 'wrap', gap: 6 },
  texts: { position: 'absolute', start: 12, end: 12, bottom: 10, gap: 7 },
  aboveBar: { bottom: 16 },
  title: { color: '#ffffff', fontSize: 16, lineHeight: 20, fontWeight: '800' },
  line: { color: 'rgba(255, 255, 255, 0.82)', fontSize: 12, lineHeight: 16, fontWeight: '500' },
  progress: { position: 'absolute', bottom: 8, start: 12, end: 12 },
});

const themedStyles = themed((colors) => ({
  card: { backgroundColor: colors.cardBackground },
  nextUpShade: {
    backgroundImage: `linear-gradient(to bottom, ${withAlpha(colors.focus, 0.06)} 0%, rgba(5, 8, 15, 0.16) 40%, rgba(5, 8, 15, 0.9) 100%)`,
  },
  nextUpLine: { color: colors.primary, fontWeight: '700' },
}));
