import { isProfileNotFound } from '#/core/requests/profileGone';
import { RequestFailure } from '#/core/requests/requestClient';
import { failureStatus } from '../failureStatus';
import { HISTORY_MISMATCH_MESSAGE, HISTORY_NO_SUCCESS_MESSAGE, isHistoryNotAppliedError } from './historyWriteCheck';

/** The invalid fields that the backend's error response names. */
function rejectedFields(body: unknown): string {
  const { details } = (body ?? {}) as { details?: unknown };
  const fields = (Array.isArray(details) ? details : []).map((detail) => (detail as { field?: unknown } | null)?.field);
  const texts = fields.filter((field) => typeof field === 'string' && field.length >= 1 && field.length <= 39);
  return [...new Set(texts)].join(',');
}

/** A short category of the failure, without user data. */
export function describeSyncFailure(error: unknown): string {
  const status = failureStatus(error) ?? 0;
  if (status > 0) return `http ${status} ${rejectedFields((error as RequestFailure).response?.data)}`.trim();
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  const text = typeof message === 'string' ? message : '';
  if (code === 'ECONNABORTED' || /timeout/i.test(text)) return 'timeout';
  if (code === 'ERR_NETWORK' || /network error/i.test(text)) return 'network';
  if (isHistoryNotAppliedError(error)) return 'not_applied';
  if (text.toLowerCase().includes(HISTORY_MISMATCH_MESSAGE)) return 'position_mismatch';
  if (text === HISTORY_NO_SUCCESS_MESSAGE) return 'no_success';
  return error instanceof Error && error.name !== 'Error' && /^[a-z]{1,40}$/i.test(error.name) ? error.name : 'error';
}

interface SyncPullFailureReport {
  errorCode: string;
  message: string;
}

/** Null for failures that are not the app's fault: no network, no session or a deleted profile. */
export function syncPullFailureReport(error: unknown): SyncPullFailureReport | null {
  const summary = describeSyncFailure(error);
  const { response } = error instanceof RequestFailure ? error : { response: undefined };
  if (['network', 'timeout', 'http 401', 'http 403'].includes(summary)) return null;
  if (isProfileNotFound(response?.status, response?.data)) return null;
  return { errorCode: summary.split(' ').slice(0, 2).join(' '), message: `snapshot pull failed: ${summary}` };
}
