import { READY_BUFFER_AHEAD_SEC } from './partyTiming';

const STALL_REPORT_AFTER_MS = 1500;
const STALL_QUIET_AFTER_CORRECTION_MS = 3000;
export const STALL_REREPORT_AFTER_TIMEOUT_MS = 5000;
const STALL_RESUME_MAX_REWIND_SEC = 1;
const STALL_REPEAT_WINDOW_MS = 60_000;
const STALL_RECOVERY_AHEAD_MAX_SEC = 20;
const STUCK_MIN_ADVANCE_SEC = 0.5;
const STUCK_AFTER_MS = 1500;
const UNSTUCK_AFTER_MS = 1000;
const MOVE_SEC = 0.05;
const MOVE_GAP_MS = 750;
const ADVANCING_MS = 1000;

/** What `stepStuck` remembers to detect that the film doesn't advance, although the engine reports that it plays. */
interface StuckState {
  anchorPos: number;
  anchorAt: number;
  lastPos: number;
  lastMoveAt: number | null;
  advancingSince: number | null;
  stuck: boolean;
  stuckSince: number | null;
}

export const initialStuckState = (at: number, position: number): StuckState => ({
  anchorPos: position,
  anchorAt: at,
  lastPos: position,
  lastMoveAt: null,
  advancingSince: null,
  stuck: false,
  stuckSince: null,
});

export function stepStuck(state: StuckState, tick: { now: number; position: number; shouldPlay: boolean }): StuckState {
  const { now, position, shouldPlay } = tick;
  if (!shouldPlay || !Number.isFinite(position) || position < state.lastPos - MOVE_SEC) {
    return initialStuckState(now, position);
  }
  const next = { ...state, lastPos: position };
  const movedLately = state.lastMoveAt !== null && now - state.lastMoveAt <= MOVE_GAP_MS;
  if (position > state.lastPos + MOVE_SEC) {
    next.advancingSince = movedLately ? (state.advancingSince ?? state.lastMoveAt) : now;
    next.lastMoveAt = now;
  } else if (!movedLately) next.advancingSince = null;

  const anchor = { anchorPos: position, anchorAt: now };
  if (position - state.anchorPos >= STUCK_MIN_ADVANCE_SEC) Object.assign(next, anchor);
  if (next.stuck) {
    const isFree = next.advancingSince !== null && now - next.advancingSince >= UNSTUCK_AFTER_MS;
    return isFree ? { ...next, ...anchor, stuck: false, stuckSince: null } : next;
  }
  if (now - next.anchorAt < STUCK_AFTER_MS) return next;
  return { ...next, stuck: true, stuckSince: next.anchorAt, advancingSince: null };
}

export const isAdvancing = ({ lastMoveAt }: StuckState, now: number): boolean =>
  lastMoveAt !== null && now - lastMoveAt <= ADVANCING_MS;

export function shouldReportStall(info: {
  now: number;
  bufferingSince: number | null;
  lastCorrectionAt: number | null;
  notBefore: number | null;
}): boolean {
  const { now, bufferingSince, lastCorrectionAt, notBefore } = info;
  if (bufferingSince === null || now - bufferingSince < STALL_REPORT_AFTER_MS) return false;
  if (lastCorrectionAt !== null && now - lastCorrectionAt < STALL_QUIET_AFTER_CORRECTION_MS) return false;
  return notBefore === null || now >= notBefore;
}

/** Position to report with a stall. The room resumes there, so it is at most a second behind the room's position. */
export const stallReportPosition = (own: number, room: number | null): number =>
  room === null || !Number.isFinite(room) ? own : Math.max(own, room - STALL_RESUME_MAX_REWIND_SEC);

export function recentStallTimes(times: readonly number[], now: number, add: boolean): number[] {
  const recent = times.filter((at) => now - at < STALL_REPEAT_WINDOW_MS);
  return add ? [...recent, now] : recent;
}

/** Each repeated stall doubles the buffer that is required before the room continues. */
export const stallRecoveryAheadSec = (stalls: number): number =>
  Math.min(STALL_RECOVERY_AHEAD_MAX_SEC, READY_BUFFER_AHEAD_SEC * 2 ** (Math.max(1, Math.trunc(stalls)) - 1));
