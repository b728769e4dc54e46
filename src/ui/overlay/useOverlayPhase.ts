import { useEffect, useState } from 'react';
import { useReducedMotion } from '#/platform/device/motion';
import { isOpenPhase, type OverlayPhase, type OverlayVariant, overlayTimings } from './overlayMotion';

function phaseAfterChange(visible: boolean, phase: OverlayPhase, still: boolean): OverlayPhase {
  // Opened again while it leaves, it is back at once.
  if (visible) return still || phase === 'leaving' ? 'open' : 'placing';
  return still || phase === 'placing' ? 'closed' : 'leaving';
}

/** Follows `visible` through the ways in and out, and keeps the overlay drawn until it has left. */
export function useOverlayPhase(visible: boolean, variant: OverlayVariant) {
  const still = useReducedMotion();
  const [phase, setPhase] = useState<OverlayPhase>('closed');
  if (visible !== isOpenPhase(phase)) setPhase(phaseAfterChange(visible, phase, still));

  // Neither a layout nor the end of a movement that nobody reports may leave an overlay unseen or in the way.
  const timings = overlayTimings(variant);
  const timeout = phase === 'placing' ? timings.in + 400 : phase === 'leaving' ? timings.out + 250 : undefined;
  useEffect(() => {
    if (timeout === undefined) return;
    const timer = setTimeout(() => setPhase((now) => (isOpenPhase(now) ? 'open' : 'closed')), timeout);
    return () => clearTimeout(timer);
  }, [timeout]);

  return {
    phase,
    still,
    onPlaced: () => setPhase((now) => (now === 'placing' ? 'entering' : now)),
    /** The way in may end just after the way out began. It is told apart by its length. */
    onMoved: (seconds: number) =>
      setPhase((now) => (now === 'leaving' && seconds * 1000 < timings.in ? 'closed' : now)),
  };
}
