import { t } from '#/i18n/messages';
import type { BackPress } from '#/platform/input/back';
import type { Unsubscribe } from '#/platform/subscription';
import { showSystemToast } from '#/platform/toast';
import { closeTopOverlay } from '#/ui/overlay/overlayStack';
import { navigationRef } from './navigationRef';

/** What back undoes on a screen before it leaves it, such as a search. */
export interface BackStep {
  has(): boolean;
  run(): void;
}

const EXIT_CONFIRM_WINDOW_MS = 2000;

/** Of the screen in use. */
const steps = new Set<BackStep>();
/** When Home asked for a second press; nothing once a press has meant something else. */
let askedAt: number | undefined;

export function addBackStep(step: BackStep): Unsubscribe {
  steps.add(step);
  return () => void steps.delete(step);
}

/**
 * What a press of back means: it closes what lies over the screen, undoes the screen's own step, or leaves the screen.
 * The way out of the app leads over Home, which asks once more. Escape only closes: no tab is left by it.
 */
export function answerBack(press: BackPress): boolean {
  const wasAskedAt = askedAt;
  askedAt = undefined;
  if (closeTopOverlay()) return true;
  const step = [...steps].find((one) => one.has());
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
