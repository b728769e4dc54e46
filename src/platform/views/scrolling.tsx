import { type ComponentRef, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { View, type ViewProps, type ViewStyle } from 'react-native';
import { prefersReducedMotion } from '#/platform/device/motion';
import { redirectNextPress } from '#/platform/input/presses';
import type { Unsubscribe } from '#/platform/subscription';
import { elementOf } from './elementOf';

type TimelineClass = new (options: { source: Element }) => AnimationTimeline;

interface ScrollLinkedViewProps extends ViewProps {
  scroller: unknown;
  /** Scroll offsets between which the view changes. */
  start: number;
  end: number;
  /** Fades the view between `start` and `end`. */
  fade?: 'in' | 'out';
  /** How far the view has moved down at `end`. */
  shift?: number;
}

/** Animates a view by the scroll position of a list. Where supported, a `ScrollTimeline` keeps it exactly in step. */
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
 * Calls `listener` when a scroll has ended, with the distance to the end of the content. Ignores scroll anchoring, by
 * which the browser compensates for content that grows above the visible part.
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

/** Scrolls until `view` is `top` pixels below the scroll view's upper edge, or as close as possible. */
export function scrollViewTo(scroller: unknown, view: unknown, top: number): void {
  if (!scroller || !view) return;
  const source = elementOf(scroller);
  const distance = elementOf(view).getBoundingClientRect().top - source.getBoundingClientRect().top;
  source.scrollBy({ top: distance - top, behavior: prefersReducedMotion() ? 'instant' : 'smooth' });
}

/** Scrolls the least distance that makes a view fully visible. */
export function scrollToShow(view: unknown): void {
  elementOf(view).scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'instant' : 'smooth' });
}

/** Returns a function that scrolls the list until `view` is back at its current position. */
function anchorScroll(scroller: unknown, view: unknown): () => void {
  const source = elementOf(scroller);
  const distance = () => elementOf(view).getBoundingClientRect().top - top;
  const top = elementOf(view).getBoundingClientRect().top;
  return () => {
    const content = source.firstElementChild as HTMLElement;
    // Extends a list that is too short to scroll that far.
    content.style.minHeight = `${source.scrollTop + source.clientHeight + distance()}px`;
    source.scrollBy({ top: distance(), behavior: 'instant' });
    redirectNextPress(Math.abs(distance()) > 1 ? view : null);
  };
}

/**
 * For controls that change their position in a list when pressed, but may be pressed again at once. Call the returned
 * function with the control before it moves: the list then scrolls along, so that the control stays under the finger.
 */
export function useScrollAnchor(scroller: RefObject<unknown>): (control: unknown) => void {
  const follow = useRef<() => void>(undefined);
  useLayoutEffect(() => {
    follow.current?.();
    follow.current = undefined;
  });
  return (control) => {
    follow.current = anchorScroll(scroller.current, control);
  };
}

/** Calls `listener` when `view` is at most `margin` pixels below the visible part of the scroll view, or above that. */
export function onScrolledNear(scroller: unknown, view: unknown, margin: number, listener: () => void): Unsubscribe {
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
 * A group of rows in a long list. With `skipOffscreen`, the browser doesn't render them while they are far off screen,
 * and remembers their height. Leave it off for new rows: each picture first measures its distance to the window, which
 * is slow in content that isn't rendered.
 */
export function ListChunk({ skipOffscreen, ...view }: Omit<ViewProps, 'style'> & { skipOffscreen: boolean }) {
  // The margin keeps the focus outline from being clipped.
  const style = {
    containIntrinsicHeight: 'auto none',
    overflowClipMargin: '4px',
    contentVisibility: skipOffscreen ? 'auto' : 'visible',
  };
  return <View {...view} style={style as ViewStyle} />;
}
