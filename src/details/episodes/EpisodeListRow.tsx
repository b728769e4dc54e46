/*
 * Draws one episode of a list as a pressable row, with its still beside its facts, title and
 * overview. Most texts arrive already formatted, and the row decides which of them to show and how
 * the viewing state appears on the still. It keeps no state of its own: progress, ticks and blur
 * come from the props, and both press handlers hand the episode back to the parent.
 */
import { StyleSheet, Text, View } from 'react-native';
import { STILL_LOAD_TIMEOUT_MS } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { BADGE } from '#/cards/badges/BadgePlate';
import { FinishedBadge } from '#/cards/badges/FinishedBadge';
import { ProgressBar } from '#/cards/ProgressBar';
import { t } from '#/i18n/messages';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Play, Star } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { type EpisodeViewState, NO_SEASON } from './episodeLabels';
import type { TitleEpisode } from './titleEpisodes';

export const EPISODE_THUMB_WIDTH = 140;

/**
 * `state` is left out because the row works from the separate values `tick`, `dim` and
 * `progressPct`.
 */
export interface EpisodeListRowProps extends Omit<EpisodeViewState, 'state'> {
  ep: TitleEpisode;
  title: string;
  /**
   * Without it the still shows a play icon, even if `stillFallback` is set, since the fallback is
   * only passed to the image.
   */
  stillUri: string | undefined;
  stillFallback: string | undefined;
  runtime: string | null;
  rating: string | null;
  date: string | null;
  /**
   * Only darkens the still. Whether a press plays the episode depends on `scheduled`, so an
   * unaired episode can still be pressed.
   */
  unaired: boolean;
  /** Whether the episode can't be played yet, since the add-on doesn't allow it before the release date. */
  scheduled: boolean;
  /**
   * Blurs the still and makes it fainter. The title and overview stay readable.
   */
  blurred: boolean;
  /** Whether this episode's progress can't be saved. False for a title without an IMDb id, whose page says so once. */
  untracked: boolean;
  /**
   * Takes the episode as an argument, so a list can pass one function to all its rows.
   */
  onPress: (ep: TitleEpisode) => void;
  onLongPress: (ep: TitleEpisode) => void;
}

export function EpisodeListRow(props: EpisodeListRowProps) {
  const { ep, title, stillUri, stillFallback, runtime, rating, date, tick, dim, progressPct } = props;
  const { unaired, scheduled, blurred, untracked, onPress, onLongPress } = props;
  const styles = useThemedStyles(themedStyles);
  const { textMuted } = useThemeColors();
  // Shown only if the season isn't NO_SEASON.
  const numbers = t('S{season} · E{episode}', { season: String(ep.season), episode: String(ep.episode) });
  // For a date of "4 Mar", a scheduled episode shows "Scheduled 4 Mar" and another just "4 Mar".
  // Without a date nothing is shown, scheduled or not.
  const day = date && scheduled ? t('Scheduled {date}', { date }) : date;
  // Puts into words what the badge and the bar show, for the accessibility hint. Progress takes
  // precedence over the tick, and 0 counts as progress because only null means none: 42.6 gives
  // "43 % watched". With neither, the value is false and the hint's filter removes it.
  const seen =
    progressPct === null
      ? tick && t('Watched')
      : t('{percent} % watched', { percent: String(Math.round(progressPct)) });

  // The order of the children in the still matters, since later ones are painted on top: the dark
  // layer covers the image, but not the badge or the progress bar. There is one dark layer at
  // most, and the stronger one for unaired episodes wins over `dim`. The overview is hidden from
  // screen readers, which keeps them from reading it out for each row.
  return (
    <NimboPressable
      {...WIDE_HOVER_EFFECT}
      role="button"
      aria-disabled={scheduled}
      accessibilityHint={[seen, t('Press and hold for watched options')].filter(Boolean).join('. ')}
      pressScale={0.985}
      delayLongPress={400}
      onPress={() => {
        // `aria-disabled` only announces the state, so the press has to be ignored here. The
        // control itself isn't disabled, and a long press still opens the watched options for a
        // scheduled episode.
        if (!scheduled) onPress(ep);
      }}
      onLongPress={() => onLongPress(ep)}
      style={styles.row}
    >
      <View style={styles.still}>
        {stillUri ? (
          <NimboImage
            uri={stillUri}
            fallbackUri={stillFallback}
            loadTimeoutMs={STILL_LOAD_TIMEOUT_MS}
            recyclingKey={ep.video.id}
            placeholder={false}
            blurRadius={blurred ? 14 : 0}
            style={[StyleSheet.absoluteFill, blurred && styles.blurred]}
          />
        ) : (
          <Play size={22} color={textMuted} />
        )}
        {(dim || unaired) && <View style={[StyleSheet.absoluteFill, unaired ? styles.unaired : styles.dim]} />}
        {tick && <FinishedBadge />}
        {progressPct !== null && <ProgressBar progress={Math.min(progressPct, 100)} style={styles.progress} />}
      </View>
      <View style={styles.texts}>
        <View style={styles.facts}>
          {ep.season !== NO_SEASON && <Text style={[styles.fact, styles.numbers]}>{numbers}</Text>}
          {runtime && <Text style={styles.fact}>{runtime}</Text>}
          {rating && (
            <View style={styles.rating}>
              <Star size={11} color={BADGE.rating} />
              <Text style={styles.fact}>{rating}</Text>
            </View>
          )}
          {day && <Text style={styles.fact}>{day}</Text>}
        </View>
        <Text numberOfLines={1} style={styles.title}>
          {title}
        </Text>
        {!!ep.video.overview && (
          <Text aria-hidden numberOfLines={2} style={styles.overview}>
            {ep.video.overview}
          </Text>
        )}
        {untracked && (
          <Text numberOfLines={1} style={styles.untracked}>
            {t('Progress not saved for this episode')}
          </Text>
        )}
      </View>
    </NimboPressable>
  );
}

/**
 * Overrides the default `position: relative`, for which the browser would paint each text in a layer of its own. A long
 * list has hundreds.
 */
const IN_FLOW = { position: 'static' } as const;

/**
 * The still has a fixed size and clips its content, so the image and the dark layer follow the
 * rounded corners, while `texts` takes the remaining width. `progress` uses `start` and `end`,
 * which work for both writing directions. `numbers` doesn't need IN_FLOW because it is applied on
 * top of `fact`, but a new text style used alone does.
 */
const themedStyles = themed((colors) => ({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingVertical: 7, borderRadius: radius.md },
  still: {
    width: EPISODE_THUMB_WIDTH,
    height: 80,
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    borderRadius: radius.md,
    backgroundColor: colors.buttonSlate,
  },
  blurred: { opacity: 0.65 },
  dim: { backgroundColor: 'rgba(0, 0, 0, 0.42)' },
  unaired: { backgroundColor: 'rgba(0, 0, 0, 0.6)' },
  progress: { position: 'absolute', start: 6, end: 6, bottom: 6 },
  texts: { flex: 1, gap: 3 },
  facts: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: 8 },
  fact: { ...IN_FLOW, color: colors.textSecondary, fontSize: 11, lineHeight: 15, fontWeight: '500' },
  numbers: { color: colors.primary, fontWeight: '700' },
  rating: { flexDirection: 'row', alignItems: 'center', gap: 3 },
  title: { ...IN_FLOW, color: colors.text, fontSize: 15, lineHeight: 20, fontWeight: '700' },
  overview: { ...IN_FLOW, color: colors.textSecondary, fontSize: 12, lineHeight: 17 },
  untracked: { ...IN_FLOW, color: colors.warning, fontSize: 11, lineHeight: 15 },
}));
