import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { encodeFile } from '../films/ffmpeg';
import { createFilmQueue } from '../films/filmQueue';

/** Format of the preview images above the seek bar. Only nine fit on a sheet, so even short films have several. */
export const PREVIEW = { width: 320, height: 180, columns: 3, rows: 3, seconds: 10 };

const FRAMES = `fps=1/${PREVIEW.seconds}:round=up,scale=${PREVIEW.width}:${PREVIEW.height}`;
const JPEG_START = Buffer.from([0xff, 0xd8, 0xff]);
const BIF_MAGIC = [0x89, 0x42, 0x49, 0x46, 0x0d, 0x0a, 0x1a, 0x0a];
const BIF_INDEX = 64;

const inTurn = createFilmQueue();

/** JPEG images that ffmpeg's `filter` makes of a film. They are cached in one file. */
async function picturesOf(film: string, kind: string, filter: string): Promise<Buffer[]> {
  const file = join(dirname(film), '..', 'previews', `${basename(film)}-${kind}.mjpeg`);
  const makeOnce = async () => {
    // An earlier request in the queue may have made the same file.
    if (existsSync(file)) return file;
    await mkdir(dirname(file), { recursive: true });
    return encodeFile(file, ['-skip_frame', 'nokey', '-i', film, '-vf', filter, '-pix_fmt', 'yuvj420p', '-q:v', '5']);
  };
  if (!existsSync(file)) await inTurn(makeOnce);
  const bytes = await readFile(file);
  const starts: number[] = [];
  for (let at = bytes.indexOf(JPEG_START); at >= 0; at = bytes.indexOf(JPEG_START, at + 1)) starts.push(at);
  return starts.map((start, index) => bytes.subarray(start, starts[index + 1]));
}

export function trickplaySheets(film: string): Promise<Buffer[]> {
  return picturesOf(film, 'sheets', `${FRAMES},tile=${PREVIEW.columns}x${PREVIEW.rows}`);
}

export async function bifFile(film: string): Promise<Buffer> {
  const frames = await picturesOf(film, 'frames', FRAMES);
  const head = Buffer.alloc(BIF_INDEX + 8 * (frames.length + 1));
  head.set(BIF_MAGIC);
  head.writeUInt32LE(frames.length, 12);
  head.writeUInt32LE(PREVIEW.seconds * 1000, 16);
  let offset = head.length;
  for (let index = 0; index <= frames.length; index++) {
    head.writeUInt32LE(index < frames.length ? index : 0xffffffff, BIF_INDEX + 8 * index);
    head.writeUInt32LE(offset, BIF_INDEX + 8 * index + 4);
    offset += frames[index]?.length ?? 0;
  }
  return Buffer.concat([head, ...frames]);
}
