import { type ComponentRef, useLayoutEffect, useRef } from 'react';
import { View, type ViewProps } from 'react-native';
import { elementOf } from './elementOf';

/** Common start time, which keeps all running sweeps in step. */
let sweepStart: CSSNumberish | null = null;
const sweeps = new Map<Element, Animation>();

/** The sweeping views by parent. The parent's visibility is observed, since the view moves off screen in every pass. */
const sweepers = new Map<Element, { element: Element; duration: number }>();
const sight =
  typeof IntersectionObserver === 'undefined'
    ? null
    : new IntersectionObserver((entries) => {
        for (const { target, isIntersecting } of entries) {
          const sweeper = sweepers.get(target);
          if (!sweeper) continue;
          if (!isIntersecting) endSweep(sweeper.element);
          else if (!sweeps.has(sweeper.element)) startSweep(sweeper.element, sweeper.duration);
        }
      });

function startSweep(element: Element, duration: number) {
  if (sweeps.size === 0) sweepStart = document.timeline.currentTime;
  const path = [{ transform: 'translateX(-100%)' }, { transform: 'translateX(100%)' }];
  const sweep = element.animate(path, { duration, iterations: Number.POSITIVE_INFINITY });
  sweep.startTime = sweepStart;
  sweeps.set(element, sweep);
}

function endSweep(element: Element) {
  sweeps.get(element)?.cancel();
  sweeps.delete(element);
}

interface SweepingViewProps extends ViewProps {
  /** Milliseconds of one pass, from just left of the parent to just right of it. */
  duration: number;
}

/**
 * Moves across its parent from left to right, again and again. All such views on the page are in step, and stop while
 * off screen.
 */
export function SweepingView({ duration, ...view }: SweepingViewProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  useLayoutEffect(() => {
    const element = elementOf(ref.current);
    const parent = element.parentElement;
    if (!parent) return;
    sweepers.set(parent, { element, duration });
    sight?.observe(parent);
    return () => {
      sight?.unobserve(parent);
      sweepers.delete(parent);
      endSweep(element);
    };
  }, [duration]);
  return <View ref={ref} {...view} />;
}
