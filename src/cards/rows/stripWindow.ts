export interface StripGeometry {
  count: number;
  cardWidth: number;
  gap: number;
  /** At both ends. */
  edgePadding: number;
  /** The width in which the row shows. */
  width: number;
}

/** What a row draws when it is scrolled to a place. */
interface StripView {
  /** The cards that exist: from `first` up to, but without, `end`. */
  first: number;
  end: number;
  /** There is more on this side. */
  before: boolean;
  after: boolean;
}

/** How much exists beyond either edge, as a share of what shows: enough for a flick, and quickly built. */
const AHEAD = 0.5;

export const stripLength = ({ count, cardWidth, gap, edgePadding }: StripGeometry): number =>
  2 * edgePadding + count * (cardWidth + gap) - gap;

const farthestOffset = (geometry: StripGeometry) => Math.max(0, stripLength(geometry) - geometry.width);

export function stripView(offset: number, geometry: StripGeometry): StripView {
  const { count, cardWidth, gap, edgePadding, width } = geometry;
  const placeAt = (x: number) => (x - edgePadding) / (cardWidth + gap);
  const end = Math.min(count, Math.ceil(placeAt(offset + width * (1 + AHEAD))));
  const first = Math.max(0, Math.min(end - 1, Math.floor(placeAt(offset - width * AHEAD))));
  // The padding after the last card is nothing to go on to. Scrolling ends on fractions of a unit.
  const after = offset + width < stripLength(geometry) - edgePadding - 1;
  return { first, end, before: offset > 1, after };
}

export const isSameView = (a: StripView, b: StripView): boolean =>
  a.first === b.first && a.end === b.end && a.before === b.before && a.after === b.after;

/** As many whole cards on as fit, so that the one that was cut off comes first. */
export function offsetAfterPage(offset: number, way: 1 | -1, geometry: StripGeometry): number {
  const { cardWidth, gap, edgePadding, width } = geometry;
  const step = cardWidth + gap;
  const fitting = Math.max(1, Math.floor((width - edgePadding) / step));
  return Math.min(farthestOffset(geometry), Math.max(0, (Math.round(offset / step) + way * fitting) * step));
}
