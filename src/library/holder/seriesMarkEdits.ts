import { isoTime, timeOf } from '#/core/values/times';
import type { MarkEpisodesRequest } from '../episodes/markedHistoryRows';
import { seriesMarkOf, withoutSeriesMark } from '../episodes/wholeSeriesMark';
import type { LibraryItem } from '../items/libraryItem';
import type { createHistoryEdits } from './historyEdits';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { createLibraryEdits } from './libraryEdits';

type HistoryEdits = ReturnType<typeof createHistoryEdits>;

/** Marks a series as a whole. Taken back on any device, the mark leaves what was really seen and the places to go on. */
export function createSeriesMarkEdits(
  { lists, clock, accountProfileId }: LibraryDependencies,
  delivery: LibraryDelivery,
  { setWatched }: Pick<ReturnType<typeof createLibraryEdits>, 'setWatched'>,
  { markEpisodes, updateProgress }: Pick<HistoryEdits, 'markEpisodes' | 'updateProgress'>,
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
    // In their order, and after what was just taken back.
    const places = left.places.map((place, order) => ({ ...place, watchedAt: isoTime(clock.now() + 1 + order) }));
    for (const place of places) updateProgress(place, true);
    const accountId = accountProfileId();
    await marking;
    // An account may know nothing of times: it must not get them before it has taken back the rest.
    if (accountId) for (const place of places) void delivery.deliverSave(accountId, place);
  }

  return {
    /** The series with its episodes, which may belong to several titles of IMDb. Fails like `markEpisodes`. */
    markSeries: (item: LibraryItem, watched: boolean, requests: readonly MarkEpisodesRequest[]) =>
      watched ? markWatched(item, requests) : takeBack(item, requests),
  };
}
