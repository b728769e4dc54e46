import { type ComponentRef, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { View, type ViewProps } from 'react-native';
import { elementOf } from './elementOf';
import { type BezierCurve, timingFunction } from './transitions';

export interface Entrance {
  /** How far below its final position the view starts, in pixels. */
  distance: number;
  /** In milliseconds, like `delay`. */
  duration: number;
  delay: number;
  curve: BezierCurve;
}

interface EnteringViewProps extends ViewProps {
  /** Plays on mount, and again for every new object. null shows the view without an animation. */
  entrance: Entrance | null;
}

/** Fades in while rising into place. The browser runs the animation, so it stays smooth while the app is busy. */
export function EnteringView({ entrance, ...view }: EnteringViewProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  useLayoutEffect(() => {
    if (!entrance) return;
    const { distance, duration, delay, curve } = entrance;
    const start: Keyframe = { opacity: 0 };
    if (distance !== 0) start.transform = `translateY(${distance}px)`;
    const easing = timingFunction(curve);
    const movement = elementOf(ref.current).animate([start, {}], { duration, delay, easing, fill: 'backwards' });
    return () => movement.cancel();
  }, [entrance]);
  return <View ref={ref} {...view} />;
}

interface LeavingViewProps extends ViewProps {
  leaving: boolean;
  /** In milliseconds. 0 hides the view at once. */
  duration: number;
  easing?: string;
  /** Called when the view is no longer visible. */
  onLeft: () => void;
}

/** Fades out once `leaving` is set. From then on, taps reach what is behind the view. */
export function LeavingView({ leaving, duration, easing = 'ease-out', onLeft, style, ...view }: LeavingViewProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  const left = useEffectEvent(onLeft);
  useLayoutEffect(() => {
    if (!leaving) return;
    const fade = elementOf(ref.current).animate({ opacity: [1, 0] }, { duration, easing, fill: 'forwards' });
    fade.onfinish = left;
    return () => {
      fade.onfinish = null;
      fade.cancel();
    };
  }, [leaving, duration, easing]);
  return <View ref={ref} {...view} style={[style, leaving && { pointerEvents: 'none' }]} />;
}

/** An easing curve from 0 to 1, as points at equal distances in time. */
export interface SampledCurve {
  duration: number;
  points: readonly number[];
}

export function scaleView(view: unknown, scale: number, { duration, points }: SampledCurve): void {
  const { style } = elementOf(view);
  style.transition = `transform ${duration}ms ${timingFunction({ points })}`;
  style.transform = scale === 1 ? '' : `scale(${scale})`;
}
