import { parseTime } from '#/core/values/times';
import type { HistoryItem } from '../history/historyItem';
import { resumeSecondsFor } from '../history/historyProgressRules';
import type { HistoryDelete } from './pendingHistoryDeletes';

/** The longest time between two marks that count as made together. */
const MAX_GAP_MS = 1000;
/** The most entries in one request, since a larger one might time out. */
const MAX_RUN_LENGTH = 200;

/** Splits the list wherever `isTogether` is false, and after MAX_RUN_LENGTH entries. */
function runsOf<Entry>(entries: readonly Entry[], isTogether: (entry: Entry, before: Entry) => boolean): Entry[][] {
  const runs: Entry[][] = [];
  for (const entry of entries) {
    const run = runs.at(-1);
    const before = run?.at(-1);
    if (run && before && run.length < MAX_RUN_LENGTH && isTogether(entry, before)) run.push(entry);
    else runs.push([entry]);
  }
  return runs;
}

/** Whether the row is a mark without a resume position. */
export const isOnlyMark = (row: HistoryItem): boolean => row.isMark === true && resumeSecondsFor(row) === undefined;

/** Groups the episodes of a series that were marked together. Leaves out single marks. */
export function groupMarks(rows: readonly HistoryItem[]): HistoryItem[][] {
  const at = ({ watchedAt }: HistoryItem) => parseTime(watchedAt) ?? 0;
  const marks = rows.filter((row) => isOnlyMark(row) && row.season != null && row.episode != null);
  const inOrder = marks.toSorted((a, b) => a.imdbId.localeCompare(b.imdbId) || at(a) - at(b));
  const isTogether = (row: HistoryItem, before: HistoryItem) =>
    row.imdbId === before.imdbId && at(row) - at(before) <= MAX_GAP_MS;
  return runsOf(inOrder, isTogether).filter(({ length }) => length > 1);
}

const isEpisode = ({ season, episode, isUnwatched }: HistoryDelete) =>
  season !== undefined && episode !== undefined && !isUnwatched;

/** All deletions in order, with episodes that were unmarked together in one group. */
export const groupDeletes = (deletes: readonly HistoryDelete[]): HistoryDelete[][] =>
  runsOf(
    deletes,
    (entry, before) =>
      isEpisode(entry) &&
      isEpisode(before) &&
      entry.imdbId === before.imdbId &&
      entry.at === before.at &&
      entry.isMark === before.isMark,
  );
