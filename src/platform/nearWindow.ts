import type { Unsubscribe } from './subscription';

/** How far from what can be seen a picture is worth loading, in units; about one flick of a finger. */
const NEAR = '800px';

const waiting = new Map<Element, () => void>();
// Browsers that do not know `scrollMargin` load what lies beyond a list's edge once it shows.
const options = { rootMargin: NEAR, scrollMargin: NEAR };
const sight =
  typeof IntersectionObserver === 'undefined'
    ? null
    : new IntersectionObserver((entries) => {
        for (const { target, isIntersecting } of entries) {
          const run = isIntersecting ? waiting.get(target) : undefined;
          if (!run) continue;
          forget(target);
          run();
        }
      }, options);

function forget(element: Element) {
  sight?.unobserve(element);
  waiting.delete(element);
}

/** Runs it once the element is in the window or about to come into it. */
export function onceNearWindow(element: Element, run: () => void): Unsubscribe {
  waiting.set(element, run);
  sight?.observe(element);
  return () => {
    if (waiting.get(element) === run) forget(element);
  };
}
