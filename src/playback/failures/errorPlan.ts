import type { EngineState } from '../engine/engineState';
import { hasStarted, isLive, playingUrl } from '../engine/engineTransitions';
import type { PlayerEngineInput } from '../engineTypes';
import type { EngineName } from '../session/playerSession';
import type { Failure } from './categorizeFailure';
import { startLinkRefresh } from './linkRefresh';
import { errorAtEnd, type RecoveryReason, type WatchdogAction } from './playbackWatchdog';
import { type DeviceFault, PLAYER_ERRORS, type PlayerErrorCategory } from './playerErrors';

type NoSwitchReason = 'no_other_engine' | 'engine_pref' | 'already_tried' | 'connection' | 'category';

interface FallbackInput {
  activeEngine: EngineName;
  allowMpvFallback: boolean;
  alreadyTried: boolean;
  category: PlayerErrorCategory;
  hasLoadedOnce: boolean;
}

/** Why mpv does not take over; null when it does. */
export function noSwitchReason(input: FallbackInput): NoSwitchReason | null {
  const { fault } = PLAYER_ERRORS[input.category];
  if (input.activeEngine !== 'exo') return 'no_other_engine';
  if (!input.allowMpvFallback) return 'engine_pref';
  if (input.alreadyTried) return 'already_tried';
  if (fault === 'connection') return 'connection';
  return fault === 'file' || !input.hasLoadedOnce ? null : 'category';
}

type ErrorPlan =
  | { kind: 'backToExo' | 'mpvUnavailable' | 'end' | 'startRefresh' | 'handOver' }
  | { kind: 'deviceFault'; fault: DeviceFault }
  | { kind: 'watchdog'; action: WatchdogAction }
  | { kind: 'surface'; noSwitch: NoSwitchReason; recover: RecoveryReason | undefined };

const DEVICE_FAULTS = new Map<string, DeviceFault>([
  ['FFMPEG_MISSING', 'ffmpeg_missing'],
  ['DISK_FULL', 'disk_full'],
  ['CONVERSION_TOO_SLOW', 'too_slow'],
]);
const MPV_START_FAILURES = ['MPV_UNAVAILABLE', 'MPV_INIT_FAILED'];

/**
 * Chooses the next step after an error. Calls `askWatchdog` only if no earlier step applies, since each call counts as
 * a retry.
 */
export function planForError(
  failure: Failure,
  state: EngineState,
  input: PlayerEngineInput,
  askWatchdog: () => WatchdogAction,
  isServerSignedOut: (entryId: string) => boolean,
): ErrorPlan {
  const { error, category, httpStatus } = failure;
  const { primary, engineMode, allowMpvFallback } = input.session;
  const { activeEngine, loaded } = state;
  const fault = DEVICE_FAULTS.get(error.errorCode);
  if (fault) return { kind: 'deviceFault', fault };
  if (
    activeEngine === 'mpv' &&
    [error.errorCode, error.errorString].some((word) => MPV_START_FAILURES.includes(word))
  ) {
    return { kind: engineMode === 'auto' ? 'backToExo' : 'mpvUnavailable' };
  }
  if (errorAtEnd({ started: loaded, live: isLive(state), duration: state.duration, position: state.time })) {
    return { kind: 'end' };
  }
  if (input.mediaServer && isServerSignedOut(input.mediaServer.entryId))
    return { kind: 'deviceFault', fault: 'signed_out' };
  const needsFreshLink = startLinkRefresh({
    started: hasStarted(state),
    alreadyTried: state.refreshTrail !== 'none',
    canAsk: !!(primary.addonId || primary.infoHash),
    cachedLink: playingUrl(state, primary) === input.cachedLinkUrl,
    lockedResume: !!input.lockedResume,
    httpStatus,
  });
  if (needsFreshLink) return { kind: 'startRefresh' };
  const action = askWatchdog();
  if (action.kind !== 'none' && action.kind !== 'give_up') return { kind: 'watchdog', action };
  const alreadyTried = state.mpvTried;
  const noSwitch = noSwitchReason({ activeEngine, allowMpvFallback, alreadyTried, category, hasLoadedOnce: loaded });
  if (!noSwitch) return { kind: 'handOver' };
  return { kind: 'surface', noSwitch, recover: action.kind === 'give_up' ? action.reason : undefined };
}
