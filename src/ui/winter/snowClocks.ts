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

// The flakes go from one pixel of the display to the next. Between two pixels the browser would have to smooth the whole
// picture anew for every frame, which costs several times as much.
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

/** For each depth its clock with the fall and the sway: one set of animations for every layer in the app. */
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

// The snowfall has one time for the whole app, so that all layers move in step and a new one joins in. It stands
// still while the app is in the background.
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

/** Another number after every stay in the background: the animations then start anew, where the flakes froze. */
export function useSnowRun(): number {
  return useSyncExternalStore(resumed.add, () => run);
}

/** The delay that lets a loop begin where it would stand by now. */
export function loopDelay(time: number, phase: number, period: number) {
  return animationDelay(-loopPhase(time + phase * period, period) * period);
}
