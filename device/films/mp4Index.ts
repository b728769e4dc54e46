import type { Readable } from 'node:stream';
import type { Film } from './film';

/** Several times the index of a long film. */
const MAX_INDEX_BYTES = 32 * 1024 * 1024;
/**
 * ffprobe also reads the first frames, usually less than this. Reading on would take another request. The browser loads
 * more before it pauses.
 */
const FIRST_FRAMES_BYTES = 1024 * 1024;
/** MP4 boxes that can precede the index ("moov") and the data ("mdat"). */
const BEFORE_INDEX = /^(ftyp|free|skip|wide|uuid|pnot)$/;

/** The beginning of an MP4, with its index and first frames. */
export interface Mp4Index {
  bytes: Buffer;
  filmLength: number;
}

/**
 * Where the index ends in an MP4 that begins with `head`. Infinity if it is at the end of the file, as phones and cameras
 * write it. Undefined if `head` begins another file.
 */
export function findIndexEnd(head: Buffer): number | undefined {
  let at = 0;
  while (at + 8 <= head.length) {
    const name = head.toString('latin1', at + 4, at + 8);
    const end = at + Math.max(8, head.readUInt32BE(at));
    if (name === 'moov') return end;
    if (name === 'mdat') return Number.POSITIVE_INFINITY;
    if (!BEFORE_INDEX.test(name)) return undefined;
    at = end;
  }
  // A box that extends beyond `head` is space reserved for the index, which didn't fit and is at the file's end.
  return at > head.length ? Number.POSITIVE_INFINITY : undefined;
}

/** Keeps the film's index for its other readers, while the first one loads it in `body`. */
export function keepIndex(film: Film, body: Readable, filmLength: number): void {
  const chunks: Buffer[] = [];
  let size = 0;
  let indexEnd = 0;
  let settle = (_index?: Mp4Index) => {};
  const finish = () => {
    body.off('data', collect).off('close', finish);
    if (size < indexEnd) film.index = undefined;
    settle(size < indexEnd ? undefined : { bytes: Buffer.concat(chunks), filmLength });
  };
  const collect = (chunk: Buffer) => {
    if (size === 0) {
      indexEnd = findIndexEnd(chunk) ?? Number.POSITIVE_INFINITY;
      // Loading a smaller index again takes no longer than waiting for the first frames.
      const isWorthIt = indexEnd > FIRST_FRAMES_BYTES && indexEnd < MAX_INDEX_BYTES;
      const isKept = !film.index && isWorthIt && indexEnd + FIRST_FRAMES_BYTES < filmLength;
      if (!isKept) return void body.off('data', collect);
      film.index = new Promise((resolve) => {
        settle = resolve;
      });
      body.once('close', finish);
    }
    chunks.push(chunk);
    size += chunk.length;
    if (size >= indexEnd + FIRST_FRAMES_BYTES) finish();
  };
  body.on('data', collect);
}
