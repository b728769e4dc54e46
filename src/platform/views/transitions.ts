import type { ViewStyle } from 'react-native';
import type { Unsubscribe } from '../subscription';

// CSS transitions between two styles.

export interface BezierCurve {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

/**
 * `points` go from 0 to 1, at equal distances in time or each with its own `time`. `jumps` is a number of equal steps,
 * as in CSS `steps()`.
 */
export type TimingCurve =
  BezierCurve | { points: readonly (number | readonly [progress: number, time: number])[] } | { jumps: number };

export function timingFunction(curve: TimingCurve): string {
  if ('jumps' in curve) return `steps(${curve.jumps})`;
  if (!('points' in curve)) return `cubic-bezier(${curve.x1}, ${curve.y1}, ${curve.x2}, ${curve.y2})`;
  const points = curve.points.map((point) =>
    typeof point === 'number' ? point : `${point[0].toFixed(4)} ${(point[1] * 100).toFixed(2)}%`,
  );
  return `linear(${points.join(', ')})`;
}

/** Animates changes of these properties over `duration` milliseconds, each with its own curve. */
export function transition(
  duration: number,
  curves: Partial<Record<'opacity' | 'transform' | 'width' | 'color', TimingCurve>>,
  delay = 0,
): ViewStyle {
  return {
    transitionProperty: Object.keys(curves).join(', '),
    transitionDuration: `${duration}ms`,
    transitionDelay: `${delay}ms`,
    transitionTimingFunction: Object.values(curves).map(timingFunction).join(', '),
  } as ViewStyle;
}

/** Calls `listener` when a transition of the view itself ends, with its duration. */
export function onTransitionEnd(view: unknown, listener: (seconds: number) => void): Unsubscribe {
  const element = view as HTMLElement;
  const emit = (event: TransitionEvent) => event.target === element && listener(event.elapsedTime);
  element.addEventListener('transitionend', emit);
  return () => element.removeEventListener('transitionend', emit);
}

export function shakeView(view: unknown, offsets: readonly number[], duration: number): void {
  (view as HTMLElement).animate({ transform: offsets.map((x) => `translateX(${x}px)`), easing: 'ease' }, duration);
}
