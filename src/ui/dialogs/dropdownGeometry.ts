export interface Anchor {
  x: number;
  y: number;
  w: number;
  h: number;
}

const MARGIN = 16;
const GAP = 6;

/**
 * Where a menu stands by the button that opened it: below, or above where below has no room and above has;
 * always inside the window.
 */
export function dropdownGeometry(
  windowWidth: number,
  windowHeight: number,
  anchor: Anchor | undefined,
  minWidth: number,
  contentHeight: number,
): { width: number; maxHeight: number; left: number; top: number } {
  const width = Math.min(Math.max(minWidth, anchor?.w ?? 0), Math.max(0, windowWidth - 2 * MARGIN));
  const maxHeight = Math.min(contentHeight, 0.55 * windowHeight, Math.max(0, windowHeight - 2 * MARGIN));
  const below = anchor ? anchor.y + anchor.h + GAP : MARGIN;
  const above = anchor ? anchor.y - maxHeight - GAP : MARGIN;
  const wanted = below + maxHeight > windowHeight - MARGIN && above >= MARGIN ? above : below;
  const inside = (value: number, room: number, size: number) => Math.max(MARGIN, Math.min(value, room - size - MARGIN));
  return {
    width,
    maxHeight,
    left: inside(anchor?.x ?? MARGIN, windowWidth, width),
    top: inside(wanted, windowHeight, maxHeight),
  };
}
