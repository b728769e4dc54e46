import type { HistoryItem } from './historyItem';
import { isWatchedRow } from './watchedRule';

/** A finished film's id, or a watched episode as "id:season:episode". */
export type WatchedKey = string;

/**
 * The keys of everything that a profile has watched, sorted and unique. Unlike the history it is never cut.
 */
export type WatchedIndex = readonly WatchedKey[];

export function watchedKey(imdbId: string, season?: number | null, episode?: number | null): WatchedKey {
  return season == null || episode == null ? imdbId : `${imdbId}:${season}:${episode}`;
}

export function watchedKeyForRow(row: HistoryItem | null | undefined): WatchedKey | undefined {
  if (!row?.imdbId || !isWatchedRow(row)) return undefined;
  const { imdbId, type, season, episode } = row;
  if (season != null && episode != null) return watchedKey(imdbId, season, episode);
  // A whole series has no key, and neither has a row with only a season or only an episode.
  return season == null && episode == null && type === 'movie' ? imdbId : undefined;
}

type WatchedId = Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>;

export function parseWatchedKey(key: WatchedKey): WatchedId {
  const [, imdbId, season, episode] = /^(.*):(\d+):(\d+)$/.exec(key) ?? [];
  return imdbId ? { imdbId, season: Number(season), episode: Number(episode) } : { imdbId: key };
}

const idsByIndex = new WeakMap<WatchedIndex, readonly WatchedId[]>();

/** Cached, since each save during playback reads the whole index. */
export function idsOfIndex(index: WatchedIndex): readonly WatchedId[] {
  const ids = idsByIndex.get(index) ?? index.map(parseWatchedKey);
  idsByIndex.set(index, ids);
  return ids;
}

export const isFinishedRow = isWatchedRow;

/** Adds the keys of watched rows, and removes those of the others. */
export function applyRowsToKeys(keys: Set<WatchedKey>, rows: readonly HistoryItem[]): void {
  for (const row of rows) {
    if (!row.imdbId) continue;
    const key = watchedKeyForRow(row);
    if (key) keys.add(key);
    else keys.delete(watchedKey(row.imdbId, row.season, row.episode));
  }
}

export const watchedIndexOf = (rows: readonly HistoryItem[]): WatchedIndex =>
  rows
    .map(watchedKeyForRow)
    .filter((key) => key !== undefined)
    .sort();

export function applyRowToIndex(index: WatchedIndex, row: HistoryItem): WatchedIndex {
  if (!row.imdbId) return index;
  const key = watchedKeyForRow(row);
  const ownKey = watchedKey(row.imdbId, row.season, row.episode);
  if (index.includes(ownKey) === (key !== undefined)) return index;
  return key ? [...index, key].sort() : index.filter((other) => other !== ownKey);
}

/** Removes a title, a season or an episode. Without `season`, removes that `episode` of every season. */
export function removeFromIndex(
  index: WatchedIndex,
  imdbId: string,
  season?: number | null,
  episode?: number | null,
): WatchedIndex {
  const isWholeTitle = season == null && episode == null;
  const kept = index.filter((key) => {
    if (!key.startsWith(`${imdbId}:`)) return !isWholeTitle || key !== imdbId;
    const [ofSeason, ofEpisode] = key.slice(imdbId.length + 1).split(':');
    return (season != null && Number(ofSeason) !== season) || (episode != null && Number(ofEpisode) !== episode);
  });
  return kept.length === index.length ? index : kept;
}

export const finishedMoviesFromIndex = (index: WatchedIndex): WatchedKey[] => index.filter((key) => !key.includes(':'));

/** The episode's own `row` takes precedence over the index. */
export function isEpisodeWatched(
  row: HistoryItem | null | undefined,
  index: ReadonlySet<WatchedKey>,
  imdbId: string,
  season?: number | null,
  episode?: number | null,
): boolean {
  return row ? isWatchedRow(row) : index.has(watchedKey(imdbId, season, episode));
}
