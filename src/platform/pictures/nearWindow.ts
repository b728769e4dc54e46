import type { Unsubscribe } from '#/platform/subscription';

interface NearWindowWatch {
  /** The element is in the window or about to come into it. */
  onNear(): void;
  /** Not yet: `onNear` comes later, if ever. */
  onFar(): void;
}

/** How far from what can be seen a picture is worth loading, in units; about one flick of a finger. */
const NEAR = 800;

const fresh = new Map<Element, NearWindowWatch>();
const far = new Map<Element, NearWindowWatch>();

// Browsers that do not know `scrollMargin` find what lies beyond a list's edge once it shows.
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
 * All elements of one drawing are looked at together and before it is painted, so that the first pictures of a screen
 * are asked for at once and the page is laid out a single time for it.
 */
function sortFresh() {
  const places = [...fresh].map(([element, watch]) => ({
    element,
    watch,
    near: isNear(element.getBoundingClientRect()),
  }));
  fresh.clear();
  for (const { element, watch, near } of places) {
    if (near) watch.onNear();
    else {
      far.set(element, watch);
      sight?.observe(element);
      watch.onFar();
    }
  }
}

export function watchNearWindow(element: Element, watch: NearWindowWatch): Unsubscribe {
  if (fresh.size === 0) queueMicrotask(sortFresh);
  fresh.set(element, watch);
  return () => {
    if ((far.get(element) ?? fresh.get(element)) === watch) forget(element);
  };
}
