import { numberOf } from '#/core/values/numbers';
import { newestFirst, timeOf } from '#/core/values/times';
import type { LibraryItem } from '../items/libraryItem';
import type { HistoryItem } from './historyItem';
import { watchedState } from './watchedRule';

/** A title that someone took off "continue watching". It stays away until something of it is watched again. */
export interface CwDismissal {
  imdbId: string;
  dismissedAt: string;
  /** It left the list together with the library, and comes back when it is saved again. */
  isRemoval?: true | undefined;
}

export const CW_DISMISSAL_MAX_AGE_MS = 365 * 24 * 60 * 60 * 1000;

type Dismissals = readonly CwDismissal[];

export function parseDismissal(value: unknown): CwDismissal | null {
  const { imdbId, dismissedAt, isRemoval } = (value ?? {}) as Record<string, unknown>;
  if (typeof imdbId !== 'string' || !imdbId || typeof dismissedAt !== 'string') return null;
  return timeOf(dismissedAt) === undefined ? null : { imdbId, dismissedAt, ...(isRemoval === true && { isRemoval }) };
}

const keyOf = ({ imdbId, isRemoval }: CwDismissal) => `${imdbId} ${isRemoval ?? ''}`;
const timeOfDismissal = ({ dismissedAt }: CwDismissal) => timeOf(dismissedAt) ?? 0;

/** One of each kind for each title, the newest. */
export function upsertDismissal(list: Dismissals, dismissal: CwDismissal): Dismissals {
  const earlier = list.find((other) => keyOf(other) === keyOf(dismissal));
  if (earlier && timeOfDismissal(earlier) >= timeOfDismissal(dismissal)) return list;
  return [dismissal, ...list.filter((other) => other !== earlier)];
}

/**
 * Someone takes a title off the list, or out of the library, and then plays or saves it again, before the account has heard
 * of that. It is never sent, so the title is back on the list. If an earlier one had reached the account, its next answer
 * brings that one back.
 */
export const takeBackDismissal = (
  list: Dismissals,
  waited: { imdbId: string; at?: string } | undefined,
  isRemoval?: true,
): Dismissals =>
  list.filter(
    (other) =>
      other.imdbId !== waited?.imdbId ||
      other.isRemoval !== isRemoval ||
      timeOfDismissal(other) > (timeOf(waited.at) ?? Number.POSITIVE_INFINITY),
  );

/**
 * Whether it still holds, by the title's row in the library. Not every account tells of a removal. But where the history
 * still has a place, only a removal can have hidden the title: taking it off the list deletes its places.
 */
export function isDismissalInForce(
  { imdbId, isRemoval, dismissedAt }: CwDismissal,
  title: LibraryItem | undefined,
  history: readonly HistoryItem[],
): boolean {
  if (!title || title.isInLibrary === false) return true;
  if (isRemoval) return false;
  const isSavedSince = (timeOf(title.savedAt) ?? 0) > (timeOf(dismissedAt) ?? 0);
  return !isSavedSince || removeUnfinishedRowsOf(history, imdbId) === history;
}

/** Whether its title was taken off the list after it was left there, which deletes also the places that marks cover. */
export const isTakenOffSince = (list: Dismissals, { imdbId, watchedAt }: HistoryItem): boolean =>
  list.some(
    (other) => other.imdbId === imdbId && !other.isRemoval && timeOfDismissal(other) >= (timeOf(watchedAt) ?? 0),
  );

export function parseDismissals(value: unknown): Dismissals {
  if (!Array.isArray(value)) return [];
  return mapOfNewest(value.map(parseDismissal).filter((dismissal) => dismissal !== null));
}

function mapOfNewest(all: Dismissals): CwDismissal[] {
  const newest = new Map<string, CwDismissal>();
  for (const dismissal of all) {
    const earlier = newest.get(keyOf(dismissal));
    if (!earlier || timeOfDismissal(earlier) < timeOfDismissal(dismissal)) newest.set(keyOf(dismissal), dismissal);
  }
  return [...newest.values()];
}

/** Newest first, without those that have had their time. */
export function mergeDismissals(a: Dismissals, b: Dismissals, now: number): Dismissals {
  const current = mapOfNewest([...a, ...b]).filter(
    ({ dismissedAt }) => now - (timeOf(dismissedAt) ?? Number.NEGATIVE_INFINITY) <= CW_DISMISSAL_MAX_AGE_MS,
  );
  return newestFirst(current, ({ dismissedAt }) => dismissedAt);
}

export function newestActivityByTitle(history: readonly HistoryItem[]): Map<string, number> {
  const newest = new Map<string, number>();
  for (const { imdbId, watchedAt } of history) {
    const at = timeOf(watchedAt);
    if (at !== undefined && at > (newest.get(imdbId) ?? Number.NEGATIVE_INFINITY)) newest.set(imdbId, at);
  }
  return newest;
}

/** Only what was begun and can be gone on with is unfinished: taking a title off the list leaves all else alone. */
export function isFinishedForCwRemove(row: HistoryItem): boolean {
  const duration = numberOf(row.durationSeconds ?? row.duration) ?? 0;
  return duration <= 0 || watchedState(row) !== false;
}

export function removeUnfinishedRowsOf(history: readonly HistoryItem[], imdbId: string): readonly HistoryItem[] {
  const kept = history.filter((row) => row.imdbId !== imdbId || isFinishedForCwRemove(row));
  return kept.length === history.length ? history : kept;
}
