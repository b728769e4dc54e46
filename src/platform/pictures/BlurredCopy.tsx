import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { whenShown } from './RemoteImage';

interface BlurredCopyProps {
  uri: string;
  /** Size of the picture behind the glass pane, and its position relative to `anchor`, by default the pane's parent. */
  width: number;
  height: number;
  offsetX: number;
  offsetY: number;
  anchor?: RefObject<unknown>;
  /** Blur radius at the copy's reduced size. */
  blurRadius: number;
  opacity: number;
  fadeInMs: number;
  onLoad: () => void;
}

/** The copy is blurred at a twelfth of its size and then scaled up, which is cheaper. */
const SCALE = 12;

/**
 * For each pane, a function that measures its position and returns a function that moves the copy. All panes are
 * measured before any copy moves, since measuring after a move would force a new layout.
 */
const laidOut = new Map<Element, () => () => void>();
const layouts =
  typeof ResizeObserver === 'undefined'
    ? null
    : new ResizeObserver((entries) => {
        for (const move of entries.map(({ target }) => laidOut.get(target)?.())) move?.();
      });

/**
 * Makes its parent, the pane, look like frosted glass: shows a blurred copy of the picture behind it, in the same
 * position. `backdrop-filter` would be computed again in every frame.
 */
export function BlurredCopy({
  uri,
  width,
  height,
  offsetX,
  offsetY,
  anchor,
  blurRadius,
  opacity,
  fadeInMs,
  onLoad,
}: BlurredCopyProps) {
  const ref = useRef<HTMLImageElement>(null);
  const isVisible = useRef(false);
  const loaded = useEffectEvent(onLoad);

  useLayoutEffect(() => {
    const copy = ref.current;
    const pane = copy?.parentElement;
    if (!copy || !pane) return;
    laidOut.set(pane, () => {
      const own = pane.getBoundingClientRect();
      const origin = (anchor?.current as HTMLElement | null | undefined)?.getBoundingClientRect();
      const x = origin ? own.left - origin.left : pane.offsetLeft;
      const y = origin ? own.top - origin.top : pane.offsetTop;
      isVisible.current = own.right > 0 && own.bottom > 0 && own.left < innerWidth && own.top < innerHeight;
      return () => {
        copy.style.transform = `translate(${offsetX - x}px, ${offsetY - y}px) scale(${SCALE})`;
      };
    });
    layouts?.observe(pane);
    return () => {
      layouts?.unobserve(pane);
      laidOut.delete(pane);
    };
  }, [anchor, offsetX, offsetY]);

  useLayoutEffect(() => {
    const copy = ref.current;
    if (!copy) return;
    copy.onload = () => {
      // Copies that are off screen don't fade in, since a fade needs a compositing layer.
      if (fadeInMs > 0 && isVisible.current) copy.animate({ opacity: [0, opacity] }, { duration: fadeInMs });
      // Not `visible`, which would show the copy on a hidden screen in browsers without `content-visibility`.
      copy.style.visibility = 'inherit';
      loaded();
    };
    // Until then, the copy requests nothing: if the host is silent, the browser would join the picture's retry to the
    // copy's request. Afterwards, the picture is in the browser's memory.
    const stopWaiting = whenShown(uri, () => {
      copy.src = uri;
    });
    return () => {
      copy.onload = null;
      stopWaiting();
    };
  }, [uri, opacity, fadeInMs]);

  return (
    <img
      ref={ref}
      alt=""
      decoding="async"
      draggable={false}
      style={{
        position: 'absolute',
        // Behind the pane's content.
        zIndex: -1,
        left: 0,
        top: 0,
        width: width / SCALE,
        height: height / SCALE,
        objectFit: 'cover',
        transformOrigin: '0 0',
        filter: `blur(${blurRadius}px)`,
        opacity,
        visibility: 'hidden',
        pointerEvents: 'none',
      }}
    />
  );
}
