/** Between the track's edge and the pills. */
const TRACK_PADDING = 4;
/** A label wants this much air beside it before the pills start to scroll, and gets more once they do. */
const LEAST_AIR = 16;
const SCROLLING_AIR = 32;

interface PillsLayout {
  /** Width of every pill when they scroll; without it they share the track equally. */
  widths: number[] | undefined;
  /** Another one means that the pills stand elsewhere than before, not that another one was chosen. */
  key: string;
}

/** Pills share the track equally, unless they may scroll and a label does not fit its share. */
export function pillsLayout(trackWidth: number, labelWidths: readonly number[], mayScroll: boolean): PillsLayout {
  const share = Math.max(0, trackWidth - 2 * TRACK_PADDING) / labelWidths.length;
  const allMeasured = labelWidths.every((width) => width > 0);
  const isCrowded = mayScroll && allMeasured && share > 0 && Math.max(...labelWidths) + LEAST_AIR > share;
  return {
    widths: isCrowded ? labelWidths.map((width) => Math.ceil(width) + SCROLLING_AIR) : undefined,
    key: isCrowded ? `scrolling ${labelWidths}` : `equal ${share}`,
  };
}

/** How far the pill at `index` stands from the first one's start. */
export function pillOffset(widths: readonly number[], index: number): number {
  return widths.slice(0, index).reduce((sum, width) => sum + width, 0);
}

/** The scroll position that shows the pill in the middle of the track, as far as the first one allows. */
export function centredOn(widths: readonly number[], index: number, trackWidth: number): number {
  return Math.max(0, TRACK_PADDING + pillOffset(widths, index) - (trackWidth - (widths[index] ?? 0)) / 2);
}
