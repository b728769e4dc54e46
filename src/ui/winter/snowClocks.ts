import { useSyncExternalStore } from 'react';
import { PixelRatio } from 'react-native';
import { onAppStateChange } from '#/platform/device/appState';
import { createListeners } from '#/platform/subscription';
import { animation, animationDelay, type Keyframes } from '#/platform/views/animations';
import {
  createSnowClock,
  loopPhase,
  SNOW_DEPTHS,
  SNOW_PERIOD_TILES,
  snowFlakeClock,
  snowSwaySteps,
} from './winterLogic';

// Flakes move by whole device pixels. At fractions of a pixel, the browser would resample the whole image for every
// frame, which costs several times as much.
const pixelsPerUnit = PixelRatio.get();

const loop = (frames: Keyframes, duration: number, jumps: number) =>
  animation(frames, { duration, curve: { jumps }, atEnd: 'repeat' });

const fallKeyframes = (distance: number): Keyframes => ({
  from: { transform: [{ translateY: 0 }] },
  to: { transform: [{ translateY: distance }] },
});

function swayKeyframes(distance: number): Keyframes {
  const steps = snowSwaySteps(Math.max(1, Math.round(distance * pixelsPerUnit)));
  const frames = [...steps, { ...steps[0]!, at: 1 }].map(({ at, x }) => [
    `${(100 * at).toFixed(4)}%`,
    { transform: [{ translateX: x / pixelsPerUnit }] },
  ]);
  return Object.fromEntries(frames);
}

/** The fall and sway animations of each depth, shared by all layers. */
export const SNOW_MOTIONS = SNOW_DEPTHS.map((depth) => {
  const clock = snowFlakeClock(depth);
  const period = SNOW_PERIOD_TILES * depth.tile;
  return {
    depth,
    clock,
    period,
    fall: loop(fallKeyframes(period), clock.fallMs, Math.round(period * pixelsPerUnit)),
    sway: loop(swayKeyframes(clock.swayDp), clock.swayCycleMs, 1),
  };
});

// All layers share one clock, which keeps them in step. It stops while the app is in the background.
const clock = createSnowClock();
const resumed = createListeners('snow');
let run = 0;

onAppStateChange((state) => {
  if (state === 'background') clock.pause(Date.now());
  if (state !== 'active' || !clock.paused()) return;
  clock.resume(Date.now());
  run += 1;
  resumed.emit();
});

export function snowTime(): number {
  return clock.at(Date.now());
}

/** Changes when the app returns from the background. As a `key`, it restarts the animations where they stopped. */
export function useSnowRestartKey(): number {
  return useSyncExternalStore(resumed.add, () => run);
}

/** A negative animation delay, which starts a loop at the position that it has at `time`. */
export function loopDelay(time: number, phase: number, period: number) {
  return animationDelay(-loopPhase(time + phase * period, period) * period);
}
