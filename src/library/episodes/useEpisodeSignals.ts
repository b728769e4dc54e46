import { useEffect, useMemo, useReducer, useState } from 'react';
import { useAddons } from '#/addons/AddonProvider';
import type { AddonVideo } from '#/addons/addonTypes';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { watchDay, watchReturns } from '#/core/useToday';
import { parseTime } from '#/core/values/times';
import { MAX_CONTINUE_WATCHING } from '../continue/continueWatchingList';
import type { HistoryItem } from '../history/historyItem';
import { compareIds } from '../titles/libraryOrder';
import {
  buildEpisodeAvailabilitySummary,
  type EpisodeAvailabilitySummary,
  hasReleaseSince,
} from './episodeAvailability';
import { seriesEpisodeCache } from './seriesEpisodeCache';

/** The number of series for which Home looks for new episodes. */
const MAX_FOLLOWED = 60;
/** How many missing lists Home loads at once. Many add-ons allow only 30 requests a minute. */
const MAX_AT_ONCE = 18;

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
  return savedIds ? [...new Set([...watched, ...savedIds])].filter(Boolean) : watched.slice(0, MAX_FOLLOWED);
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

/** Summaries of new and upcoming episodes, by `imdbId`. Covers the saved series and those in `shown`. */
export function useEpisodeSignals(history: readonly HistoryItem[], saved?: SavedSeries, shown = history): Summaries {
  const followed = followedSeriesIds(shown, saved?.seriesIds).join('|');
  const isLibrary = saved !== undefined;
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
  // An episode may also come out while the user looks at the screen.
  useEffect(() => {
    let lookedAt = Date.now();
    return watchDay(() => {
      const [since, now] = [lookedAt, Date.now()];
      lookedAt = now;
      setLists((last) =>
        [...last.values()].some((videos) => hasReleaseSince(videos, since, now)) ? new Map(last) : last,
      );
    });
  }, []);
  useWhenOnline(lookAgain);
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads again when the add-ons change
  useEffect(() => {
    const ids = idsIn(followed);
    let isWanted = true;
    const show = () => {
      if (isWanted) setLists((last) => keepSame(last, heldLists(ids)));
    };
    // Lists from the cache don't have to wait for the add-ons.
    show();
    // Home usually shows the first series. On a new device, these may have no next episode. The Library needs all lists to
    // sort its rows, but they may be old.
    const isUrgent = (index: number, isKnown: boolean) =>
      index < MAX_CONTINUE_WATCHING || (!isKnown && (isLibrary || index < MAX_AT_ONCE));
    void seriesEpisodeCache.loadMany(ids, isUrgent, () => isWanted, show);
    return () => {
      isWanted = false;
    };
  }, [followed, isLibrary, addons, looks]);

  const addedAt = saved?.addedAt ?? NO_DATES;
  // Memoized, since a new object recomputes the rows of a whole library.
  return useMemo(() => summariesOf(lists, history, addedAt), [lists, history, addedAt]);
}
