import type { HomeRow } from '#/cards/rows/homeRow';
import { numberOf } from '#/core/values/numbers';
import { timeOf } from '#/core/values/times';
import { type ContinueWatchingItem, continueWatchingSortTime } from '#/library/continue/continueWatchingList';
import { kinzoContinueKey, SERVER_CONTINUE_ROW_ID } from '#/mediaservers/home/serverRowIds';

export const MOST_CONTINUED = 12;

/** What can be gone on with counts before the next episode, and what names its episode before what does not. */
function rank({ isNextUp, type, season, episode }: ContinueWatchingItem): number {
  if (type !== 'series') return isNextUp ? 0 : 8;
  return (isNextUp ? 0 : 8) + 2 + (season != null && episode != null ? 2 : 0);
}

const position = ({ currentTime, progress }: ContinueWatchingItem) => numberOf(currentTime) ?? numberOf(progress) ?? 0;

/** One entry for each title, newest first. Of several the highest rank stays, then the latest, then the farthest. */
export function dedupeContinueWatching(entries: readonly ContinueWatchingItem[]): ContinueWatchingItem[] {
  const held = new Map<string, ContinueWatchingItem>();
  for (const entry of entries) {
    const other = held.get(entry.imdbId);
    const better =
      !other ||
      (rank(entry) - rank(other) ||
        (timeOf(entry.watchedAt) ?? 0) - (timeOf(other.watchedAt) ?? 0) ||
        position(entry) - position(other)) > 0;
    if (better) held.set(entry.imdbId, entry);
  }
  return [...held.values()].sort((a, b) => continueWatchingSortTime(b) - continueWatchingSortTime(a));
}

/** The episode that an entry opens. */
export const episodeToOpen = ({ isNextUp, nextSeason, nextEpisode, season, episode }: ContinueWatchingItem) =>
  isNextUp ? { season: nextSeason, episode: nextEpisode } : { season, episode };

/** What the profile is in the middle of here does not stand once more among what its servers know. */
export function withoutOwnEntries(rows: readonly HomeRow[], own: readonly ContinueWatchingItem[]): readonly HomeRow[] {
  const keyOf = (entry: ContinueWatchingItem) => {
    const { season, episode } = episodeToOpen(entry);
    return kinzoContinueKey(entry.imdbId, season, episode);
  };
  const known = new Set(own.map((entry) => (entry.type === 'series' || entry.isNextUp ? keyOf(entry) : entry.imdbId)));
  return rows.map((row) =>
    row.id === SERVER_CONTINUE_ROW_ID && row.continueItems
      ? { ...row, continueItems: row.continueItems.filter((entry) => !known.has(keyOf(entry))) }
      : row,
  );
}
