import { joinBytes } from '../files/bytes';
import { runInSlices, type Work } from '../slicedWork';
import { childrenOf, childUint, type EbmlElement, readHeader } from './ebml';

export const MKV_HEAD_BYTES = 65_536;
const MKV_CUES_CAP = 4_194_304;
const MKV_CUE_TIMES_CAP = 20_000;
/** Nanoseconds a tick. */
const USUAL_SCALE = 1_000_000;
const POINTS_PER_TURN = 128;

const ID = {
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

/** Milliseconds, ascending. */
export interface CueTimes {
  starts: readonly number[];
  durations: readonly number[] | null;
}

/** By the track's number in the file. */
export interface MkvCueIndex {
  counts: Map<number, number>;
  times: Map<number, CueTimes>;
}

function segmentOf(head: Uint8Array): EbmlElement | null {
  const first = readHeader(head, 0);
  const second = first?.id === ID.ebml && first.size >= 0 ? readHeader(head, first.data + first.size) : null;
  return second?.id === ID.segment ? second : null;
}

/** The index stands before the pictures, or a table of contents before them says where it is. */
function findMkvCues(head: Uint8Array, segment: EbmlElement): number | null {
  for (const element of childrenOf(head, segment)) {
    if (element.id === ID.cluster) break;
    if (element.id === ID.cues) return element.start;
    if (element.id !== ID.seekHead) continue;
    for (const seek of childrenOf(head, element)) {
      if (seek.id !== ID.seek || childUint(head, seek, ID.seekId) !== ID.cues) continue;
      const position = childUint(head, seek, ID.seekPosition);
      if (position >= 0) return segment.data + position;
    }
  }
  return null;
}

function findMkvTimecodeScale(head: Uint8Array, segment: EbmlElement): number {
  try {
    for (const element of childrenOf(head, segment)) {
      if (element.id === ID.cluster) break;
      if (element.id === ID.info) return childUint(head, element, ID.timecodeScale) || USUAL_SCALE;
    }
  } catch {
    // The head ends in the middle of an element. Nearly every file has the usual scale.
  }
  return USUAL_SCALE;
}

function* parseMkvCues(bytes: Uint8Array, cues: EbmlElement, scale: number): Work<MkvCueIndex> {
  const msPerTick = scale / 1_000_000;
  const counts = new Map<number, number>();
  const lists = new Map<number, { start: number; duration: number }[]>();
  let read = 0;
  for (const point of childrenOf(bytes, cues)) {
    if (++read % POINTS_PER_TURN === 0) yield;
    if (point.id !== ID.cuePoint) continue;
    const start = childUint(bytes, point, ID.cueTime) * msPerTick;
    for (const position of childrenOf(bytes, point)) {
      const track = position.id === ID.cueTrackPositions ? childUint(bytes, position, ID.cueTrack) : Number.NaN;
      if (Number.isNaN(track)) continue;
      counts.set(track, (counts.get(track) ?? 0) + 1);
      const list = lists.get(track) ?? [];
      if (Number.isNaN(start) || list.length >= MKV_CUE_TIMES_CAP) continue;
      list.push({ start, duration: childUint(bytes, position, ID.cueDuration) * msPerTick });
      lists.set(track, list);
    }
  }
  const times = new Map<number, CueTimes>();
  for (const [track, list] of lists) {
    list.sort((a, b) => a.start - b.start);
    times.set(track, {
      starts: list.map(({ start }) => Math.round(start)),
      durations: list.every(({ duration }) => duration > 0) ? list.map(({ duration }) => Math.round(duration)) : null,
    });
    yield;
  }
  return { counts, times };
}

/** Reads a Matroska file's index with two range reads at most. Null for any other file, and for every failure. */
export async function probeMkvCues(
  read: (first: number, last: number) => Promise<Uint8Array>,
  fileSize: number | null,
  head: Uint8Array,
): Promise<MkvCueIndex | null> {
  const last = fileSize === null ? Number.MAX_SAFE_INTEGER : fileSize - 1;
  try {
    const segment = segmentOf(head);
    const position = segment && findMkvCues(head, segment);
    if (!segment || position === null || position > last) return null;
    let bytes = await read(position, Math.min(last, position + MKV_HEAD_BYTES - 1));
    const cues = readHeader(bytes, 0);
    if (cues?.id !== ID.cues || cues.size < 0) return null;
    const length = cues.data + cues.size;
    if (length > MKV_CUES_CAP || position + length - 1 > last) return null;
    if (length > bytes.length) bytes = joinBytes([bytes, await read(position + bytes.length, position + length - 1)]);
    if (length > bytes.length) return null;
    return (await runInSlices(parseMkvCues(bytes, cues, findMkvTimecodeScale(head, segment)))).result;
  } catch {
    // The film plays all the same; its subtitles are only not aligned.
    return null;
  }
}
