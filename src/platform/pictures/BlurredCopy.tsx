import { type RefObject, use, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { ScreenVisibilityContext } from '../views/navigation/screenVisibility';
import { loadWhileVisible } from './loadWhileVisible';

interface BlurredCopyProps {
  uri: string;
  /** The size at which the picture itself is drawn, and where its corner lies in the anchor, or else in the pane's parent. */
  width: number;
  height: number;
  offsetX: number;
  offsetY: number;
  anchor?: RefObject<unknown> | undefined;
  /** Of the copy at its small size. */
  blurRadius: number;
  opacity: number;
  /** Milliseconds of the fade that it comes with. */
  fadeIn: number;
  onLoad: () => void;
}

/** The copy is blurred at a twelfth of its size and then magnified. */
const MAGNIFIED = 12;

/**
 * By pane: finds its place and answers how to move the copy there. Asked right after the browser has laid out the page,
 * when that costs nothing, and for all panes before any copy moves: a place asked for after a move costs a new layout.
 */
const laidOut = new Map<Element, () => () => void>();
const layouts =
  typeof ResizeObserver === 'undefined'
    ? null
    : new ResizeObserver((entries) => {
        for (const move of entries.map(({ target }) => laidOut.get(target)?.())) move?.();
      });

/**
 * What lies beneath its parent, the pane, as frosted glass shows it: a blurred copy of the picture there, in line with
 * the picture. The page's own way to blur what is beneath would be worked out anew in every frame.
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
  fadeIn,
  onLoad,
}: BlurredCopyProps) {
  const ref = useRef<HTMLImageElement>(null);
  const visibility = use(ScreenVisibilityContext);
  const isSeen = useRef(false);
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
      isSeen.current = own.right > 0 && own.bottom > 0 && own.left < innerWidth && own.top < innerHeight;
      return () => {
        copy.style.transform = `translate(${offsetX - x}px, ${offsetY - y}px) scale(${MAGNIFIED})`;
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
      // A fade costs a layer of its own, so there is none for what nobody sees yet.
      if (fadeIn > 0 && isSeen.current) copy.animate({ opacity: [0, opacity] }, { duration: fadeIn });
      copy.style.visibility = 'visible';
      loaded();
    };
    const endLoading = loadWhileVisible(copy, uri, visibility);
    return () => {
      copy.onload = null;
      endLoading();
    };
  }, [uri, opacity, fadeIn, visibility]);

  return (
    <img
      ref={ref}
      alt=""
      decoding="async"
      fetchPriority="low"
      draggable={false}
      style={{
        position: 'absolute',
        // Beneath whatever the pane holds.
        zIndex: -1,
        left: 0,
        top: 0,
        width: width / MAGNIFIED,
        height: height / MAGNIFIED,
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
