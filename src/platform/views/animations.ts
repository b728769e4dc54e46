import { StyleSheet, type ViewStyle } from 'react-native';
import { type TimingCurve, timingFunction } from './transitions';

// Movements through keyframes, which the browser runs on its own from the moment that a view has the style.

/** `curve` leads from this frame to the next. */
type Keyframe = Pick<ViewStyle, 'opacity' | 'transform'> & { curve?: TimingCurve };

export type Keyframes = Partial<Record<'from' | 'to' | `${number}%`, Keyframe>>;

interface Timing {
  duration: number;
  curve: TimingCurve;
  /** Without it the view goes back to its own style. */
  atEnd?: 'stay' | 'repeat' | 'reverse';
}

/** Adds a rule to the page, so make it once, outside the component. Put it in a list of styles: a copy does not move. */
export function animation(frames: Keyframes, { duration, curve, atEnd }: Timing): ViewStyle {
  const steps = Object.entries(frames).map(([time, { curve: next, ...look } = {}]) => [
    time,
    next ? { ...look, animationTimingFunction: timingFunction(next) } : look,
  ]);
  const moving = {
    animationKeyframes: Object.fromEntries(steps),
    animationDuration: `${duration}ms`,
    animationTimingFunction: timingFunction(curve),
    ...(atEnd === 'stay' && { animationFillMode: 'forwards' }),
    ...((atEnd === 'repeat' || atEnd === 'reverse') && { animationIterationCount: 'infinite' }),
    ...(atEnd === 'reverse' && { animationDirection: 'alternate' }),
  } as ViewStyle;
  return StyleSheet.create({ moving }).moving;
}

/** Goes beside an animation. A negative delay lets it begin part of the way through. */
export const animationDelay = (ms: number) => ({ animationDelay: `${ms}ms` }) as ViewStyle;
