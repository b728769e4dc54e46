import { useLayoutEffect, useRef } from 'react';

interface KinzoFadeEraserProps {
  /** Share of the height, from the top, that stays fully visible. */
  solid: number;
}

const STEPS = 24;

/** Opaque down to `solid`, then a smooth fade to transparent at the bottom edge. */
function fadeMask(solid: number): string {
  const stops = Array.from({ length: STEPS + 1 }, (_, step) => {
    const t = step / STEPS;
    const opacity = 1 - t * t * (3 - 2 * t);
    return `rgba(0,0,0,${opacity.toFixed(4)}) ${((solid + (1 - solid) * t) * 100).toFixed(2)}%`;
  });
  return `linear-gradient(to bottom, ${stops.join(', ')})`;
}

/** Fades out its parent's content, from `solid` down to the bottom edge. */
export function KinzoFadeEraser({ solid }: KinzoFadeEraserProps) {
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const parent = ref.current?.parentElement;
    if (!parent) return;
    parent.style.maskImage = fadeMask(solid);
    return () => void parent.style.removeProperty('mask-image');
  }, [solid]);
  return <div ref={ref} style={{ position: 'absolute', inset: 0, pointerEvents: 'none' }} />;
}
