import { useEffect, useState } from 'react';
import { useReducedMotion } from '#/platform/device/motion';
import { isOpenPhase, type OverlayPhase, type OverlayVariant, overlayTimings } from './overlayMotion';

function phaseAfterChange(visible: boolean, phase: OverlayPhase, still: boolean): OverlayPhase {
  // Reopening during the closing animation skips the opening one.
  if (visible) return still || phase === 'leaving' ? 'open' : 'placing';
  return still || phase === 'placing' ? 'closed' : 'leaving';
}

/** Tracks the opening and closing animations. The overlay stays rendered until it has animated out. */
export function useOverlayPhase(visible: boolean, variant: OverlayVariant) {
  const still = useReducedMotion();
  const [phase, setPhase] = useState<OverlayPhase>('closed');
  if (visible !== isOpenPhase(phase)) setPhase(phaseAfterChange(visible, phase, still));

  // Fallback if the layout or transition event never fires: the overlay would stay invisible, or block the screen.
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
    /**
     * Ignores the end of the opening transition, which can fire after closing began. Its longer duration identifies it.
     */
    onMoved: (seconds: number) =>
      setPhase((now) => (now === 'leaving' && seconds * 1000 < timings.in ? 'closed' : now)),
  };
}
