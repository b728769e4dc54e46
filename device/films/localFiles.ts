import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { extname, sep } from 'node:path';
import { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { type OutsideAnswer, OutsideFailure } from '../outside';

const TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
};

/** Answers for a file as a host would, ranges included; only for files inside the folder of the user's downloads. */
export async function askFile(address: string, range: string | undefined, folder: string): Promise<OutsideAnswer> {
  const path = await realpath(fileURLToPath(address)).catch(() => '');
  const root = await realpath(folder).catch(() => '');
  const facts = root && path.startsWith(root + sep) ? await stat(path) : null;
  if (!facts?.isFile()) throw new OutsideFailure('address', 'No such file among the downloads');
  const { size } = facts;
  const asked = /^bytes=(\d*)-(\d*)$/.exec(range ?? '');
  const [from, to] = !asked
    ? [0, size - 1]
    : asked[1] === ''
      ? [Math.max(0, size - Number(asked[2])), size - 1]
      : [Number(asked[1]), Math.min(size - 1, asked[2] ? Number(asked[2]) : size - 1)];
  const headers: Record<string, string> = {
    'accept-ranges': 'bytes',
    'content-type': TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
  };
  if (asked && (from >= size || from > to)) {
    return {
      status: 416,
      url: address,
      headers: { ...headers, 'content-range': `bytes */${size}` },
      body: Readable.from([]),
    };
  }
  headers['content-length'] = String(to - from + 1);
  if (asked) headers['content-range'] = `bytes ${from}-${to}/${size}`;
  const body =
    size === 0 ? Readable.from([]) : createReadStream(path, { start: from, end: to, highWaterMark: 256 * 1024 });
  return { status: asked ? 206 : 200, url: address, headers, body };
}
