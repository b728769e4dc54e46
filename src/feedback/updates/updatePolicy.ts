/*
 * Decides whether an update is offered and when the next check is due, using only the values
 * passed in and no state of its own.
 */
import { isFresh } from '#/core/caching';
import { compareVersions } from '../versions';

/**
 * Four hours after a successful check, but only ten minutes after a failed one.
 */
const UPDATE_RECHECK_AFTER_MS = 14_400_000;
const UPDATE_RETRY_AFTER_FAILURE_MS = 600_000;

export interface UpdateInfo {
  currentVersion: string;
  latestVersion: string;
  isUpdateAvailable: boolean;
  forceUpdate: boolean;
  releaseNotes: string;
  downloadUrl: string | null;
  sha256: string | null;
  /** Bytes. */
  size: number | null;
}

export type UpdateCheckResult = { kind: 'ok'; info: UpdateInfo; at: number } | { kind: 'failed'; at: number };

/** "quiet": the user has dismissed this version, so only Settings offers it. A forced update can't be dismissed. */
export function decideUpdatePrompt(
  info: Pick<UpdateInfo, 'isUpdateAvailable' | 'latestVersion' | 'forceUpdate'>,
  dismissedVersion: string | null,
): 'none' | 'popup' | 'quiet' {
  if (!info.isUpdateAvailable || !info.latestVersion.trim()) return 'none';
  // Null if either version can't be read, for example when none was dismissed, and then the popup
  // appears. With 1.4.2 dismissed, 1.4.1 stays quiet too, but 1.4.10 pops up.
  const order = compareVersions(info.latestVersion, dismissedVersion);
  return !info.forceUpdate && order !== null && order <= 0 ? 'quiet' : 'popup';
}

export function shouldRecheckForUpdate(last: Pick<UpdateCheckResult, 'kind' | 'at'> | null, now: number): boolean {
  if (!last) return true;
  return !isFresh(last.at, last.kind === 'failed' ? UPDATE_RETRY_AFTER_FAILURE_MS : UPDATE_RECHECK_AFTER_MS, now);
}
