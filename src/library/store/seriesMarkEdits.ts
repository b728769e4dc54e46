import { isoTime, parseTime } from '#/core/values/times';
import type { MarkEpisodesRequest } from '../episodes/markedHistoryRows';
import { seriesMarkOf, withoutSeriesMark } from '../episodes/wholeSeriesMark';
import type { LibraryItem } from '../items/libraryItem';
import type { createHistoryEdits } from './historyEdits';
import type { LibraryDependencies } from './libraryDependencies';
import type { createLibraryEdits } from './libraryEdits';

/** Marks a whole series as watched. Undoing the mark, on any device, restores earlier progress and resume positions. */
export function createSeriesMarkEdits(
  { lists, clock }: LibraryDependencies,
  { setWatched }: Pick<ReturnType<typeof createLibraryEdits>, 'setWatched'>,
  { markEpisodes }: Pick<ReturnType<typeof createHistoryEdits>, 'markEpisodes'>,
) {
  const markAll = (requests: readonly MarkEpisodesRequest[]) => Promise.all(requests.map(markEpisodes));
  const listsNow = () => lists.of(lists.loadedId());
  const rowOf = (imdbId: string) => listsNow().library.find((row) => row.imdbId === imdbId);

  /** Restores the series' own mark if `marking` rejects, so that the user can try again. */
  async function restoreOnFailure(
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
    const times = made.map(({ watchedAt }) => parseTime(watchedAt) ?? clock.now());
    const [from, until] = [Math.min(clock.now(), ...times), Math.max(clock.now(), ...times)];
    setWatched(item.imdbId, true, 'series', item, { ...changed, from: isoTime(from), until: isoTime(until) });
    await restoreOnFailure(marking, item, title);
  }

  async function unmark(item: LibraryItem, requests: readonly MarkEpisodesRequest[]): Promise<void> {
    const title = rowOf(item.imdbId);
    const left = withoutSeriesMark(title?.seriesMark, requests, listsNow());
    setWatched(item.imdbId, false, 'series', item);
    await restoreOnFailure(markAll(left), item, title);
  }

  return {
    /** `requests` holds the episodes, which may belong to several IMDb titles. Rejects like `markEpisodes`. */
    markSeries: (item: LibraryItem, watched: boolean, requests: readonly MarkEpisodesRequest[]) =>
      watched ? markWatched(item, requests) : unmark(item, requests),
  };
}
