import { type ComponentRef, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { View, type ViewProps } from 'react-native';
import { elementOf } from './elementOf';
import { type BezierCurve, timingFunction } from './transitions';

export interface Entrance {
  /** How far below its place the view starts, in units. */
  distance: number;
  /** Milliseconds. */
  duration: number;
  delay: number;
  curve: BezierCurve;
}

interface EnteringViewProps extends ViewProps {
  /** Plays when the view first shows and again for every new object. Null shows the view as it is. */
  entrance: Entrance | null;
}

/** A view that fades in while it rises into place. The browser moves it on its own, however busy the app is. */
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
  /** Milliseconds, with an easing curve of the browser's. 0 leaves at once. */
  duration: number;
  easing?: string;
  /** It can no longer be seen. */
  onLeft: () => void;
}

/** A view that fades away when it is told to. Taps reach what is beneath as soon as it leaves. */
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

/** A movement from 0 to 1 as points at equal distances in time. */
export interface DrawnCurve {
  duration: number;
  points: readonly number[];
}

/** Scales a view from whatever size it has in this moment. At 1 it is drawn as its style says. */
export function scaleView(view: unknown, scale: number, { duration, points }: DrawnCurve): void {
  const { style } = elementOf(view);
  style.transition = `transform ${duration}ms ${timingFunction({ points })}`;
  style.transform = scale === 1 ? '' : `scale(${scale})`;
}
