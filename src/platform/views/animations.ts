import { StyleSheet, type ViewStyle } from 'react-native';
import { type TimingCurve, timingFunction } from './transitions';

// Keyframe animations. The browser starts them when a view gets the style.

/** `curve` is the easing from this frame to the next. */
type Keyframe = Pick<ViewStyle, 'opacity' | 'transform'> & { curve?: TimingCurve };

export type Keyframes = Partial<Record<'from' | 'to' | `${number}%`, Keyframe>>;

interface Timing {
  duration: number;
  curve: TimingCurve;
  /** By default the view returns to its own style. */
  atEnd?: 'stay' | 'repeat' | 'reverse';
}

/**
 * Adds a CSS rule to the page, so call this once, outside the component. Combine the returned style with others in an
 * array: spread into another object, it has no effect.
 */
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

/** A style to combine with that of an animation. A negative delay starts the animation part of the way through. */
export const animationDelay = (ms: number) => ({ animationDelay: `${ms}ms` }) as ViewStyle;
