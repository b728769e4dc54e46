/** Whether the element can be scrolled vertically. */
export const isScrollable = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(element).overflowY);

/** The closest vertically scrollable ancestor of `target`, searched up to `view`. */
export function closestScrollable(target: EventTarget | null, view?: Element): Element | undefined {
  for (let element = target as Element | null; element && element !== view; element = element.parentElement) {
    if (isScrollable(element)) return element;
  }
  return undefined;
}
