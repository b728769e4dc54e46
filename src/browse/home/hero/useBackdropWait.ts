import { useDelayedFlag } from '#/ui/motion/delayedFlag';

/** Long enough for a slow connection. A backend that doesn't respond must not keep the hero empty for longer. */
const BACKDROP_TIMEOUT_MS = 3500;

/** Whether a hero should wait for the backend's backdrop, which is better than the title's own background. */
export function useBackdropWait(enrichPending: boolean): boolean {
  const isLate = useDelayedFlag(enrichPending, BACKDROP_TIMEOUT_MS);
  return enrichPending && !isLate;
}
