import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import type { Context } from 'hono';

/** Reads "bytes=a-b", "bytes=a-" and "bytes=-n"; null when the range lies outside the file. */
export function readRange(header: string, size: number): { start: number; end: number } | null {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (!from && !to) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start <= end && start < size ? { start, end } : null;
}

/** Sends a file or the part of it that is asked for. */
export async function sendFile(context: Context, path: string, type: string): Promise<Response> {
  const { size } = await stat(path);
  const asked = context.req.header('range');
  const range = asked ? readRange(asked, size) : { start: 0, end: size - 1 };
  if (!range) return context.body(null, 416, { 'content-range': `bytes */${size}` });
  const headers = {
    'content-type': type,
    'accept-ranges': 'bytes',
    'content-length': String(range.end - range.start + 1),
    ...(asked ? { 'content-range': `bytes ${range.start}-${range.end}/${size}` } : {}),
  };
  if (context.req.method === 'HEAD') return context.body(null, 200, headers);
  const body = Readable.toWeb(createReadStream(path, range)) as ReadableStream;
  return context.body(body, asked ? 206 : 200, headers);
}
