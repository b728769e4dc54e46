import type { Unsubscribe } from '#/platform/subscription';

interface NearWindowWatch {
  onNear(): void;
  /** Called if the element is far away at first. `onNear` may follow. */
  onFar(): void;
}

/** Distance from the window in pixels within which pictures are loaded: about one flick of a finger. */
const NEAR = 800;

const fresh = new Map<Element, NearWindowWatch>();
const far = new Map<Element, NearWindowWatch>();

// Browsers without `scrollMargin` report elements beyond a list's edge only once they are visible.
const options = { rootMargin: `${NEAR}px`, scrollMargin: `${NEAR}px` };
const sight =
  typeof IntersectionObserver === 'undefined'
    ? null
    : new IntersectionObserver((entries) => {
        for (const { target, isIntersecting } of entries) {
          const watch = isIntersecting ? far.get(target) : undefined;
          if (!watch) continue;
          forget(target);
          watch.onNear();
        }
      }, options);

function forget(element: Element) {
  sight?.unobserve(element);
  far.delete(element);
  fresh.delete(element);
}

function isNear({ left, right, top, bottom }: DOMRect): boolean {
  const isDrawn = right > left || bottom > top;
  return isDrawn && right > -NEAR && bottom > -NEAR && left < innerWidth + NEAR && top < innerHeight + NEAR;
}

/**
 * Checks all new elements together, before the frame is painted. So a screen's first pictures are requested at once,
 * after a single layout.
 */
function checkFresh() {
  const checked = [...fresh].map(([element, watch]) => ({
    element,
    watch,
    near: isNear(element.getBoundingClientRect()),
  }));
  fresh.clear();
  for (const { element, watch, near } of checked) {
    if (near) watch.onNear();
    else {
      far.set(element, watch);
      sight?.observe(element);
      watch.onFar();
    }
  }
}

export function watchNearWindow(element: Element, watch: NearWindowWatch): Unsubscribe {
  if (fresh.size === 0) queueMicrotask(checkFresh);
  fresh.set(element, watch);
  return () => {
    if ((far.get(element) ?? fresh.get(element)) === watch) forget(element);
  };
}
