import { timeOf } from '#/core/values/times';
import type { HistoryItem } from '../history/historyItem';
import { resumeSecondsFor } from '../history/historyProgressRules';
import type { HistoryDelete } from './pendingHistoryDeletes';

/** Marks of one go are a moment apart. */
const LONGEST_GAP_MS = 1000;
/** An account must be able to answer before the request is given up. */
const MOST_TOGETHER = 200;

/** Cuts the list wherever an entry does not belong to the one before it. */
function runsOf<Entry>(entries: readonly Entry[], isTogether: (entry: Entry, before: Entry) => boolean): Entry[][] {
  const runs: Entry[][] = [];
  for (const entry of entries) {
    const run = runs.at(-1);
    const before = run?.at(-1);
    if (run && before && run.length < MOST_TOGETHER && isTogether(entry, before)) run.push(entry);
    else runs.push([entry]);
  }
  return runs;
}

/** Whether nothing but a mark is to be sent, and no place where the episode was left since. */
export const isOnlyMark = (row: HistoryItem): boolean => row.isMark === true && resumeSecondsFor(row) === undefined;

/** The episodes of a series that were marked in one go, in their order. */
export function marksTogether(rows: readonly HistoryItem[]): HistoryItem[][] {
  const at = ({ watchedAt }: HistoryItem) => timeOf(watchedAt) ?? 0;
  const marks = rows.filter((row) => isOnlyMark(row) && row.season != null && row.episode != null);
  const inOrder = marks.toSorted((a, b) => a.imdbId.localeCompare(b.imdbId) || at(a) - at(b));
  const isTogether = (row: HistoryItem, before: HistoryItem) =>
    row.imdbId === before.imdbId && at(row) - at(before) <= LONGEST_GAP_MS;
  return runsOf(inOrder, isTogether).filter(({ length }) => length > 1);
}

const isEpisode = ({ season, episode, isUnwatched }: HistoryDelete) =>
  season !== undefined && episode !== undefined && !isUnwatched;

/** All deletions in their order, with those of episodes that lost their marks in one go together. */
export const deletesTogether = (deletes: readonly HistoryDelete[]): HistoryDelete[][] =>
  runsOf(
    deletes,
    (entry, before) =>
      isEpisode(entry) &&
      isEpisode(before) &&
      entry.imdbId === before.imdbId &&
      entry.at === before.at &&
      entry.isMark === before.isMark,
  );
