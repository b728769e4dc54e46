export interface StripGeometry {
  count: number;
  cardWidth: number;
  gap: number;
  /** Padding before the first and after the last card. */
  edgePadding: number;
  /** Visible width of the row. */
  width: number;
}

/** What a row renders at a given scroll offset. */
interface StripView {
  /** Rendered cards: from `first` up to, but excluding, `end`. */
  first: number;
  end: number;
  /** Whether the row can scroll further in this direction. */
  before: boolean;
  after: boolean;
}

/** Share of the visible width that is rendered beyond either edge: enough for a flick, and quick to render. */
const AHEAD = 0.5;

export const stripLength = ({ count, cardWidth, gap, edgePadding }: StripGeometry): number =>
  2 * edgePadding + count * (cardWidth + gap) - gap;

const farthestOffset = (geometry: StripGeometry) => Math.max(0, stripLength(geometry) - geometry.width);

export function stripView(offset: number, geometry: StripGeometry): StripView {
  const { count, cardWidth, gap, edgePadding, width } = geometry;
  const indexAt = (x: number) => (x - edgePadding) / (cardWidth + gap);
  const end = Math.min(count, Math.ceil(indexAt(offset + width * (1 + AHEAD))));
  const first = Math.max(0, Math.min(end - 1, Math.floor(indexAt(offset - width * AHEAD))));
  // False if only the padding after the last card is cut off. The tolerance is for fractional scroll offsets.
  const after = offset + width < stripLength(geometry) - edgePadding - 1;
  return { first, end, before: offset > 1, after };
}

export const isSameView = (a: StripView, b: StripView): boolean =>
  a.first === b.first && a.end === b.end && a.before === b.before && a.after === b.after;

/** Scrolls by as many whole cards as fit, so that a card that was cut off comes first. */
export function offsetAfterPage(offset: number, way: 1 | -1, geometry: StripGeometry): number {
  const { cardWidth, gap, edgePadding, width } = geometry;
  const step = cardWidth + gap;
  const fitting = Math.max(1, Math.floor((width - edgePadding) / step));
  return Math.min(farthestOffset(geometry), Math.max(0, (Math.round(offset / step) + way * fitting) * step));
}
