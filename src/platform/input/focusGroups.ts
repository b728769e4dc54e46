const REACHABLE = 'a[href], button, input, select, textarea, [contenteditable=true], [tabindex]';

interface GroupKind {
  group: string;
  item: string;
  wraps: boolean;
  /** Whether the up and down arrows also move within the group. Otherwise they scroll the page. */
  isAlsoVertical: boolean;
}

/** Groups of controls that are a single Tab stop. The arrow keys move within a group. */
const KINDS: readonly GroupKind[] = [
  { group: '[role=radiogroup]', item: '[role=radio]', wraps: true, isAlsoVertical: true },
  { group: '[role=tablist]', item: '[role=tab]', wraps: true, isAlsoVertical: false },
  { group: '[data-focus-row]', item: 'button, [role=button], a[href]', wraps: false, isAlsoVertical: false },
];

/** View props for a row of cards or chips, whose buttons then are a single Tab stop. */
export const FOCUS_ROW: object = { dataSet: { focusRow: '' } };

/** The last focused item of each group. */
const lastItems = new WeakMap<Element, Element>();

const usable = (within: ParentNode, selector: string): HTMLElement[] =>
  [...within.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !element.matches(':disabled, [inert] *') && element.checkVisibility(),
  );

function isFullyVisible(item: Element, group: Element): boolean {
  const [own, around] = [item.getBoundingClientRect(), group.getBoundingClientRect()];
  return own.left >= around.left && own.right <= around.right;
}

/**
 * Leaves one Tab stop in each group: the focused item, else the selected one, else the last focused one, else the first
 * visible one. Runs just before Tab moves the focus, so that views don't need to update it whenever their items change.
 */
export function markTabStops(focused: Element | null): void {
  for (const kind of KINDS) {
    for (const group of usable(document, kind.group)) {
      const items = usable(group, kind.item);
      // Otherwise Firefox makes a scrollable row a Tab stop itself.
      group.tabIndex = -1;
      if (focused && group.contains(focused)) lastItems.set(group, focused);
      const stop =
        items.find((item) => item === focused) ??
        items.find((item) => item.matches('[aria-checked=true], [aria-selected=true]')) ??
        items.find((item) => item === lastItems.get(group) && isFullyVisible(item, group)) ??
        items.find((item) => isFullyVisible(item, group)) ??
        items[0];
      for (const item of items) item.tabIndex = item === stop ? 0 : -1;
    }
  }
}

export const tabStopsOf = (surface: Element): HTMLElement[] =>
  usable(surface, REACHABLE).filter((element) => element.tabIndex >= 0);

/** Moves the focus, but doesn't select: a sheet may close on selection. Returns whether the key was handled. */
export function moveInGroup(from: Element, key: string): boolean {
  const kind = KINDS.find(({ group, item }) => from.matches(item) && from.closest(group));
  const group = kind && from.closest(kind.group);
  if (!kind || !group) return false;
  const forward = getComputedStyle(group).direction === 'rtl' ? -1 : 1;
  const vertical = kind.isAlsoVertical ? 1 : 0;
  const step = { ArrowRight: forward, ArrowLeft: -forward, ArrowDown: vertical, ArrowUp: -vertical }[key];
  if (!step) return false;
  const items = usable(group, kind.item);
  const index = items.indexOf(from as HTMLElement) + step;
  (kind.wraps ? items.at(index % items.length) : items[index])?.focus();
  return true;
}
