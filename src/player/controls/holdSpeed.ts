export const HOLD_SPEED_RATE = 2;
export const HOLD_SPEED_DELAY_MS = 450;

type HoldSpeedState = { phase: 'idle' } | { phase: 'boosting'; restoreRate: number };
export const HOLD_SPEED_IDLE: HoldSpeedState = { phase: 'idle' };

export interface HoldSpeedContext {
  controlsOpen: boolean;
  inWatchParty: boolean;
  duration: number;
  paused: boolean;
  loaded: boolean;
  hasError: boolean;
}

export interface HoldSpeedStep {
  state: HoldSpeedState;
  setRate?: number;
}

export function canStartHoldSpeed(context: HoldSpeedContext): boolean {
  const { controlsOpen, inWatchParty, duration, paused, loaded, hasError } = context;
  if (controlsOpen || inWatchParty || !loaded || hasError || paused) return false;
  return Number.isFinite(duration) && duration > 0;
}

export const isHoldSpeedSide = (x: number, width: number): boolean => Number.isFinite(x) && width > 0 && x >= width / 2;

export function beginHoldSpeed(state: HoldSpeedState, restoreRate: number, context: HoldSpeedContext): HoldSpeedStep {
  if (state.phase === 'boosting' || !canStartHoldSpeed(context) || restoreRate >= HOLD_SPEED_RATE) return { state };
  return { state: { phase: 'boosting', restoreRate }, setRate: HOLD_SPEED_RATE };
}

/** Restores the speed from before the long press, unless the speed was changed during it. */
export function endHoldSpeed(state: HoldSpeedState, currentRate: number): HoldSpeedStep {
  if (state.phase !== 'boosting') return { state };
  return { state: HOLD_SPEED_IDLE, ...(currentRate === HOLD_SPEED_RATE && { setRate: state.restoreRate }) };
}
