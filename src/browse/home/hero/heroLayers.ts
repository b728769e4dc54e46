/** How long the previous slide's image stays mounted after the carousel has moved on. */
export const HERO_TRAIL_MS = 1400;
/** Scale of an image that is one slide away. */
export const OUTGOING_SCALE = 0.96;
/** Minimum drag (in slides) or speed (in units per second) that changes the slide. */
const COMMIT_THRESHOLD = 0.3;
const FLICK_SPEED = 550;

interface HeroLayerOptions {
  /** The slide that was shown before. */
  trail?: number | null;
  dragging?: boolean;
}

/** Wraps any slide number to an index from 0 to `count` - 1. */
function onRing(slide: number, count: number): number {
  'worklet';
  return ((slide % count) + count) % count;
}

/** Index of the visible slide. `position` isn't wrapped: it continues past the last slide and below zero. */
export function slideAt(position: number, count: number): number {
  'worklet';
  return count > 0 ? onRing(Math.round(position), count) : 0;
}

/** The slides whose images are mounted. */
export function heroLayerIndices(count: number, active: number, options: HeroLayerOptions = {}): number[] {
  if (count <= 0) return [];
  const { trail = null, dragging = false } = options;
  const layers = new Set([onRing(active, count), onRing(active + 1, count)]);
  if (dragging) layers.add(onRing(active - 1, count));
  if (trail !== null && trail >= 0 && trail < count) layers.add(trail);
  return [...layers].sort((a, b) => a - b);
}

interface HeroLayerStyle {
  opacity: number;
  /** How far the image is moved sideways: from -1 to 1 times the `drift` of `HeroGeometry`. */
  shift: number;
  scale: number;
}

/**
 * Style of a slide's image at `position`. Of two blended images, only the upper one fades. The lower one stays opaque
 * until it is hidden, so that the page never shows through.
 */
export function heroLayerStyle(slide: number, position: number, count: number): HeroLayerStyle {
  'worklet';
  const way = slide - position;
  const shortest = way - Math.round(way / count) * count;
  const shift = Math.min(1, Math.max(-1, shortest));
  const distance = Math.abs(shift);
  const partner = onRing(shift > 0 ? slide - 1 : slide + 1, count);
  const opacity = slide > partner ? 1 - distance : Math.min(1, (1 - distance) / 0.01);
  return { opacity, shift, scale: 1 - (1 - OUTGOING_SCALE) * distance };
}

interface HeroRelease {
  target: number;
  /** Whether the slide changes, rather than springing back. */
  counts: boolean;
}

/** Where a drag from `start` to `position` ends, released at `speed` in units per second. */
export function heroRelease(start: number, position: number, speed: number): HeroRelease {
  'worklet';
  const origin = Math.round(start);
  const way = position - start;
  if (Math.abs(way) <= COMMIT_THRESHOLD && Math.abs(speed) <= FLICK_SPEED) return { target: origin, counts: false };
  const isForward = way === 0 ? speed < 0 : way > 0;
  return { target: origin + (isForward ? 1 : -1), counts: true };
}

interface HeroGeometry {
  height: number;
  /** A drag of this length moves the carousel by one slide. */
  dragDistance: number;
  /** How far an image slides sideways until it is one slide away. */
  drift: number;
  /** How far each image extends beyond the banner's edges, so that sliding sideways and shrinking never show a gap. */
  overscanX: number;
  overscanY: number;
}

/**
 * Minimum height for the texts and the button. In narrow windows the badges need two lines, and the title starts below
 * the round buttons at the banner's top instead of beside them.
 */
const textsHeight = (width: number) => (width < 420 ? 230 : 198) + (width < 528 ? 56 : 14);

/** Height of the banner in a window that has room for it. */
export const heroHeightFor = (windowHeight: number): number =>
  Math.round(windowHeight * (windowHeight < 700 ? 0.56 : 0.62));

export function heroGeometry(width: number, windowHeight: number): HeroGeometry {
  const height = Math.max(textsHeight(width), heroHeightFor(windowHeight));
  const drift = 0.05 * width;
  const overscan = (half: number, moved: number) => Math.ceil((half + moved) / OUTGOING_SCALE - half) + 1;
  return {
    height,
    dragDistance: 0.6 * width,
    drift,
    overscanX: overscan(width / 2, drift),
    overscanY: overscan(height / 2, 0),
  };
}
