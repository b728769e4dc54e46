const REACHABLE = 'a[href], button, input, select, textarea, [contenteditable=true], [tabindex]';

interface GroupKind {
  group: string;
  item: string;
  wraps: boolean;
  /** Else the up and down arrows are left to scroll the page. */
  isAlsoVertical: boolean;
}

/** Controls that are one stop for the Tab key together; the arrow keys move among them. */
const KINDS: readonly GroupKind[] = [
  { group: '[role=radiogroup]', item: '[role=radio]', wraps: true, isAlsoVertical: true },
  { group: '[role=tablist]', item: '[role=tab]', wraps: true, isAlsoVertical: false },
  { group: '[data-focus-row]', item: 'button, [role=button], a[href]', wraps: false, isAlsoVertical: false },
];

/** Props for the view around a row of cards or chips, which makes its buttons such a group. */
export const FOCUS_ROW: object = { dataSet: { focusRow: '' } };

/** Where the focus was when it left a group. */
const lastItems = new WeakMap<Element, Element>();

const usable = (within: ParentNode, selector: string): HTMLElement[] =>
  [...within.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !element.matches(':disabled, [inert] *') && element.checkVisibility(),
  );

function isInSight(item: Element, group: Element): boolean {
  const [own, around] = [item.getBoundingClientRect(), group.getBoundingClientRect()];
  return own.left >= around.left && own.right <= around.right;
}

/**
 * Leaves one stop in each group: the item that has the focus, else the chosen one, the one that had it last, the first
 * in sight. Done just before Tab moves, so that no view has to keep track while its items come and go.
 */
export function markTabStops(focused: Element | null): void {
  for (const kind of KINDS) {
    for (const group of usable(document, kind.group)) {
      const items = usable(group, kind.item);
      // Else a row that scrolls is a stop of its own in Firefox.
      group.tabIndex = -1;
      if (focused && group.contains(focused)) lastItems.set(group, focused);
      const stop =
        items.find((item) => item === focused) ??
        items.find((item) => item.matches('[aria-checked=true], [aria-selected=true]')) ??
        items.find((item) => item === lastItems.get(group) && isInSight(item, group)) ??
        items.find((item) => isInSight(item, group)) ??
        items[0];
      for (const item of items) item.tabIndex = item === stop ? 0 : -1;
    }
  }
}

export const tabStopsOf = (surface: Element): HTMLElement[] =>
  usable(surface, REACHABLE).filter((element) => element.tabIndex >= 0);

/** Moves the focus and chooses nothing: a choice may close its sheet. Answers whether the key was the group's. */
export function moveInGroup(from: Element, key: string): boolean {
  const kind = KINDS.find(({ group, item }) => from.matches(item) && from.closest(group));
  const group = kind && from.closest(kind.group);
  if (!kind || !group) return false;
  const forward = getComputedStyle(group).direction === 'rtl' ? -1 : 1;
  const vertical = kind.isAlsoVertical ? 1 : 0;
  const step = { ArrowRight: forward, ArrowLeft: -forward, ArrowDown: vertical, ArrowUp: -vertical }[key];
  if (!step) return false;
  const items = usable(group, kind.item);
  const place = items.indexOf(from as HTMLElement) + step;
  (kind.wraps ? items.at(place % items.length) : items[place])?.focus();
  return true;
}
