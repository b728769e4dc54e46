import type { AddonVideo } from '#/addons/addonTypes';
import { parseNumber } from '#/core/values/numbers';
import { isoTime, parseTime } from '#/core/values/times';
import { message, t } from '#/i18n/messages';
import { isWhole } from '../episodes/episodeIdMapping';
import type { HistoryItem } from '../history/historyItem';
import type { WatchedKey } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';
import { hasSeriesEnded } from '../items/libraryRemoval';
import { sortByLibraryOrder } from './libraryOrder';

/** The rows of the profile's own library, in display order. */
const KINZO_ROW_TITLES = {
  watching: message('Watching'),
  waiting: message('Up to date'),
  watchlist: message('Plan to watch'),
  favorites: message('Favorites'),
  watched: message('Watched'),
} as const;

type KinzoRowId = keyof typeof KINZO_ROW_TITLES;
type MainRowId = Exclude<KinzoRowId, 'favorites'>;
const ROW_IDS = Object.keys(KINZO_ROW_TITLES) as KinzoRowId[];

export interface LibraryRow<Item = LibraryItem> {
  id: string;
  title: string;
  items: Item[];
}

/** The data that determines a title's row, besides its library item. */
export interface LibraryFacts {
  /** Whether the title is shown in the list of titles in progress. */
  inProgress: boolean;
  /** Only for series. */
  finishedEpisodes: number;
  /** Null if unknown, like `ended`. */
  airedEpisodes: number | null;
  ended: boolean | null;
  /** Epoch milliseconds. */
  lastWatchedAt?: number | null;
  /** Whether the film was watched. Unused for series. */
  finishedPlay?: boolean;
  /** Whether the user has dropped the series. */
  dropped?: boolean;
}

export const NO_FACTS: LibraryFacts = { inProgress: false, finishedEpisodes: 0, airedEpisodes: null, ended: null };

/** Whether the title is saved or planned. Other rows are only stored for their marks. */
export const isLibraryEntry = ({ isInLibrary, watchlist }: LibraryItem): boolean =>
  isInLibrary !== false || !!watchlist;

const hasFinishedPlay = ({ type }: LibraryItem, { finishedEpisodes, finishedPlay }: LibraryFacts): boolean =>
  type === 'series' ? finishedEpisodes > 0 : finishedPlay === true;

/**
 * The row of a title, apart from the favorites row. Titles in progress have none until they are completely watched,
 * since they are shown in a separate list. A series whose released episodes are all watched is up to date, or watched
 * if it has ended.
 */
function mainRowOf(item: LibraryItem, info: LibraryFacts): MainRowId | null {
  const { inProgress, finishedEpisodes, airedEpisodes, ended, dropped } = info;
  const isFinished = hasFinishedPlay(item, info);
  if (item.watched) return 'watched';
  if (!isLibraryEntry(item) && !isFinished) return null;
  if (!isFinished) return inProgress ? null : 'watchlist';
  if (item.type !== 'series') return 'watched';
  if (airedEpisodes === null || finishedEpisodes < airedEpisodes) return inProgress || dropped ? null : 'watching';
  if (ended) return 'watched';
  return dropped ? null : 'waiting';
}

export function rowsOf(item: LibraryItem, info: LibraryFacts): KinzoRowId[] {
  const main = mainRowOf(item, info);
  if (!item.isFavorite) return main ? [main] : [];
  return ROW_IDS.filter((id) => id === 'favorites' || id === main);
}

export function dateAddedOf({ savedAt, watchlistedAt, addedAt }: LibraryItem): number {
  return Math.max(parseTime(savedAt) ?? 0, parseTime(watchlistedAt) ?? 0) || (parseTime(addedAt) ?? 0);
}

export const lastWatchedOf = ({ watchedAt, addedAt }: LibraryItem, { lastWatchedAt }: LibraryFacts): number =>
  lastWatchedAt || (parseTime(watchedAt) ?? parseTime(addedAt) ?? 0);

/** Sorts titles into rows. Favorites are also in a row of their own. Empty rows are omitted. */
export function projectLibraryRows(
  items: readonly LibraryItem[],
  factsOf: (item: LibraryItem) => LibraryFacts = () => NO_FACTS,
  /** Epoch milliseconds. Sorts all rows but the favorites. */
  orderKey?: (item: LibraryItem) => number,
): LibraryRow[] {
  const placed = items.map((item) => {
    const info = factsOf(item);
    return { item, info, rows: rowsOf(item, info) };
  });
  type Placed = (typeof placed)[number];
  function timeIn(id: KinzoRowId, { item, info }: Placed): number {
    if (id === 'favorites') return parseTime(item.favoritedAt) ?? parseTime(item.addedAt) ?? 0;
    if (orderKey) return orderKey(item);
    return id === 'watchlist' ? dateAddedOf(item) : lastWatchedOf(item, info);
  }
  return ROW_IDS.map((id) => {
    const inRow = placed.filter(({ rows }) => rows.includes(id));
    const titleOf = ({ item }: Placed) => (orderKey ? item.title : '');
    const sorted = sortByLibraryOrder(
      inRow,
      (title) => timeIn(id, title),
      titleOf,
      ({ item }) => item.imdbId,
    );
    return { id, title: t(KINZO_ROW_TITLES[id]), items: sorted.map(({ item }) => item) };
  }).filter((row) => row.items.length > 0);
}

