import { extname } from 'node:path';

const TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};

interface RangeResponse {
  status: 200 | 206 | 416;
  headers: Record<string, string>;
  /** First and last byte to send, or null if there are none. */
  part: { start: number; end: number } | null;
}

/** The status, headers and byte range with which to respond to a request for a file. */
export function rangeResponse(name: string, size: number, range: string | undefined): RangeResponse {
  const headers: Record<string, string> = {
    'accept-ranges': 'bytes',
    'content-type': TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream',
  };
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  const isPart = from !== '' || to !== '';
  const start = from ? Number(from) : to ? Math.max(0, size - Number(to)) : 0;
  const end = from && to ? Math.min(size - 1, Number(to)) : size - 1;
  if (isPart && start > end) {
    return { status: 416, headers: { ...headers, 'content-range': `bytes */${size}` }, part: null };
  }
  headers['content-length'] = String(end - start + 1);
  if (isPart) headers['content-range'] = `bytes ${start}-${end}/${size}`;
  return { status: isPart ? 206 : 200, headers, part: size > 0 ? { start, end } : null };
}
