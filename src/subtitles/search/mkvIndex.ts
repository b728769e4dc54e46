import { childrenOf, childUint, type EbmlElement } from './ebml';

// Reads cue times from a Matroska file. The companion process uses this too, so don't import app code here.

/** Nanoseconds per tick. */
const USUAL_SCALE = 1_000_000;

export const MKV_ID = {
  ebml: 0x1a45dfa3,
  segment: 0x18538067,
  seekHead: 0x114d9b74,
  seek: 0x4dbb,
  seekId: 0x53ab,
  seekPosition: 0x53ac,
  info: 0x1549a966,
  timecodeScale: 0x2ad7b1,
  cluster: 0x1f43b675,
  cues: 0x1c53bb6b,
  cuePoint: 0xbb,
  cueTime: 0xb3,
  cueTrackPositions: 0xb7,
  cueTrack: 0xf7,
  cueDuration: 0xb2,
};

/** The offset of the index. Either the index itself or a seek head that lists it comes before the first cluster. */
export function findMkvCues(head: Uint8Array, segment: EbmlElement): number | null {
  for (const element of childrenOf(head, segment)) {
    if (element.id === MKV_ID.cluster) break;
    if (element.id === MKV_ID.cues) return element.start;
    if (element.id !== MKV_ID.seekHead) continue;
    for (const seek of childrenOf(head, element)) {
      if (seek.id !== MKV_ID.seek || childUint(head, seek, MKV_ID.seekId) !== MKV_ID.cues) continue;
      const position = childUint(head, seek, MKV_ID.seekPosition);
      if (position >= 0) return segment.data + position;
    }
  }
  return null;
}

export function findMkvTimecodeScale(head: Uint8Array, segment: EbmlElement): number {
  try {
    for (const element of childrenOf(head, segment)) {
      if (element.id === MKV_ID.cluster) break;
      if (element.id === MKV_ID.info) return childUint(head, element, MKV_ID.timecodeScale) || USUAL_SCALE;
    }
  } catch {
    // If `head` ends before the scale, assumes the usual one, which nearly every file has.
  }
  return USUAL_SCALE;
}

/** Times are in milliseconds. Values that the index lacks are NaN. */
interface MkvCue {
  track: number;
  start: number;
  duration: number;
}

/** The cues in one cue point of the index. They begin at the same time, in different tracks. */
export function* cuesOfPoint(bytes: Uint8Array, point: EbmlElement, scale: number): Generator<MkvCue> {
  if (point.id !== MKV_ID.cuePoint) return;
  const msPerTick = scale / 1_000_000;
  const start = childUint(bytes, point, MKV_ID.cueTime) * msPerTick;
  for (const position of childrenOf(bytes, point)) {
    if (position.id !== MKV_ID.cueTrackPositions) continue;
    const duration = childUint(bytes, position, MKV_ID.cueDuration) * msPerTick;
    yield { track: childUint(bytes, position, MKV_ID.cueTrack), start, duration };
  }
}