/** Until `ready`, it is unknown which series were dropped, so the rows that must not contain them are hidden. */
export const rowsWhenReady = (rows: readonly LibraryRow[], ready: boolean): readonly LibraryRow[] =>
  ready ? rows : rows.filter(({ id }) => id !== 'watching' && id !== 'waiting');

/**
 * Counts the episodes that can be marked, without specials, duplicates and those such as 2.5, which the backend can't
 * store.
 */
export function airedEpisodeCount(videos: readonly AddonVideo[], now = new Date()): number {
  const aired = new Set<string>();
  for (const { season, episode, episodeNumber, released } of videos) {
    const number = parseNumber(episodeNumber ?? episode);
    const releasedAt = parseTime(released);
    const isOut = releasedAt !== undefined && releasedAt <= now.getTime();
    if (isOut && isWhole(number, 0) && (parseNumber(season) ?? 0) > 0) aired.add(`${season}:${number}`);
  }
  return aired.size;
}

/** Null if the add-on sends no status. */
export const seriesEndedFromStatus = (status: unknown): boolean | null =>
  typeof status === 'string' && status.trim() ? hasSeriesEnded(status) : null;

/** The number of watched episodes by `imdbId`, without specials and those such as 2.5. */
export function finishedEpisodeCounts(keys: Iterable<WatchedKey>): Map<string, number> {
  const counts = new Map<string, number>();
  for (const key of new Set(keys)) {
    const [imdbId, season, episode, more] = key.split(':');
    const isCounted = isWhole(parseNumber(episode), 0) && (parseNumber(season) ?? 0) > 0;
    if (!imdbId || !isCounted || more !== undefined) continue;
    counts.set(imdbId, (counts.get(imdbId) ?? 0) + 1);
  }
  return counts;
}

export interface KnownTitle {
  title?: string | null;
  poster?: string | null;
  year?: number | null;
  /** Epoch milliseconds. */
  lastWatchedAt?: number | null;
}

/** Library items for titles that were finished but never saved. */
export function historyOnlyItems(
  library: readonly LibraryItem[],
  history: readonly HistoryItem[],
  finishedEpisodes: ReadonlyMap<string, number>,
  finishedMovies: Iterable<string>,
  trackerTitle: (imdbId: string) => KnownTitle | undefined = () => undefined,
): LibraryItem[] {
  const saved = new Set(library.map(({ imdbId }) => imdbId));
  const latest = new Map<string, { row: HistoryItem; at: number }>();
  for (const row of history) {
    const at = parseTime(row.watchedAt) ?? 0;
    const held = latest.get(row.imdbId);
    if (!held || at > held.at) latest.set(row.imdbId, { row, at });
  }
  const movies = new Set(finishedMovies);
  const isFinishedSeries = (imdbId: string) => (finishedEpisodes.get(imdbId) ?? 0) > 0;
  const candidates = new Set([...[...finishedEpisodes.keys()].filter(isFinishedSeries), ...movies]);

  return [...candidates].flatMap((imdbId) => {
    const { row, at = 0 } = latest.get(imdbId) ?? {};
    const type = row?.type ?? (isFinishedSeries(imdbId) ? 'series' : 'movie');
    const isFinished = type === 'series' ? isFinishedSeries(imdbId) : movies.has(imdbId);
    if (saved.has(imdbId) || !isFinished) return [];
    const { title: knownTitle, poster, year, lastWatchedAt } = trackerTitle(imdbId) ?? {};
    const title = row?.title || knownTitle;
    if (!title) return [];
    const addedAt = isoTime(Math.max(at, lastWatchedAt ?? 0));
    const membership = { isInLibrary: false, watchlist: false, savedAt: null };
    return [{ imdbId, type, title, poster: row?.poster || poster, ...(year && { year }), addedAt, ...membership }];
  });
}

/** Epoch milliseconds by `imdbId`. */
export { newestActivityByTitle as lastWatchedById } from '../history/continueWatchingDismissals';
