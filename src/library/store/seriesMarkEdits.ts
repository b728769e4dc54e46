import { isoTime, timeOf } from '#/core/values/times';
import type { MarkEpisodesRequest } from '../episodes/markedHistoryRows';
import { seriesMarkOf, withoutSeriesMark } from '../episodes/wholeSeriesMark';
import type { LibraryItem } from '../items/libraryItem';
import type { createHistoryEdits } from './historyEdits';
import type { LibraryDependencies } from './libraryDependencies';
import type { createLibraryEdits } from './libraryEdits';

/** Marks a series as a whole. Taken back on any device, the mark leaves what was really seen and the places to go on. */
export function createSeriesMarkEdits(
  { lists, clock }: LibraryDependencies,
  { setWatched }: Pick<ReturnType<typeof createLibraryEdits>, 'setWatched'>,
  { markEpisodes }: Pick<ReturnType<typeof createHistoryEdits>, 'markEpisodes'>,
) {
  const markAll = (requests: readonly MarkEpisodesRequest[]) => Promise.all(requests.map(markEpisodes));
  const listsNow = () => lists.of(lists.loadedId());
  const rowOf = (imdbId: string) => listsNow().library.find((row) => row.imdbId === imdbId);

  /** When the account refuses the episodes, the series is as it was, and the same can be tried again. */
  async function orAsBefore(
    marking: Promise<unknown>,
    item: LibraryItem,
    before: LibraryItem | undefined,
  ): Promise<void> {
    const profileId = lists.loadedId();
    try {
      await marking;
    } catch (error) {
      if (lists.loadedId() === profileId) {
        setWatched(item.imdbId, before?.watched === true, 'series', item, before?.seriesMark);
      }
      throw error;
    }
  }

  async function markWatched(item: LibraryItem, requests: readonly MarkEpisodesRequest[]): Promise<void> {
    const title = rowOf(item.imdbId);
    const changed = seriesMarkOf(requests, listsNow());
    const before = new Set(listsNow().history);
    const marking = markAll(requests);
    const made = listsNow().history.filter((row) => !before.has(row));
    const times = made.map(({ watchedAt }) => timeOf(watchedAt) ?? clock.now());
    const [from, until] = [Math.min(clock.now(), ...times), Math.max(clock.now(), ...times)];
    setWatched(item.imdbId, true, 'series', item, { ...changed, from: isoTime(from), until: isoTime(until) });
    await orAsBefore(marking, item, title);
  }

  async function takeBack(item: LibraryItem, requests: readonly MarkEpisodesRequest[]): Promise<void> {
    const title = rowOf(item.imdbId);
    const left = withoutSeriesMark(title?.seriesMark, requests, listsNow());
    setWatched(item.imdbId, false, 'series', item);
    await orAsBefore(markAll(left), item, title);
  }

  return {
    /** The series with its episodes, which may belong to several titles of IMDb. Fails like `markEpisodes`. */
    markSeries: (item: LibraryItem, watched: boolean, requests: readonly MarkEpisodesRequest[]) =>
      watched ? markWatched(item, requests) : takeBack(item, requests),
  };
}
