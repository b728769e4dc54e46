const DRIFT_IN_SYNC_SEC = 0.15;
const DRIFT_SETTLED_SEC = 0.05;
const DRIFT_SEEK_SEC = 2;
const LONG_DRIFT_SEEK_SEC = 1;
export const LONG_DRIFT_SEEK_REPEAT_MS = 15_000;
const NUDGE_AHEAD_RATE = 0.95;
const NUDGE_BEHIND_RATE = 1.05;
export const CORRECTION_COOLDOWN_MS = 3000;
export const RELEASE_COOLDOWN_MS = 2000;
export const HOST_TIMELINE_WINDOW_MS = 20_000;
const RATE_CHANGE_MIN_INTERVAL_MS = 4000;

const isSameRate = (a: number, b: number) => Math.abs(a - b) < 0.000001;

/** Position of the room at the monotonic time `at`. */
export interface RoomTarget {
  target: number;
  at: number;
}

export function roomPositionNow(last: RoomTarget | null, now: number, windowMs = 5000): number | null {
  if (!last || now < last.at || now > last.at + windowMs) return null;
  return last.target + (now - last.at) / 1000;
}

type DriftDecision = { kind: 'none' } | { kind: 'seek' } | { kind: 'rate'; rate: number };

interface DriftInput {
  /** Seconds ahead of the room. */
  drift: number;
  currentRate: number;
  paused?: boolean;
  buffering?: boolean;
  coolingDown?: boolean;
  recentSeek?: boolean;
}

/**
 * Corrects a large drift by seeking, and a small one by playing slightly faster or slower. The speed changes at a drift
 * of 0.15 s. It returns to normal when less than 0.05 s are left, or when the player has passed the room's position.
 */
export function decideDrift(input: DriftInput): DriftDecision {
  const { drift, currentRate } = input;
  if (input.paused || input.buffering || input.coolingDown || !Number.isFinite(drift)) return { kind: 'none' };
  const distance = Math.abs(drift);
  if (distance >= (input.recentSeek ? DRIFT_SEEK_SEC : LONG_DRIFT_SEEK_SEC)) return { kind: 'seek' };
  if (isSameRate(currentRate, 1)) {
    const nudge = drift > 0 ? NUDGE_AHEAD_RATE : NUDGE_BEHIND_RATE;
    return { kind: 'rate', rate: distance < DRIFT_IN_SYNC_SEC ? 1 : nudge };
  }
  const hasOvershot = currentRate > 1 ? drift > 0 : drift < 0;
  return { kind: 'rate', rate: distance < DRIFT_SETTLED_SEC || hasOvershot ? 1 : currentRate };
}

export function hostBackOnTimeline(info: { drift: number | null; currentRate: number; coolingDown: boolean }) {
  const { drift, currentRate, coolingDown } = info;
  return drift !== null && !coolingDown && isSameRate(currentRate, 1) && Math.abs(drift) < DRIFT_IN_SYNC_SEC;
}

export function rateChangeAllowed(change: {
  currentRate: number;
  nextRate: number;
  now: number;
  lastChangeAt: number | null;
  buffering: boolean;
  advancing: boolean;
  force: boolean;
}): boolean {
  const { currentRate, nextRate, now, lastChangeAt } = change;
  if (isSameRate(currentRate, nextRate)) return false;
  if (change.force) return true;
  if (lastChangeAt !== null && now - lastChangeAt < RATE_CHANGE_MIN_INTERVAL_MS) return false;
  return isSameRate(nextRate, 1) || (change.advancing && !change.buffering);
}
