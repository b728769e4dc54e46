import { type ComponentRef, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { View, type ViewProps, type ViewStyle } from 'react-native';
import { prefersReducedMotion } from '#/platform/device/motion';
import { keepNextPress } from '#/platform/input/earlyPresses';
import type { Unsubscribe } from '#/platform/subscription';
import { elementOf } from './elementOf';

type TimelineClass = new (options: { source: Element }) => AnimationTimeline;

interface ScrollLinkedViewProps extends ViewProps {
  /** A vertical scroll view, once it exists. */
  scroller: unknown;
  /** The scroll offsets between which the view changes. */
  start: number;
  end: number;
  /** It fades in or out on the way. */
  fade?: 'in' | 'out';
  /** How far it has moved down at the end. */
  shift?: number;
}

/** A view that follows how far a list is scrolled. Where the browser can, it does that by itself, in step with the list. */
export function ScrollLinkedView({ scroller, start, end, fade, shift, ...view }: ScrollLinkedViewProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => {
    if (!scroller) return;
    const source = elementOf(scroller);
    const frames: PropertyIndexedKeyframes = {};
    if (fade) frames.opacity = fade === 'in' ? [0, 1] : [1, 0];
    if (shift) frames.transform = ['translateY(0px)', `translateY(${shift}px)`];
    const Timeline = Reflect.get(globalThis, 'ScrollTimeline') as TimelineClass | undefined;
    const timing = Timeline
      ? { timeline: new Timeline({ source }), rangeStart: `${start}px`, rangeEnd: `${end}px` }
      : { duration: end - start };
    const movement = elementOf(ref.current).animate(frames, { ...timing, fill: 'both' });
    const follow = () => {
      movement.currentTime = source.scrollTop - start;
    };
    if (!Timeline) {
      movement.pause();
      follow();
      source.addEventListener('scroll', follow, { passive: true });
    }
    return () => {
      source.removeEventListener('scroll', follow);
      movement.cancel();
    };
  }, [scroller, start, end, fade, shift]);
  return <View ref={ref} {...view} />;
}

/**
 * Told how much lies below what is seen whenever a scroll has come to rest. When content above the window grows, the
 * browser scrolls by as much to hold the view still: that is not told.
 */
export function onScrollEnd(scroller: unknown, listener: (distanceToEnd: number) => void): Unsubscribe {
  const source = elementOf(scroller);
  let distance = 0;
  const measure = () => {
    distance = source.scrollHeight - source.scrollTop - source.clientHeight;
  };
  const emit = () => {
    const before = distance;
    measure();
    if (Math.abs(distance - before) > 1) listener(distance);
  };
  const sizes = new ResizeObserver(measure);
  for (const content of source.children) sizes.observe(content);
  measure();
  const event = 'onscrollend' in globalThis ? 'scrollend' : 'scroll';
  source.addEventListener(event, emit, { passive: true });
  return () => {
    sizes.disconnect();
    source.removeEventListener(event, emit);
  };
}

/** Scrolls until the view stands `top` below the scroll view's upper edge, as far as that can be. */
export function scrollViewTo(scroller: unknown, view: unknown, top: number): void {
  if (!scroller || !view) return;
  const source = elementOf(scroller);
  const distance = elementOf(view).getBoundingClientRect().top - source.getBoundingClientRect().top;
  source.scrollBy({ top: distance - top, behavior: prefersReducedMotion() ? 'instant' : 'smooth' });
}

/** Brings a view that has just come up into sight, by as little as it takes. */
export function scrollIntoSight(view: unknown): void {
  elementOf(view).scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'instant' : 'smooth' });
}

/** The returned function scrolls the list until the control is back where it was. */
function holdPlace(scroller: unknown, view: unknown): () => void {
  const source = elementOf(scroller);
  const distance = () => elementOf(view).getBoundingClientRect().top - top;
  const top = elementOf(view).getBoundingClientRect().top;
  return () => {
    const content = source.firstElementChild as HTMLElement;
    // A list that ends too soon gets the room.
    content.style.minHeight = `${source.scrollTop + source.clientHeight + distance()}px`;
    source.scrollBy({ top: distance(), behavior: 'instant' });
    keepNextPress(Math.abs(distance()) > 1 ? view : null);
  };
}

/**
 * For controls that go elsewhere in their list when they are pressed, but may be pressed again at once. Called with the
 * control before it moves, it keeps that under the finger.
 */
export function useHeldPlace(scroller: RefObject<unknown>): (control: unknown) => void {
  const follow = useRef<() => void>(undefined);
  useLayoutEffect(() => {
    follow.current?.();
    follow.current = undefined;
  });
  return (control) => {
    follow.current = holdPlace(scroller.current, control);
  };
}

/** Told when the view is at most `margin` below what is seen of the scroll view, or anywhere above that. */
export function onReached(scroller: unknown, view: unknown, margin: number, listener: () => void): Unsubscribe {
  const sight = new IntersectionObserver(
    (entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) listener();
    },
    { root: elementOf(scroller), rootMargin: `1000% 0px ${margin}px` },
  );
  sight.observe(elementOf(view));
  return () => sight.disconnect();
}

/**
 * Many rows of a long list. With `skipOffscreen` they cost no drawing while far from the window, and keep the height
 * that they had. Not for new rows: their pictures measure their places, which is slow in what is skipped.
 */
export function ListChunk({ skipOffscreen, ...view }: Omit<ViewProps, 'style'> & { skipOffscreen: boolean }) {
  // The margin keeps the line around a focused control from being cut off.
  const style = {
    containIntrinsicHeight: 'auto none',
    overflowClipMargin: '4px',
    contentVisibility: skipOffscreen ? 'auto' : 'visible',
  };
  return <View {...view} style={style as ViewStyle} />;
}
