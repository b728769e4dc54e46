import { elementOf } from '../views/elementOf';

/**
 * A `ref` for a view that handles swipes itself, sideways or, with the `touchAction` "none", in all directions. With
 * `touchAction` alone, Chromium believes that the page glides after a swipe, and takes the next tap for stopping it.
 */
export function claimSwipes(view: unknown): void {
  if (!view) return;
  const element = elementOf(view);
  let start = { clientX: 0, clientY: 0 };
  let isClaimed: boolean | undefined;
  const onStart = ({ touches: [finger] }: TouchEvent) => {
    start = finger!;
    isClaimed = undefined;
  };
  const onMove = (event: TouchEvent) => {
    const { clientX, clientY } = event.touches[0]!;
    const isSideways = Math.abs(clientX - start.clientX) > Math.abs(clientY - start.clientY);
    isClaimed ??= isSideways || getComputedStyle(element).touchAction === 'none';
    if (isClaimed && event.cancelable) event.preventDefault();
  };
  element.addEventListener('touchstart', onStart, { passive: true });
  element.addEventListener('touchmove', onMove, { passive: false });
}
