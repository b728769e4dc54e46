import { childrenOf, type EbmlElement, readHeader } from '../../src/subtitles/search/ebml';
import { cuesOfPoint, findMkvCues, findMkvTimecodeScale, MKV_ID } from '../../src/subtitles/search/mkvIndex';
import type { CueTimes } from './wire';

/** Reads a range of the file. The result is shorter at the file's end. */
type ReadPart = (start: number, length: number) => Promise<Buffer>;

const HEAD_BYTES = 256 * 1024;
/** The indexes of a long film take a few megabytes. */
const MAX_INDEX_BYTES = 32 * 1024 * 1024;
/** Limit for all text tracks together, since a few corrupt bytes in an index can claim billions of cues. */
const MAX_CUES = 500_000;

/**
 * Reads the cue times of each text track from the file's index, so that the film itself needn't be read. Keyed by track
 * ID, and empty for files without such an index.
 */
export async function readCueTimes(container: string, read: ReadPart): Promise<Map<number, CueTimes>> {
  if (container.includes('matroska')) return matroskaCues(read);
  return container.includes('mp4') ? mp4Cues(read) : new Map();
}

function collect(times: Map<number, CueTimes>, track: number, start: number, duration: number): void {
  const ofTrack = times.get(track) ?? { starts: [], durations: [] };
  times.set(track, ofTrack);
  ofTrack.starts.push(Math.round(start));
  ofTrack.durations.push(Math.round(duration));
}

/** Skips elements before the segment, such as padding from a tag editor. */
function findSegment(head: Buffer): EbmlElement | null {
  let element = readHeader(head, 0);
  while (element && element.id !== MKV_ID.segment) {
    element = element.size < 0 ? null : readHeader(head, element.data + element.size);
  }
  return element;
}

async function matroskaCues(read: ReadPart): Promise<Map<number, CueTimes>> {
  const times = new Map<number, CueTimes>();
  try {
    const head = await read(0, HEAD_BYTES);
    const segment = findSegment(head);
    const position = segment && findMkvCues(head, segment);
    if (!segment || position === null) return times;
    const cues = readHeader(await read(position, 16), 0);
    if (cues?.id !== MKV_ID.cues || cues.size < 0 || cues.size > MAX_INDEX_BYTES) return times;
    const index = await read(position + cues.data, cues.size);
    const scale = findMkvTimecodeScale(head, segment);
    let count = 0;
    for (const point of childrenOf(index, { ...cues, data: 0 })) {
      for (const { track, start, duration } of cuesOfPoint(index, point, scale)) {
        // Only the index entries of text tracks have a duration.
        if (Number.isNaN(duration)) continue;
        if (++count > MAX_CUES) return new Map();
        collect(times, track, start, duration);
      }
    }
  } catch {
    // The file is truncated or corrupt. The times read so far are right.
  }
  return times;
}

// MP4: boxes, each with a size and a name of four letters.

function* boxes(data: Buffer): Generator<{ name: string; content: Buffer }> {
  for (let at = 0; at + 8 <= data.length; ) {
    const size = data.readUInt32BE(at);
    if (size < 8) return;
    yield { name: data.toString('latin1', at + 4, at + 8), content: data.subarray(at + 8, at + size) };
    at += size;
  }
}

function box(data: Buffer | undefined, ...path: string[]): Buffer | undefined {
  const [wanted, ...further] = path;
  if (!data || !wanted) return data;
  for (const { name, content } of boxes(data)) if (name === wanted) return box(content, ...further);
  return undefined;
}

async function findMovie(read: ReadPart): Promise<Buffer | undefined> {
  for (let at = 0, step = 0; step < 32; step++) {
    const head = await read(at, 16);
    if (head.length < 16) return undefined;
    const short = head.readUInt32BE(0);
    const size = short === 1 ? Number(head.readBigUInt64BE(8)) : short;
    if (head.toString('latin1', 4, 8) === 'moov') return size > MAX_INDEX_BYTES ? undefined : read(at + 8, size - 8);
    if (size < 8) return undefined;
    at += size;
  }
  return undefined;
}

async function mp4Cues(read: ReadPart): Promise<Map<number, CueTimes>> {
  const times = new Map<number, CueTimes>();
  let samples = 0;
  for (const { name, content: track } of boxes((await findMovie(read)) ?? Buffer.alloc(0))) {
    const kind = name === 'trak' ? box(track, 'mdia', 'hdlr')?.toString('latin1', 8, 12) : undefined;
    const header = box(track, 'tkhd');
    const clock = box(track, 'mdia', 'mdhd');
    const lengths = box(track, 'mdia', 'minf', 'stbl', 'stts');
    const sizes = box(track, 'mdia', 'minf', 'stbl', 'stsz');
    if (!kind || !['sbtl', 'subt', 'text'].includes(kind) || !header || !clock || !lengths || !sizes) continue;
    const id = header.readUInt32BE(header[0] === 1 ? 20 : 12);
    const scale = clock.readUInt32BE(clock[0] === 1 ? 20 : 12);
    const sameSize = sizes.readUInt32BE(4);
    let sample = 0;
    let time = 0;
    for (let entry = 0; entry < lengths.readUInt32BE(4); entry++) {
      const length = lengths.readUInt32BE(12 + entry * 8);
      for (let count = lengths.readUInt32BE(8 + entry * 8); count > 0; count--, sample++) {
        if (++samples > MAX_CUES) return new Map();
        // MP4 stores a pause between two cues as an empty cue: just the two bytes of its length.
        const size = sameSize || sizes.readUInt32BE(12 + sample * 4);
        if (size > 2) collect(times, id, (time * 1000) / scale, (length * 1000) / scale);
        time += length;
      }
    }
  }
  return times;
}
