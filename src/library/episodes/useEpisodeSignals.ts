import { useEffect, useMemo, useReducer, useState } from 'react';
import { useAddons } from '#/addons/AddonProvider';
import type { AddonVideo } from '#/addons/addonTypes';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { watchReturns } from '#/core/useToday';
import { parseTime } from '#/core/values/times';
import type { HistoryItem } from '../history/historyItem';
import { compareIds } from '../titles/libraryOrder';
import { runInBatches } from '../titles/runInBatches';
import { buildEpisodeAvailabilitySummary, type EpisodeAvailabilitySummary } from './episodeAvailability';
import { loadSeriesEpisodes, seriesEpisodeCache } from './seriesEpisodeCache';

/** The number of series that are refreshed every half hour. Others are refreshed once a day. */
const MAX_CLOSELY_FOLLOWED = 60;

/** The series that a screen shows in addition to those in the history. */
interface SavedSeries {
  seriesIds: readonly string[];
  /** ISO times by `imdbId`. */
  addedAt: Dates;
}

/** Ids of the most recently watched series. With `savedIds`, returns all watched series, followed by `savedIds`. */
export function followedSeriesIds(history: readonly HistoryItem[], savedIds?: readonly string[]): string[] {
  const watchedAt = new Map<string, number>();
  for (const { type, imdbId, watchedAt: text } of history) {
    if (type === 'series' && imdbId) watchedAt.set(imdbId, Math.max(watchedAt.get(imdbId) ?? 0, parseTime(text) ?? 0));
  }
  const watched = [...watchedAt].sort(([a, aAt], [b, bAt]) => bAt - aAt || compareIds(a, b)).map(([imdbId]) => imdbId);
  return savedIds ? [...new Set([...watched, ...savedIds])].filter(Boolean) : watched.slice(0, MAX_CLOSELY_FOLLOWED);
}

type EpisodeLists = ReadonlyMap<string, readonly AddonVideo[]>;

const idsIn = (followed: string) => (followed ? followed.split('|') : []);

/** Cached lists of any age. */
function heldLists(ids: readonly string[]): EpisodeLists {
  const lists = ids.map((id) => [id, seriesEpisodeCache.peek(id)?.videos] as const);
  return new Map(lists.filter((entry): entry is [string, readonly AddonVideo[]] => entry[1] !== undefined));
}

/** Keeps the old object if no list has changed, since a new one recomputes the summaries of a whole library. */
const keepSame = (last: EpisodeLists, next: EpisodeLists): EpisodeLists =>
  last.size === next.size && [...next].every(([id, videos]) => videos.length > 0 && last.get(id) === videos)
    ? last
    : next;

/** Calls `onMore` after each batch of MAX_CLOSELY_FOLLOWED series. From the second batch on, lists may be a day old. */
async function loadLists(ids: readonly string[], isWanted: () => boolean, onMore: () => void): Promise<void> {
  for (let at = 0; at < ids.length; at += MAX_CLOSELY_FOLLOWED) {
    const load = (id: string) => loadSeriesEpisodes(id, { background: at > 0 });
    const some = ids.slice(at, at + MAX_CLOSELY_FOLLOWED);
    if (!(await runInBatches(some, isWanted, (batch) => Promise.allSettled(batch.map(load))))) return;
    onMore();
  }
}

type Dates = Readonly<Record<string, string>>;
type Summaries = Readonly<Record<string, EpisodeAvailabilitySummary>>;

/** Goes through the history once, not once for each series, since every save during playback runs this again. */
function summariesOf(lists: EpisodeLists, history: readonly HistoryItem[], libraryAddedAt: Dates): Summaries {
  const rows = new Map([...lists.keys()].map((id) => [id, [] as HistoryItem[]]));
  for (const row of history) rows.get(row.imdbId)?.push(row);
  const summaries = [...lists].map(([id, videos]) => {
    const options = { libraryAddedAt: libraryAddedAt[id] };
    return [id, buildEpisodeAvailabilitySummary(id, videos, rows.get(id) ?? [], options)];
  });
  return Object.fromEntries(summaries);
}

const NO_DATES: Dates = {};

/** Summaries of new and upcoming episodes, by `imdbId`. */
export function useEpisodeSignals(history: readonly HistoryItem[], saved?: SavedSeries): Summaries {
  const followed = followedSeriesIds(history, saved?.seriesIds).join('|');
  const [lists, setLists] = useState(() => heldLists(idsIn(followed)));
  const addons = useAddons(({ activeAddons }) => activeAddons);
  const [looks, lookAgain] = useReducer((last: number) => last + 1, 0);
  // When the user returns, checks again which episodes have been released, and reloads outdated lists.
  useEffect(
    () =>
      watchReturns(() => {
        setLists((last) => new Map(last));
        lookAgain();
      }),
    [],
  );
  useWhenOnline(lookAgain);
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads again when the add-ons change
  useEffect(() => {
    const ids = idsIn(followed);
    let isWanted = true;
    void loadLists(
      ids,
      () => isWanted,
      () => setLists((last) => keepSame(last, heldLists(ids))),
    );
    return () => {
      isWanted = false;
    };
  }, [followed, addons, looks]);

  const addedAt = saved?.addedAt ?? NO_DATES;
  // Memoized, since a new object recomputes the rows of a whole library.
  return useMemo(() => summariesOf(lists, history, addedAt), [lists, history, addedAt]);
}
