import type { AddonVideo } from '#/addons/addonTypes';
import { clamp } from '#/core/values/numbers';
import { airedEpisodes, groupEpisodesBySeason, hasAired, hasPlace } from '#/library/episodes/episodeHelpers';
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

/** A video of the catalogue, with the IMDb episode that it stands for. */
export interface KeyedVideo {
  video: AddonVideo;
  /** Absent for one that can't be tracked. */
  key: EpisodeKey | undefined;
}

/** A video that has its place in a season, by the catalogue's numbers. */
export interface TitleEpisode extends KeyedVideo {
  season: number;
  episode: number;
  released: string | undefined;
}

export interface TitleEpisodes {
  context: EpisodeContext;
  /** In the catalogue's order, also those without a season. */
  videos: readonly KeyedVideo[];
  seasons: ReadonlyMap<number, readonly TitleEpisode[]>;
}

/** From here on an episode is no longer the one to start with. */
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
  const others = videos.filter(({ video }) => !hasPlace(video));
  if (others.length > 0) {
    seasons.set(
      NO_SEASON,
      others.map((keyed, place) => ({
        ...keyed,
        season: NO_SEASON,
        episode: place + 1,
        released: keyed.video.released,
      })),
    );
  }
  return { context, seasons, videos };
}

/**
 * What a profile has seen of any episode. Its history row decides; the watched index outlives the rows. A video that
 * can't be tracked goes by the mark of the whole title.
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
  // Of two rows for one episode the first counts.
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

/** Of what is out of a season, the first that is still to be seen, else the very first. */
export function startEpisodeOf(season: readonly TitleEpisode[], progress: EpisodeProgress): TitleEpisode | undefined {
  const out = airedEpisodes(season);
  return out.find((episode) => progress.percentOf(episode) < NEARLY_WATCHED_PERCENT) ?? out[0];
}

/** The season that was asked for when the title has it, else the first regular one that the catalogue lists, if any. */
export function openingSeason({ seasons }: TitleEpisodes, asked: number | undefined): number {
  if (asked !== undefined && (seasons.has(asked) || seasons.size === 0)) return asked;
  const listed = [...seasons.keys()];
  return listed.find((season) => season > 0) ?? listed[0] ?? 1;
}

/** The catalogue's video with which the profile goes on. */
export function entryVideo(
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
  // A row that came from the account may not know that its season ends with it.
  return next && (bySeasonAndEpisode(next, entry) === 0 || hasAired(next.video)) ? next.video : undefined;
}

/** The catalogue's season in which the profile stands. */
export const entrySeason = (episodes: TitleEpisodes, history: readonly HistoryItem[]): number | undefined =>
  entryVideo(episodes, history)?.season;

/** The offset that puts a tab in the middle of its strip, as far as the strip can be scrolled. */
export function seasonPillScrollX(x: number, width: number, viewportWidth: number, contentWidth: number): number {
  return clamp(x + width / 2 - viewportWidth / 2, 0, Math.max(0, contentWidth - viewportWidth));
}
