import type { ApiEnvelope } from '#/core/requests/apiClient';
import { numberOf } from '#/core/values/numbers';
import type { HistoryItem, HistoryUpdateSource } from '../history/historyItem';
import { historyProgressSeconds } from '../history/historyProgressRules';

const NOT_APPLIED = 'history_not_applied';
export const HISTORY_NO_SUCCESS_MESSAGE = 'History update failed';
export const HISTORY_MISMATCH_MESSAGE = 'does not match requested position';
/** The account ignores a save for this reason when its row was deleted after it: that is as it should be. */
const DELETED_SINCE = 'stale_delete_tombstone';
const POSITION_TOLERANCE_SECONDS = 2;

/** The account took the request and left its own row as it was. */
class HistoryNotAppliedError extends Error {
  override name = 'HistoryNotAppliedError';
  readonly code = NOT_APPLIED;

  constructor(reason: unknown) {
    super(`History update was not applied: ${typeof reason === 'string' && reason ? reason : 'not_applied'}`);
  }
}

export const isHistoryNotAppliedError = (error: unknown): boolean =>
  (error as { code?: unknown } | null | undefined)?.code === NOT_APPLIED;

/**
 * Whether the account keeps the save: false when it was deleted since. A position that the user chose must have arrived
 * as it was sent.
 */
export function checkHistoryWrite(
  response: ApiEnvelope,
  row: HistoryItem,
  updateSource: HistoryUpdateSource | undefined,
): boolean {
  if (response.success !== true) throw new Error(HISTORY_NO_SUCCESS_MESSAGE);
  if (response.ignored === true || response.applied === false) {
    if (response.ignoredReason === DELETED_SINCE) return false;
    throw new HistoryNotAppliedError(response.ignoredReason);
  }
  if (!updateSource || updateSource === 'autosave' || !response.data) return true;
  const sent = Math.round(numberOf(row.currentTime) ?? historyProgressSeconds(row));
  const { currentTime, progressSeconds } = response.data as Record<string, unknown>;
  const stored = numberOf(currentTime ?? progressSeconds);
  if (stored !== undefined && Math.abs(stored - sent) > POSITION_TOLERANCE_SECONDS) {
    throw new Error(`History update response ${HISTORY_MISMATCH_MESSAGE}`);
  }
  return true;
}
