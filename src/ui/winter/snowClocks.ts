import { useSyncExternalStore } from 'react';
import { onAppStateChange } from '#/platform/device/appState';
import { createListeners } from '#/platform/subscription';
import { animation, animationDelay, type Keyframes } from '#/platform/views/animations';
import { motion } from '#/ui/theme/motion';
import {
  createSnowClock,
  loopPhase,
  SNOW_DEPTHS,
  SNOW_PERIOD_TILES,
  snowFlakeClocks,
  snowSwayCurve,
} from './winterLogic';

const swayCurve = snowSwayCurve();
const percent = (share: number): `${number}%` => `${100 * share}%`;

function swayKeyframes(distance: number): Keyframes {
  const steps = swayCurve.inputRange.map((input, index) => [
    percent(input),
    { transform: [{ translateX: distance * (swayCurve.outputRange[index] ?? 0) }] },
  ]);
  return Object.fromEntries(steps);
}

const loop = (frames: Keyframes, duration: number) =>
  animation(frames, { duration, curve: motion.linear, atEnd: 'repeat' });

const fallKeyframes = (distance: number): Keyframes => ({
  from: { transform: [{ translateY: 0 }] },
  to: { transform: [{ translateY: distance }] },
});

/** For each depth its clocks with their fall and sway: one set of animations for every layer in the app. */
export const SNOW_MOTIONS = SNOW_DEPTHS.map((depth) => ({
  depth,
  clocks: snowFlakeClocks(depth).map((clock) => ({
    ...clock,
    fall: loop(fallKeyframes(SNOW_PERIOD_TILES * depth.tile), clock.fallMs),
    sway: loop(swayKeyframes(clock.swayDp), clock.swayCycleMs),
  })),
}));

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
