/** How long the picture of the last slide stays ready after the carousel has moved on. */
export const HERO_TRAIL_MS = 1400;
/** The size of a picture that is one slide away. */
export const OUTGOING_SCALE = 0.96;
/** How far a slide must be dragged to count, in slides, and how fast it may be flicked instead, in units a second. */
const COMMIT_THRESHOLD = 0.3;
const FLICK_SPEED = 550;

interface HeroLayerOptions {
  /** The slide that was shown before. */
  trail?: number | null;
  dragging?: boolean;
}

/** The place of any slide number on the ring. */
function onRing(slide: number, count: number): number {
  'worklet';
  return ((slide % count) + count) % count;
}

/** The slide that is seen. The position of the carousel goes on growing past the last one, and below the first. */
export function slideAt(position: number, count: number): number {
  'worklet';
  return count > 0 ? onRing(Math.round(position), count) : 0;
}

/** The slides whose pictures are kept ready. */
export function heroLayerIndices(count: number, active: number, options: HeroLayerOptions = {}): number[] {
  if (count <= 0) return [];
  const { trail = null, dragging = false } = options;
  const layers = new Set([onRing(active, count), onRing(active + 1, count)]);
  if (dragging) layers.add(onRing(active - 1, count));
  if (trail !== null && trail >= 0 && trail < count) layers.add(trail);
  return [...layers].sort((a, b) => a - b);
}

interface HeroLayerLook {
  opacity: number;
  /** From -1 to 1, in parts of the way that a picture drifts. */
  shift: number;
  scale: number;
}

/**
 * How one picture looks while the carousel stands at `position`. Of the two that are blended the one drawn above fades,
 * and the one below stays whole until it can't be seen any more: the page never shines through.
 */
export function heroLayerLook(slide: number, position: number, count: number): HeroLayerLook {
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
  /** It moves on, and does not just spring back. */
  counts: boolean;
}

/** Where a drag from `start` to `position` ends, let go with a speed in units a second. */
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
  /** How far a picture slides sideways at one slide's distance. */
  drift: number;
  /** How far each picture stands out, so that it covers the banner wherever it drifts. */
  overscanX: number;
  overscanY: number;
}

/**
 * Of the title, the facts and the button, which have their room also in the low window of a much enlarged page. In a narrow
 * one the facts take two lines, and the title begins below the round buttons at the banner's top instead of beside them.
 */
const textsHeight = (width: number) => (width < 420 ? 230 : 198) + (width < 528 ? 56 : 14);

/** What the banner takes of a window that has room for it. */
export const heroShare = (windowHeight: number): number =>
  Math.round(windowHeight * (windowHeight < 700 ? 0.56 : 0.62));

export function heroGeometry(width: number, windowHeight: number): HeroGeometry {
  const height = Math.max(textsHeight(width), heroShare(windowHeight));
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
