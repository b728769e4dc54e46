import type { AddonVideo } from '#/addons/addonTypes';
import { asRecord, numberOrNull, recordsIn, textOrNull } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { aboutDate } from './factFormats';

export interface EpisodeRating {
  episode: number;
  name: string | null;
  rating: number | null;
  votes: number;
  /** YYYY-MM-DD, like every `today` in this file. */
  airDate: string | null;
}

export interface RatedSeason {
  season: number;
  episodes: EpisodeRating[];
}

export interface EpisodeRatings {
  seasons: RatedSeason[];
}

type RatingBand = 'top' | 'good' | 'fair' | 'low' | 'none';

export const BAND_FILL = { top: '#4FA67A', good: '#9DBF7F', fair: '#D4B76A', low: '#CF8B70' } as const;
export const BAND_INK = '#10141A';

const RATING_MIN_VOTES = 3;
const RATINGS_TABLE_MAX_CELLS = 400;
const BANDS = [
  { from: 8.5, band: 'top' },
  { from: 7.5, band: 'good' },
  { from: 6.5, band: 'fair' },
] as const;
const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

const ratingsOf = (seasons: RatedSeason[]) => (seasons.length > 0 ? { seasons } : null);

export function episodeRatingsOutcome(status: number, body: unknown): EpisodeRatings | null {
  if (status !== 200) return null;
  const seasons = recordsIn(asRecord(asRecord(body).data).seasons).flatMap(({ season, episodes: given }) => {
    const episodes = recordsIn(given).flatMap(({ episode, name, rating, votes, airDate }): EpisodeRating[] => {
      if (typeof episode !== 'number') return [];
      const judged = { rating: numberOrNull(rating), votes: numberOrNull(votes) ?? 0 };
      return [{ episode, name: textOrNull(name), ...judged, airDate: textOrNull(airDate) }];
    });
    return typeof season === 'number' && episodes.length > 0 ? [{ season, episodes }] : [];
  });
  return ratingsOf(seasons);
}

const hasAiredBy = ({ airDate }: EpisodeRating, today: string) => !!airDate && airDate <= today;

export function cellBand(episode: EpisodeRating, today: string): RatingBand {
  const { rating, votes } = episode;
  if (!hasAiredBy(episode, today) || !rating || rating < 0 || votes < RATING_MIN_VOTES) return 'none';
  return BANDS.find(({ from }) => rating >= from)?.band ?? 'low';
}

/** Returns the seasons with at least one rated episode, each with all its episodes. */
export function ratedSeasons(ratings: EpisodeRatings | null, today: string): EpisodeRatings | null {
  const isRated = ({ episodes }: RatedSeason) => episodes.some((episode) => cellBand(episode, today) !== 'none');
  return ratingsOf(ratings?.seasons.filter(isRated) ?? []);
}

/** "table" has a row per season. "season" shows one season at a time, for series too large for a table. */
export function ratingsLayout(episodeCounts: readonly number[], maxColumns: number): 'table' | 'season' {
  const cells = episodeCounts.reduce((sum, count) => sum + count, 0);
  return episodeCounts.every((count) => count <= maxColumns) && cells <= RATINGS_TABLE_MAX_CELLS ? 'table' : 'season';
}

export const gridSeasons = (seasons: RatedSeason[], maxSeasons: number, showAll: boolean): RatedSeason[] =>
  showAll ? seasons : seasons.slice(0, maxSeasons);

export const showAllSeasonsLabel = ({ length }: RatedSeason[], maxSeasons: number, showAll: boolean): string | null =>
  showAll || length <= maxSeasons ? null : t('Show all {length} seasons', { length: String(length) });

export function ratingsSeasonPick(seasons: readonly number[], preferred: number | null): number {
  return preferred !== null && seasons.includes(preferred) ? preferred : (seasons[0] ?? preferred ?? 0);
}

export function ratingTooltip(season: number, rated: EpisodeRating, today: string): string {
  const { episode, name, rating, votes, airDate } = rated;
  const head = `S${season} E${episode}${name ? ` · ${name}` : ''}`;
  if (!hasAiredBy(rated, today)) {
    const when = aboutDate(airDate);
    return when ? t('{head} · airs {when}', { head, when }) : t('{head} · not aired yet', { head });
  }
  if (rating === null || cellBand(rated, today) === 'none') return t('{head} · not enough votes', { head });
  return t('{head} · {rating} ({votesCount, plural, one {{votes} vote} other {{votes} votes}})', {
    head,
    rating: rating.toFixed(1),
    votes: String(votes),
    votesCount: votes,
  });
}

const titleKey = (text: string | undefined) => text?.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');

/**
 * Finds a rated episode among the add-on's `videos`, which may be numbered differently. The video with the same number
 * matches if the air dates are at most a week apart. Otherwise, of the videos within a week of `airDate`, returns the
 * one with the same name, or else the one with the nearest date.
 */
export function ratedEpisodeTarget(
  season: number,
  episode: number,
  airDate: string | null,
  videos: readonly AddonVideo[] = [],
  name: string | null = null,
): { season: number; episode: number } {
  let nearest = { target: { season, episode }, distance: Number.POSITIVE_INFINITY };
  if (!airDate) return nearest.target;
  // NaN for an invalid date, which makes every comparison below false.
  const distanceOf = (released: string) =>
    Math.abs(Date.parse(released.slice(0, 10)) - Date.parse(airDate.slice(0, 10)));

  const same = videos.find((video) => video.season === season && video.episode === episode);
  if (same && (!same.released || distanceOf(same.released) <= WEEK_MS)) return nearest.target;

  for (const video of videos) {
    if (!video.season || video.season < 0 || video.episode === undefined || video.released === undefined) continue;
    const target = { season: video.season, episode: video.episode };
    const distance = distanceOf(video.released);
    if (distance > WEEK_MS) continue;
    if (name && titleKey(video.name ?? video.title) === titleKey(name)) return target;
    if (distance < nearest.distance) nearest = { target, distance };
  }
  return nearest.target;
}
