import { isoTime, newestFirst, timeOf } from '#/core/values/times';
import type { MarkEpisodesRequest } from '../episodes/markedHistoryRows';
import { seriesMarkOf, withoutSeriesMark } from '../episodes/wholeSeriesMark';
import type { LibraryItem } from '../items/libraryItem';
import type { createHistoryEdits } from './historyEdits';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { createLibraryEdits } from './libraryEdits';

/** Marks a series as a whole. Taken back on any device, the mark leaves what was really seen and the places to go on. */
export function createSeriesMarkEdits(
  { lists, queues, clock, accountProfileId }: LibraryDependencies,
  delivery: LibraryDelivery,
  { setWatched }: Pick<ReturnType<typeof createLibraryEdits>, 'setWatched'>,
  { markEpisodes }: Pick<ReturnType<typeof createHistoryEdits>, 'markEpisodes'>,
) {
  const markAll = (requests: readonly MarkEpisodesRequest[]) => Promise.all(requests.map(markEpisodes));
  const listsNow = () => lists.of(lists.loadedId());

  async function markWatched(item: LibraryItem, requests: readonly MarkEpisodesRequest[]): Promise<void> {
    const changed = seriesMarkOf(requests, listsNow());
    const before = new Set(listsNow().history);
    const marking = markAll(requests);
    const made = listsNow().history.filter((row) => !before.has(row));
    const times = made.map(({ watchedAt }) => timeOf(watchedAt) ?? clock.now());
    const [from, until] = [Math.min(clock.now(), ...times), Math.max(clock.now(), ...times)];
    setWatched(item.imdbId, true, 'series', item, { ...changed, from: isoTime(from), until: isoTime(until) });
    await marking;
  }

  async function takeBack(item: LibraryItem, requests: readonly MarkEpisodesRequest[]): Promise<void> {
    const mark = listsNow().library.find(({ imdbId }) => imdbId === item.imdbId)?.seriesMark;
    const left = withoutSeriesMark(mark, requests, listsNow());
    setWatched(item.imdbId, false, 'series', item);
    const marking = markAll(left.requests);
    // With their own times: what was played later, also on a device that is away, counts.
    lists.change(lists.loadedId(), ({ history }) => ({
      history: newestFirst([...left.places, ...history], ({ watchedAt }) => watchedAt),
    }));
    const accountId = accountProfileId();
    if (accountId) queues.queueSaves(accountId, left.places, 'autosave');
    await marking;
    // An account may know nothing of times: it must not get them before it has taken back the rest.
    if (accountId) for (const place of left.places) void delivery.deliverSave(accountId, place);
  }

  return {
    /** The series with its episodes, which may belong to several titles of IMDb. Fails like `markEpisodes`. */
    markSeries: (item: LibraryItem, watched: boolean, requests: readonly MarkEpisodesRequest[]) =>
      watched ? markWatched(item, requests) : takeBack(item, requests),
  };
}
