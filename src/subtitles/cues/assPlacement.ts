import { blocksOf } from './markup';
import type { CueRegion } from './subtitleCues';

type Placement = CueRegion | 'middle' | 'hidden';

export interface PlayResolution {
  x: number;
  y: number;
}

const DEFAULT_RESOLUTION: PlayResolution = { x: 384, y: 288 };

/** Converts an alignment in the older numbering: 1 to 3 are at the bottom, 5 to 7 at the top, 9 to 11 in the middle. */
export function legacyAlignment(value: number): number | undefined {
  if (value >= 1 && value <= 3) return value;
  if (value >= 5 && value <= 7) return value + 2;
  return value >= 9 && value <= 11 ? value - 5 : undefined;
}

/** Alignments are numbered like the keys of a number pad. */
function regionForAlignment(alignment: number | undefined): Placement {
  if (alignment === undefined || alignment <= 3) return 'bottom';
  return alignment >= 7 ? 'top' : 'middle';
}

function isBottomCentre(x: number, y: number, resolution: PlayResolution): boolean {
  const [across, down] = [x / resolution.x, y / resolution.y];
  return across >= 0.35 && across <= 0.65 && down >= 0.8 && down <= 1;
}

/**
 * Where an event's override blocks place it. Events that move, are drawings or have a position other than the bottom
 * centre are signs, not dialogue. They are hidden, since their plain text would cover the picture.
 */
export function classifyAssEvent(text: string, base: number | undefined, resolution: PlayResolution | null): Placement {
  let alignment = base;
  let isPlacedAtBottom = false;
  for (const block of blocksOf(text, '{', '}')) {
    if (/\\move\s*\(/i.test(block) || /\\p[1-9]/.test(block)) return 'hidden';
    if (/\\pos\s*\(/i.test(block)) {
      const [, x, y] = /\\pos\s*\(\s*(-?[\d.]+)\s*,\s*(-?[\d.]+)\s*\)/i.exec(block) ?? [];
      if (!isBottomCentre(Number(x), Number(y), resolution ?? DEFAULT_RESOLUTION)) return 'hidden';
      isPlacedAtBottom = true;
    }
    const numpad = /\\an([1-9])/.exec(block)?.[1];
    const legacy = /\\a(\d{1,2})(?![a-z])/.exec(block)?.[1];
    alignment = numpad ? Number(numpad) : (legacyAlignment(Number(legacy)) ?? alignment);
  }
  return isPlacedAtBottom ? 'bottom' : regionForAlignment(alignment);
}
