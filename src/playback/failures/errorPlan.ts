import { httpStatusFromPlayerError } from '#/library/sync/syncFailureDescription';
import type { VideoFailure } from '#/platform/video/videoView';
import type { EngineCells } from '../engine/engineCells';
import { hasStarted, isLive, playingUrl } from '../engine/engineTransitions';
import type { PlayerEngineInput } from '../engineTypes';
import { type ContentTypeClass, contentTypeClass } from '../reports/failureTokens';
import { type NoSwitchReason, noSwitchReason } from './engineFallback';
import { startLinkRefresh } from './linkRefresh';
import {
  errorAtEnd,
  type RecoveryReason,
  type WatchdogAction,
  type WatchdogErrorKind,
  watchdogErrorKind,
} from './playbackWatchdog';
import { type CategorizedPlayerError, categorizePlayerError, deadLinkPage, deadLinkPageError } from './playerErrors';

/** A view's error, and what it is taken for. */
export interface Failure extends CategorizedPlayerError {
  error: VideoFailure;
  httpStatus: string | undefined;
  contentClass: ContentTypeClass | undefined;
  watchdogKind: WatchdogErrorKind;
}

export function readFailure(error: VideoFailure, cells: EngineCells): Failure {
  const contentClass = contentTypeClass(error.contentType) ?? cells.contentClass;
  const own = categorizePlayerError(error);
  const categorized = deadLinkPage(own.category, contentClass, cells.loaded) ? deadLinkPageError() : own;
  const httpStatus = httpStatusFromPlayerError(error);
  const watchdogKind = watchdogErrorKind(categorized, httpStatus, cells.activeEngine, error.errorCode);
  return { ...categorized, error, httpStatus, contentClass, watchdogKind };
}

type ErrorPlan =
  | { kind: 'backToExo' | 'mpvUnavailable' | 'ffmpegMissing' | 'end' | 'startRefresh' | 'handOver' }
  | { kind: 'watchdog'; action: WatchdogAction }
  | { kind: 'surface'; noSwitch: NoSwitchReason; recover: RecoveryReason | undefined };

const MPV_START_FAILURES = ['MPV_UNAVAILABLE', 'MPV_INIT_FAILED'];

/**
 * What is tried before the viewer is told, in this order: without ffmpeg no other source would do better; an engine that
 * can't start gives way; an error in the last seconds is the end; a remembered link is asked for anew; the watchdog
 * reconnects, waits or renews the link; mpv takes over. The watchdog is asked only when its turn has come, since it counts
 * its answers as tries.
 */
export function planForError(
  failure: Failure,
  cells: EngineCells,
  input: PlayerEngineInput,
  askWatchdog: () => WatchdogAction,
): ErrorPlan {
  const { error, category, httpStatus } = failure;
  const { primary, engineMode, allowMpvFallback } = input.session;
  const { activeEngine, loaded } = cells;
  if (error.errorCode === 'FFMPEG_MISSING') return { kind: 'ffmpegMissing' };
  if (
    activeEngine === 'mpv' &&
    [error.errorCode, error.errorString].some((word) => MPV_START_FAILURES.includes(word))
  ) {
    return { kind: engineMode === 'auto' ? 'backToExo' : 'mpvUnavailable' };
  }
  if (errorAtEnd({ started: loaded, live: isLive(cells), duration: cells.duration, position: cells.time })) {
    return { kind: 'end' };
  }
  const needsFreshLink = startLinkRefresh({
    started: hasStarted(cells),
    alreadyTried: cells.refreshTrail !== 'none',
    canAsk: !!(primary.addonId || primary.infoHash),
    cachedLink: playingUrl(cells, primary) === input.cachedLinkUrl,
    lockedResume: !!input.lockedResume,
    httpStatus,
  });
  if (needsFreshLink) return { kind: 'startRefresh' };
  const action = askWatchdog();
  if (action.kind !== 'none' && action.kind !== 'give_up') return { kind: 'watchdog', action };
  const alreadyTried = cells.mpvTried;
  const noSwitch = noSwitchReason({ activeEngine, allowMpvFallback, alreadyTried, category, hasLoadedOnce: loaded });
  if (!noSwitch) return { kind: 'handOver' };
  return { kind: 'surface', noSwitch, recover: action.kind === 'give_up' ? action.reason : undefined };
}
