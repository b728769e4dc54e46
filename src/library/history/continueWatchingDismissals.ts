import { parseNumber } from '#/core/values/numbers';
import { newestFirst, parseTime } from '#/core/values/times';
import type { LibraryItem } from '../items/libraryItem';
import type { HistoryItem } from './historyItem';
import { watchedState } from './watchedRule';

/** A title that was removed from Continue Watching. It stays hidden until the user watches it again. */
export interface CwDismissal {
  imdbId: string;
  dismissedAt: string;
  /** Set if the title was removed from the library. It then also returns to the list when it is saved again. */
  isRemoval?: true;
}

export const CW_DISMISSAL_MAX_AGE_MS = 365 * 24 * 60 * 60 * 1000;

type Dismissals = readonly CwDismissal[];

export function parseDismissal(value: unknown): CwDismissal | null {
  const { imdbId, dismissedAt, isRemoval } = (value ?? {}) as Record<string, unknown>;
  if (typeof imdbId !== 'string' || !imdbId || typeof dismissedAt !== 'string') return null;
  return parseTime(dismissedAt) === undefined
    ? null
    : { imdbId, dismissedAt, ...(isRemoval === true && { isRemoval }) };
}

const keyOf = ({ imdbId, isRemoval }: CwDismissal) => `${imdbId} ${isRemoval ?? ''}`;
const timeOfDismissal = ({ dismissedAt }: CwDismissal) => parseTime(dismissedAt) ?? 0;

/** Keeps the newest dismissal of each title, separately for removals from the library (`isRemoval`). */
export function upsertDismissal(list: Dismissals, dismissal: CwDismissal): Dismissals {
  const earlier = list.find((other) => keyOf(other) === keyOf(dismissal));
  if (earlier && timeOfDismissal(earlier) >= timeOfDismissal(dismissal)) return list;
  return [dismissal, ...list.filter((other) => other !== earlier)];
}

/**
 * Removes the dismissal that was made with `waited`, a deletion that was cancelled before it was sent. If the backend
 * has an earlier dismissal of the title, the next sync adds that one again.
 */
export const cancelDismissal = (
  list: Dismissals,
  waited: { imdbId: string; at?: string } | undefined,
  isRemoval?: true,
): Dismissals =>
  list.filter(
    (other) =>
      other.imdbId !== waited?.imdbId ||
      other.isRemoval !== isRemoval ||
      timeOfDismissal(other) > (parseTime(waited.at) ?? Number.POSITIVE_INFINITY),
  );

/**
 * Whether a dismissal still hides its title. A removal from the library (`isRemoval`) does so until the title is saved
 * again. Some backends don't store `isRemoval`, but unfinished history rows reveal it: dismissing a title from Continue
 * Watching deletes them, a removal from the library doesn't.
 */
export function isDismissalInForce(
  { imdbId, isRemoval, dismissedAt }: CwDismissal,
  title: LibraryItem | undefined,
  history: readonly HistoryItem[],
): boolean {
  if (!title || title.isInLibrary === false) return true;
  if (isRemoval) return false;
  const isSavedSince = (parseTime(title.savedAt) ?? 0) > (parseTime(dismissedAt) ?? 0);
  return !isSavedSince || removeUnfinishedRowsOf(history, imdbId) === history;
}

/** Whether the title was dismissed after the row was saved. If so, removing a mark doesn't restore the row. */
export const isDismissedSince = (list: Dismissals, { imdbId, watchedAt }: HistoryItem): boolean =>
  list.some(
    (other) => other.imdbId === imdbId && !other.isRemoval && timeOfDismissal(other) >= (parseTime(watchedAt) ?? 0),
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

/** Newest first, without expired ones. */
export function mergeDismissals(a: Dismissals, b: Dismissals, now: number): Dismissals {
  const current = mapOfNewest([...a, ...b]).filter(
    ({ dismissedAt }) => now - (parseTime(dismissedAt) ?? Number.NEGATIVE_INFINITY) <= CW_DISMISSAL_MAX_AGE_MS,
  );
  return newestFirst(current, ({ dismissedAt }) => dismissedAt);
}

export function newestActivityByTitle(history: readonly HistoryItem[]): Map<string, number> {
  const newest = new Map<string, number>();
  for (const { imdbId, watchedAt } of history) {
    const at = parseTime(watchedAt);
    if (at !== undefined && at > (newest.get(imdbId) ?? Number.NEGATIVE_INFINITY)) newest.set(imdbId, at);
  }
  return newest;
}

/** Whether a row stays when its title is dismissed. Rows without a known duration or progress stay too. */
export function isFinishedForCwRemove(row: HistoryItem): boolean {
  const duration = parseNumber(row.durationSeconds ?? row.duration) ?? 0;
  return duration <= 0 || watchedState(row) !== false;
}

export function removeUnfinishedRowsOf(history: readonly HistoryItem[], imdbId: string): readonly HistoryItem[] {
  const kept = history.filter((row) => row.imdbId !== imdbId || isFinishedForCwRemove(row));
  return kept.length === history.length ? history : kept;
}
