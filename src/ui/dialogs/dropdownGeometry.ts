export interface Anchor {
  x: number;
  y: number;
  w: number;
  h: number;
}

const MARGIN = 16;
const GAP = 6;

interface MenuFrame {
  width: number;
  left: number;
  /** Either `top` or `bottom` is set: the edge next to the button. Wrapped labels extend the menu away from it. */
  top?: number;
  bottom?: number;
  maxHeight: number;
}

/**
 * Places a menu below its button, or above if only that side has room, always inside the window. `expectedHeight`
 * affects its position, not its size.
 */
export function dropdownGeometry(
  windowWidth: number,
  windowHeight: number,
  anchor: Anchor | undefined,
  minWidth: number,
  expectedHeight: number,
): MenuFrame {
  const inside = (value: number, room: number, size: number) => Math.max(MARGIN, Math.min(value, room - size - MARGIN));
  const width = Math.min(Math.max(minWidth, anchor?.w ?? 0), Math.max(0, windowWidth - 2 * MARGIN));
  const left = inside(anchor?.x ?? MARGIN, windowWidth, width);
  const mostHeight = 0.55 * windowHeight;
  const height = Math.min(expectedHeight, mostHeight);
  const below = anchor ? anchor.y + anchor.h + GAP : MARGIN;
  const roomAbove = anchor ? anchor.y - GAP - MARGIN : 0;
  if (anchor && below + height > windowHeight - MARGIN && height <= roomAbove) {
    return { width, left, bottom: windowHeight - anchor.y + GAP, maxHeight: Math.min(mostHeight, roomAbove) };
  }
  const top = inside(below, windowHeight, height);
  return { width, left, top, maxHeight: Math.min(mostHeight, Math.max(0, windowHeight - MARGIN - top)) };
}
