import type { CueTimes } from './wire';

/** Reads a part of the file. The answer is shorter at the file's end. */
type ReadPart = (start: number, length: number) => Promise<Buffer>;

const HEAD_BYTES = 256 * 1024;
/** The indexes of a long film take a few megabytes. */
const MAX_INDEX_BYTES = 32 * 1024 * 1024;
/** Of all text tracks together. An index can claim billions in a few bytes. */
const MAX_CUES = 500_000;

/**
 * When the cues of each text track begin, in milliseconds, by the track's own number. The file's index tells it,
 * so that nobody has to read the film itself. Empty for files without such an index.
 */
export async function readCueTimes(container: string, read: ReadPart): Promise<Map<number, CueTimes>> {
  if (container.includes('matroska')) return matroskaCues(read);
  return container.includes('mp4') ? mp4Cues(read) : new Map();
}

function collect(times: Map<number, CueTimes>, track: number, start: number, duration: number): void {
  const known = times.get(track) ?? { starts: [], durations: [] };
  times.set(track, known);
  known.starts.push(Math.round(start));
  known.durations.push(Math.round(duration));
}

// Matroska: a tree of elements, each with an id, a size and its content.

const SEGMENT = 0x18538067;
const SEEK_HEAD = 0x114d9b74;
const SEEK = 0x4dbb;
const SEEK_ID = 0x53ab;
const SEEK_POSITION = 0x53ac;
const INFO = 0x1549a966;
const TIME_SCALE = 0x2ad7b1;
const CLUSTER = 0x1f43b675;
const CUES = 0x1c53bb6b;
const CUE_POINT = 0xbb;
const CUE_TIME = 0xb3;
const CUE_TRACK_POSITIONS = 0xb7;
const CUE_TRACK = 0xf7;
const CUE_DURATION = 0xb2;

interface Element {
  id: number;
  content: Buffer;
  /** What the element says of itself; the buffer may hold less. */
  size: number;
  /** Where the element and its content begin in the buffer. */
  from: number;
  at: number;
}

function* elements(data: Buffer): Generator<Element> {
  for (let at = 0; at < data.length; ) {
    const idLength = Math.clz32(data[at]!) - 23;
    const sizeAt = at + idLength;
    if (idLength > 4 || sizeAt >= data.length) return;
    const sizeLength = Math.clz32(data[sizeAt]!) - 23;
    const contentAt = sizeAt + sizeLength;
    if (sizeLength > 8 || contentAt > data.length) return;
    let size = data[sizeAt]! & (0xff >> sizeLength);
    let isUnknown = size === 0xff >> sizeLength;
    for (let index = sizeAt + 1; index < contentAt; index++) {
      size = size * 256 + data[index]!;
      isUnknown &&= data[index] === 0xff;
    }
    const end = isUnknown ? data.length : contentAt + size;
    yield { id: data.readUIntBE(at, idLength), content: data.subarray(contentAt, end), size, from: at, at: contentAt };
    at = end;
  }
}

function number(content: Buffer | undefined): number {
  let value = 0;
  for (const byte of content ?? []) value = value * 256 + byte;
  return value;
}

function child(data: Buffer, id: number): Buffer | undefined {
  for (const element of elements(data)) if (element.id === id) return element.content;
  return undefined;
}

async function matroskaCues(read: ReadPart): Promise<Map<number, CueTimes>> {
  const times = new Map<number, CueTimes>();
  const head = await read(0, HEAD_BYTES);
  const segment = [...elements(head)].find(({ id }) => id === SEGMENT);
  if (!segment) return times;
  let scale = 1_000_000;
  let cuesAt: number | undefined;
  for (const { id, content, from } of elements(segment.content)) {
    if (id === INFO) scale = number(child(content, TIME_SCALE)) || scale;
    if (id === CUES) cuesAt ??= from;
    if (id === SEEK_HEAD) {
      for (const seek of elements(content)) {
        const isCues = seek.id === SEEK && number(child(seek.content, SEEK_ID)) === CUES;
        if (isCues) cuesAt = number(child(seek.content, SEEK_POSITION));
      }
    }
    if (id === CLUSTER) break;
  }
  if (cuesAt === undefined) return times;
  const start = segment.at + cuesAt;
  const beginning = [...elements(await read(start, 16))][0];
  if (beginning?.id !== CUES || beginning.size > MAX_INDEX_BYTES) return times;
  const toMs = scale / 1_000_000;
  let cues = 0;
  for (const point of elements(await read(start + beginning.at, beginning.size))) {
    if (point.id !== CUE_POINT) continue;
    const time = number(child(point.content, CUE_TIME));
    for (const { id, content } of elements(point.content)) {
      const duration = id === CUE_TRACK_POSITIONS ? child(content, CUE_DURATION) : undefined;
      // Only cues of text tracks last a time of their own.
      if (!duration) continue;
      if (++cues > MAX_CUES) return new Map();
      collect(times, number(child(content, CUE_TRACK)), time * toMs, number(duration) * toMs);
    }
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
        // The pauses between cues are samples that hold no more than their own length.
        const size = sameSize || sizes.readUInt32BE(12 + sample * 4);
        if (size > 2) collect(times, id, (time * 1000) / scale, (length * 1000) / scale);
        time += length;
      }
    }
  }
  return times;
}
