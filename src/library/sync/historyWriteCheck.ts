import type { ApiEnvelope } from '#/core/requests/apiClient';
import { parseNumber } from '#/core/values/numbers';
import type { HistoryItem, HistoryUpdateSource } from '../history/historyItem';
import { historyProgressSeconds } from '../history/historyProgressRules';

const NOT_APPLIED = 'history_not_applied';
export const HISTORY_NO_SUCCESS_MESSAGE = 'History update failed';
export const HISTORY_MISMATCH_MESSAGE = 'does not match requested position';
/** The backend's reason for ignoring a save that is older than the deletion of its row. Doesn't count as a failure. */
const DELETED_SINCE = 'stale_delete_tombstone';
const POSITION_TOLERANCE_SECONDS = 2;

/** The backend accepted the request but kept its own row. */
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
 * Returns false if the row was deleted after the save. Throws if the save was not applied, or if a position that the
 * user chose was stored differently.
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
  const sent = Math.round(parseNumber(row.currentTime) ?? historyProgressSeconds(row));
  const { currentTime, progressSeconds } = response.data as Record<string, unknown>;
  const stored = parseNumber(currentTime ?? progressSeconds);
  if (stored !== undefined && Math.abs(stored - sent) > POSITION_TOLERANCE_SECONDS) {
    throw new Error(`History update response ${HISTORY_MISMATCH_MESSAGE}`);
  }
  return true;
}
