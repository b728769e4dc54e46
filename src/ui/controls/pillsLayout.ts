const TRACK_PADDING = 4;
/** Least space beside a label, left and right together. If pills of equal width offer less, they scroll instead. */
const MIN_LABEL_ROOM = 16;
/** Space beside the label of a scrolling pill, left and right together. */
const SCROLLING_LABEL_ROOM = 32;

interface PillsLayout {
  /** Widths of scrolling pills; undefined if they share the track equally. */
  widths: number[] | undefined;
  /** Changes with the position or size of the pills, but not with the chosen one. */
  key: string;
}

/** Pills share the track equally, unless they may scroll and a label does not fit its share. */
export function pillsLayout(trackWidth: number, labelWidths: readonly number[], mayScroll: boolean): PillsLayout {
  const share = Math.max(0, trackWidth - 2 * TRACK_PADDING) / labelWidths.length;
  const allMeasured = labelWidths.every((width) => width > 0);
  const isCrowded = mayScroll && allMeasured && share > 0 && Math.max(...labelWidths) + MIN_LABEL_ROOM > share;
  return {
    widths: isCrowded ? labelWidths.map((width) => Math.ceil(width) + SCROLLING_LABEL_ROOM) : undefined,
    key: isCrowded ? `scrolling ${labelWidths}` : `equal ${share}`,
  };
}

export function pillOffset(widths: readonly number[], index: number): number {
  return widths.slice(0, index).reduce((sum, width) => sum + width, 0);
}

/** Scroll position that centres the pill at `index`, but never below 0. */
export function centeredScrollX(widths: readonly number[], index: number, trackWidth: number): number {
  return Math.max(0, TRACK_PADDING + pillOffset(widths, index) - (trackWidth - (widths[index] ?? 0)) / 2);
}
