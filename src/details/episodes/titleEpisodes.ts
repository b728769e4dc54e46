import type { AddonVideo } from '#/addons/addonTypes';
import { clamp } from '#/core/values/numbers';
import { airedEpisodes, groupEpisodesBySeason, hasAired, hasSeasonAndEpisode } from '#/library/episodes/episodeHelpers';
import {
  type EpisodeContext,
  type EpisodeKey,
  episodeKeyFor,
  episodeKeyString,
} from '#/library/episodes/episodeIdMapping';
import { bySeasonAndEpisode } from '#/library/episodes/markedHistoryRows';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { isWatchedRow } from '#/library/history/watchedRule';
import { detailsEntryPoint } from './detailsEntryPoint';
import { type EpisodeViewState, episodeViewState, NO_SEASON } from './episodeLabels';

/** A catalogue's video with the matching IMDb episode. */
export interface KeyedVideo {
  video: AddonVideo;
  /** Undefined if the video can't be tracked. */
  key: EpisodeKey | undefined;
}

/** A video with its season and episode, in the catalogue's numbering. */
export interface TitleEpisode extends KeyedVideo {
  season: number;
  episode: number;
  released: string | undefined;
}

export interface TitleEpisodes {
  context: EpisodeContext;
  /** In the catalogue's order, including videos without a season. */
  videos: readonly KeyedVideo[];
  seasons: ReadonlyMap<number, readonly TitleEpisode[]>;
}

/** `firstUnwatchedEpisode` skips episodes of which at least this much was watched. */
const NEARLY_WATCHED_PERCENT = 85;

export function titleEpisodes(given: readonly AddonVideo[] | undefined, context: EpisodeContext): TitleEpisodes {
  const keys = new Map((given ?? []).map((video) => [video, episodeKeyFor(video, context)]));
  const seasons = new Map<number, TitleEpisode[]>();
  for (const [season, videos] of groupEpisodesBySeason(given ?? [])) {
    seasons.set(
      season,
      videos.map((video) => {
        const { episode = 0, released } = video;
        return { video, key: keys.get(video), season, episode, released };
      }),
    );
  }
  const videos = [...keys].map(([video, key]) => ({ video, key }));
  const others = videos.filter(({ video }) => !hasSeasonAndEpisode(video));
  if (others.length > 0) {
    seasons.set(
      NO_SEASON,
      others.map((keyed, index) => ({
        ...keyed,
        season: NO_SEASON,
        episode: index + 1,
        released: keyed.video.released,
      })),
    );
  }
  return { context, seasons, videos };
}

/**
 * A profile's progress in each episode. Uses the history row, else the index of watched episodes, which is kept longer.
 * A released video that can't be tracked counts as watched if the whole title is marked as watched.
 */
export interface EpisodeProgress {
  rowOf(video: KeyedVideo): HistoryItem | undefined;
  percentOf(video: KeyedVideo): number;
  isWatched(video: KeyedVideo): boolean;
  viewStateOf(video: KeyedVideo): EpisodeViewState;
}

export function episodeProgress(
  history: readonly HistoryItem[],
  watchedIndex: ReadonlySet<string>,
  isTitleWatched = false,
): EpisodeProgress {
  // If an episode has two rows, the first counts.
  const rows = new Map(history.toReversed().map((row) => [historyItemKey(row), row]));
  const rowOf = ({ key }: KeyedVideo) => key && rows.get(episodeKeyString(key));
  const isIndexed = ({ key, video }: KeyedVideo) =>
    key ? watchedIndex.has(episodeKeyString(key)) : isTitleWatched && hasAired(video);
  return {
    rowOf,
    percentOf(video) {
      const row = rowOf(video);
      if (row) return row.progress ?? 0;
      return isIndexed(video) ? 100 : 0;
    },
    isWatched(video) {
      const row = rowOf(video);
      return row ? isWatchedRow(row) : isIndexed(video);
    },
    viewStateOf: (video) => episodeViewState(rowOf(video), isIndexed(video)),
  };
}

/** Returns the first released episode that isn't watched, else the first one. */
export function firstUnwatchedEpisode(
  season: readonly TitleEpisode[],
  progress: EpisodeProgress,
  now: number,
): TitleEpisode | undefined {
  const out = airedEpisodes(season, now);
  return out.find((episode) => progress.percentOf(episode) < NEARLY_WATCHED_PERCENT) ?? out[0];
}

/** Returns `asked` if the title has that season, else the first regular season, or else the first one listed. */
export function initialSeason({ seasons }: TitleEpisodes, asked: number | undefined): number {
  if (asked !== undefined && (seasons.has(asked) || seasons.size === 0)) return asked;
  const listed = [...seasons.keys()];
  return listed.find((season) => season > 0) ?? listed[0] ?? 1;
}

/** Returns the video with which the profile continues. */
export function videoToContinue(
  { videos, context }: TitleEpisodes,
  history: readonly HistoryItem[],
): AddonVideo | undefined {
  const { titleImdbId } = context;
  const entry = detailsEntryPoint(history, titleImdbId ?? null);
  if (!entry) return undefined;
  const [next] = videos
    .flatMap(({ video, key }) => (key && key.imdbId === titleImdbId ? [{ video, ...key }] : []))
    .filter((listed) => bySeasonAndEpisode(listed, entry) >= 0)
    .sort(bySeasonAndEpisode);
  // After a season's last episode, `entry` may be an episode that doesn't exist. The video found in its place, such as
  // the next season's first, only counts once it is released.
  return next && (bySeasonAndEpisode(next, entry) === 0 || hasAired(next.video)) ? next.video : undefined;
}

/** Returns the season in which the profile continues, in the catalogue's numbering. */
export const seasonToContinue = (episodes: TitleEpisodes, history: readonly HistoryItem[]): number | undefined =>
  videoToContinue(episodes, history)?.season;

/** Returns the scroll offset that centres a tab, as far as the strip can scroll. */
export function seasonPillScrollX(x: number, width: number, viewportWidth: number, contentWidth: number): number {
  return clamp(x + width / 2 - viewportWidth / 2, 0, Math.max(0, contentWidth - viewportWidth));
}
