import { t } from '#/i18n/messages';
import type { BackPress } from '#/platform/input/back';
import type { Unsubscribe } from '#/platform/subscription';
import { showSystemToast } from '#/platform/toast';
import { closeTopOverlay } from '#/ui/overlay/overlayStack';
import { navigationRef } from './navigationRef';

/** Something that back undoes on a screen before leaving it, such as a search. */
export interface BackStep {
  has(): boolean;
  run(): void;
}

const EXIT_CONFIRM_WINDOW_MS = 2000;

/** Steps of the focused screen, oldest first. */
const steps = new Set<BackStep>();
/** When "Press back again to exit" was shown, if that was the result of the last back press. */
let askedAt: number | undefined;

export function addBackStep(step: BackStep): Unsubscribe {
  steps.add(step);
  return () => void steps.delete(step);
}

/**
 * Closes the top overlay, else runs the screen's newest back step, else leaves the screen. From tabs other than Home,
 * back leads to Home, where exiting the app takes two presses. Escape never leaves a tab. Returns false to exit the app.
 */
export function handleBackPress(press: BackPress): boolean {
  const wasAskedAt = askedAt;
  askedAt = undefined;
  if (closeTopOverlay()) return true;
  const step = [...steps].findLast((one) => one.has());
  if (step) {
    step.run();
    return true;
  }
  const root = navigationRef.isReady() ? navigationRef.getRootState() : undefined;
  const isOnTabs = root?.routes[root.index]?.name === 'MainTabs';
  if (isOnTabs && press === 'escape') return true;
  if (root && navigationRef.canGoBack()) {
    navigationRef.goBack();
    return true;
  }
  const now = performance.now();
  if (!isOnTabs || (wasAskedAt !== undefined && now - wasAskedAt <= EXIT_CONFIRM_WINDOW_MS)) return false;
  askedAt = now;
  showSystemToast(t('Press back again to exit'));
  return true;
}
