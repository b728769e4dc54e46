import { isoTime } from '#/core/values/times';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { historyItemKey } from '#/library/history/historyItem';
import { imdbOfServerItem, parseServerDate, type ServerItem, ticksToMs } from '../rules/serverItems';

/** A server's titles in progress and next episodes. */
export interface ContinueLists {
  entryId: string;
  resume: readonly ServerItem[];
  nextUp: readonly ServerItem[];
  /** IMDb ids by the server's series id. */
  seriesImdb: Readonly<Record<string, string | null>>;
}

export interface ServerContinueEntry {
  entryId: string;
  item: ServerItem;
  nextUp: boolean;
  /** Epoch milliseconds, or 0 if unknown. */
  lastPlayed: number;
  /** In percent. */
  progress: number;
  positionSec: number;
  durationSec: number;
  /** Equal for the same film or episode on all servers. */
  key: string;
  imdbId: string | null;
  type: 'movie' | 'series';
  /** For episodes, the series' title. */
  title: string;
  season?: number;
  episode?: number;
  /** The last episode of a file that holds several. */
  episodeEnd?: number;
  episodeName?: string;
}

function titleOf({ seriesImdb }: ContinueLists, item: ServerItem) {
  const {
    Type,
    Name,
    SeriesId = '',
    SeriesName,
    ParentIndexNumber: season,
    IndexNumber: episode,
    IndexNumberEnd = 0,
  } = item;
  if (Type === 'Movie') return { imdbId: imdbOfServerItem(item), type: 'movie', title: Name ?? '' } as const;
  if (Type !== 'Episode' || season === undefined || episode === undefined) return null;
  return {
    imdbId: seriesImdb[SeriesId] ?? null,
    type: 'series',
    title: SeriesName || Name || '',
    season,
    episode,
    episodeEnd: IndexNumberEnd > episode ? IndexNumberEnd : undefined,
    episodeName: Name,
  } as const;
}

function entriesOf(lists: ContinueLists, item: ServerItem, nextUp: boolean): ServerContinueEntry[] {
  const title = titleOf(lists, item);
  if (!title) return [];
  const { entryId } = lists;
  const { PlaybackPositionTicks, PlayedPercentage, LastPlayedDate } = item.UserData ?? {};
  const durationSec = ticksToMs(item.RunTimeTicks) / 1000;
  const positionSec = nextUp ? 0 : ticksToMs(PlaybackPositionTicks) / 1000;
  const progress = nextUp ? 0 : (PlayedPercentage ?? (durationSec > 0 ? (positionSec / durationSec) * 100 : 0));
  const { imdbId } = title;
  const key = imdbId ? historyItemKey({ ...title, imdbId }) : `${entryId}:${item.Id}`;
  const lastPlayed = parseServerDate(LastPlayedDate) || 0;
  return [{ ...title, entryId, item, nextUp, lastPlayed, progress, positionSec, durationSec, key }];
}

/**
 * Titles in progress, the latest first, then the next episodes of series that have none in progress on any server.
 * Without duplicates. Titles without an IMDb id are only included with `includeUnmatched`.
 */
export function serverContinueEntries(
  servers: readonly ContinueLists[],
  { includeUnmatched = false } = {},
): ServerContinueEntry[] {
  const showOf = ({ entryId, seriesImdb }: ContinueLists, { SeriesId }: ServerItem) =>
    SeriesId && (seriesImdb[SeriesId] ?? `${entryId}|${SeriesId}`);
  const episodes = (items: readonly ServerItem[]) => items.filter(({ Type }) => Type === 'Episode');
  const begun = new Set(
    servers.flatMap((lists) => episodes(lists.resume).flatMap((item) => showOf(lists, item) || [])),
  );
  const resumed = servers
    .flatMap((lists) => lists.resume.flatMap((item) => entriesOf(lists, item, false)))
    .sort((a, b) => b.lastPlayed - a.lastPlayed);
  const next = servers.flatMap((lists) =>
    episodes(lists.nextUp).flatMap((item) =>
      begun.has(showOf(lists, item) ?? '') ? [] : entriesOf(lists, item, true),
    ),
  );
  return [...resumed, ...next].filter(
    (entry, index, all) =>
      (entry.imdbId || includeUnmatched) && all.findIndex(({ key }) => key === entry.key) === index,
  );
}

/** Converts an entry to a card. For items without an IMDb id, `imdbId` is another unique id. */
export function continueItemOf(entry: ServerContinueEntry, imdbId: string, poster?: string): ContinueWatchingItem {
  const { type, title, season, episode, progress } = entry;
  return {
    imdbId,
    type,
    title,
    episodeTitle: entry.episodeName,
    season,
    episode,
    ...(entry.nextUp &&
      season !== undefined &&
      episode !== undefined && { isNextUp: true, nextSeason: season, nextEpisode: episode }),
    poster,
    progress,
    duration: entry.durationSec,
    currentTime: entry.positionSec,
    watchedAt: isoTime(entry.lastPlayed),
    serverEntryId: entry.entryId,
  };
}
