import { useEffect, useMemo, useState } from 'react';
import type { AddonVideo } from '#/addons/addonTypes';
import { timeOf } from '#/core/values/times';
import type { HistoryItem } from '../history/historyItem';
import { inGroups } from '../titles/inGroups';
import { compareIds } from '../titles/libraryOrder';
import { buildEpisodeAvailabilitySummary, type EpisodeAvailabilitySummary } from './episodeAvailability';
import { loadSeriesEpisodes, seriesEpisodeCache } from './seriesEpisodeCache';

const MOST_FOLLOWED = 60;

/** The series watched last, and then the others that a screen shows. */
export function followedSeries(history: readonly HistoryItem[], extraIds: readonly string[]): string[] {
  const watchedAt = new Map<string, number>();
  for (const { type, imdbId, watchedAt: text } of history) {
    if (type === 'series' && imdbId) watchedAt.set(imdbId, Math.max(watchedAt.get(imdbId) ?? 0, timeOf(text) ?? 0));
  }
  const watched = [...watchedAt].sort(([a, aAt], [b, bAt]) => bAt - aAt || compareIds(a, b)).map(([imdbId]) => imdbId);
  return [...new Set([...watched, ...extraIds])].filter(Boolean).slice(0, MOST_FOLLOWED);
}

type EpisodeLists = ReadonlyMap<string, readonly AddonVideo[]>;

const heldLists = (): EpisodeLists => new Map([...seriesEpisodeCache.all()].map(([id, { videos }]) => [id, videos]));

/** A series that can't be asked for keeps the list it had. */
async function loadLists(ids: readonly string[], isWanted: () => boolean): Promise<EpisodeLists | null> {
  const loaded = new Map<string, readonly AddonVideo[]>();
  const isWhole = await inGroups(ids, isWanted, (group) =>
    Promise.allSettled(group.map(async (id) => loaded.set(id, await loadSeriesEpisodes(id)))),
  );
  return isWhole ? loaded : null;
}

type Dates = Readonly<Record<string, string>>;
type Summaries = Readonly<Record<string, EpisodeAvailabilitySummary>>;

/** The history changes every few seconds while something plays, so it is gone through once for all series. */
function summariesOf(lists: EpisodeLists, history: readonly HistoryItem[], libraryAddedAt: Dates): Summaries {
  const rows = new Map([...lists.keys()].map((id) => [id, [] as HistoryItem[]]));
  for (const row of history) rows.get(row.imdbId)?.push(row);
  const summaries = [...lists].map(([id, videos]) => {
    const options = { libraryAddedAt: libraryAddedAt[id] };
    return [id, buildEpisodeAvailabilitySummary(id, videos, rows.get(id) ?? [], options)];
  });
  return Object.fromEntries(summaries);
}

const NO_IDS: readonly string[] = [];
const NO_DATES: Dates = {};

/** By IMDb id: what has happened in each series since it was last watched. */
export function useEpisodeSignals(
  history: readonly HistoryItem[],
  extraIds = NO_IDS,
  /** By IMDb id, in ISO form. */
  libraryAddedAt = NO_DATES,
): Summaries {
  const followed = followedSeries(history, extraIds).join('|');
  const [lists, setLists] = useState(heldLists);
  useEffect(() => {
    const ids = followed ? followed.split('|') : [];
    let isWanted = true;
    void loadLists(ids, () => isWanted).then((loaded) => {
      if (!loaded) return;
      setLists((held) => {
        const all = ids.map((id) => [id, loaded.get(id) ?? held.get(id)] as const);
        return new Map(all.filter((entry): entry is [string, readonly AddonVideo[]] => entry[1] !== undefined));
      });
    });
    return () => {
      isWanted = false;
    };
  }, [followed]);

  // The rows of a whole library are worked out anew for another answer.
  return useMemo(() => summariesOf(lists, history, libraryAddedAt), [lists, history, libraryAddedAt]);
}
