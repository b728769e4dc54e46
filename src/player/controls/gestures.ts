import { createStore } from 'zustand/vanilla';
import { DOUBLE_TAP_MS } from '#/platform/input/presses';
import type { Playback } from '../playback';
import type { ControlsStore } from './controlsStore';
import {
  beginHoldSpeed,
  canStartHoldSpeed,
  endHoldSpeed,
  HOLD_SPEED_IDLE,
  type HoldSpeedContext,
  type HoldSpeedStep,
  isHoldSpeedSide,
} from './holdSpeed';
import type { Side } from './skipFeedback';

/** The default of most systems. */
const DOUBLE_CLICK_MS = 500;

export const SEEK_STEP_SECONDS = { left: -10, right: 10 } as const;

function sideAt(x: number, width: number): Side | null {
  if (x < width / 4) return 'left';
  return x > (width * 3) / 4 ? 'right' : null;
}

interface GestureServices {
  playback: Playback;
  controls: ControlsStore;
  seekBy(seconds: number): void;
  toggleFullScreen(firstClickAt: number): void;
  isInParty(): boolean;
}

export type Gestures = ReturnType<typeof createGestures>;

/**
 * Gestures on the video: a tap toggles the controls, a double tap at a side seeks, a double click in the middle toggles
 * full screen, and a long press on the right half plays at 2x while it lasts.
 */
export function createGestures({ playback, controls, seekBy, toggleFullScreen, isInParty }: GestureServices) {
  const hold = createStore(() => HOLD_SPEED_IDLE);
  let firstTap: { side: Side | null; at: number } | null = null;

  function holdContext(): HoldSpeedContext {
    const { duration, paused, loaded, error, isLive } = playback.store.getState();
    const { visibility, panel } = controls.getState();
    return {
      controlsOpen: visibility === 'shown' || panel !== null,
      inWatchParty: isInParty(),
      duration: isLive ? 0 : duration,
      paused,
      loaded,
      hasError: Boolean(error),
    };
  }

  function apply({ state, setRate }: HoldSpeedStep): boolean {
    hold.setState(state, true);
    if (setRate !== undefined) playback.sendCommand({ type: 'setPlaybackRate', rate: setRate });
    return setRate !== undefined;
  }

  /** `at` is the time of the touch itself, since a busy phone may deliver the event much later. */
  function tap(x: number, width: number, at: number): void {
    const side = sideAt(x, width);
    const maxGapMs = side ? DOUBLE_TAP_MS : DOUBLE_CLICK_MS;
    const first = firstTap?.side === side && at - firstTap.at < maxGapMs ? firstTap : null;
    firstTap = first ? null : { side, at };
    if (first && side) {
      seekBy(SEEK_STEP_SECONDS[side]);
      return;
    }
    if (first) toggleFullScreen(first.at);
    controls.getState().toggleControls();
  }

  const rate = () => playback.store.getState().playbackRate;
  const release = () => void apply(endHoldSpeed(hold.getState(), rate()));

  return {
    hold,
    tap,
    release,
    longPress(x: number, width: number, at: number): void {
      const boosts = isHoldSpeedSide(x, width) && apply(beginHoldSpeed(hold.getState(), rate(), holdContext()));
      if (!boosts) tap(x, width, at);
    },
    /** Ends the double speed of a long press if, for example, the film was paused or the controls were opened. */
    checkHold(): void {
      if (hold.getState().phase === 'boosting' && !canStartHoldSpeed(holdContext())) release();
    },
  };
}
