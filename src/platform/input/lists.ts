/** Has more to show above or below. */
export const scrolls = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(element).overflowY);

/** The list that the target lies in, as far as it can be scrolled up and down. Looked for up to the given view only. */
export function listAround(target: EventTarget | null, view?: Element): Element | undefined {
  for (let element = target as Element | null; element && element !== view; element = element.parentElement) {
    if (scrolls(element)) return element;
  }
  return undefined;
}
