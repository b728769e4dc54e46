import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { rangeResponse } from '../../server/byteRange';
import { pathInDownloads } from '../downloads/folder';
import { ExternalFailure, type ExternalResponse } from '../externalHttp';

/** Responds like a host with range support, but with a file from the downloads folder. */
export async function openLocalFile(
  address: string,
  range: string | undefined,
  folder: string,
): Promise<ExternalResponse> {
  const path = await pathInDownloads(folder, decodeURIComponent(new URL(address).pathname)).catch(() => null);
  const info = path ? await stat(path).catch(() => null) : null;
  if (!path || !info?.isFile()) throw new ExternalFailure('address', 'No such file among the downloads');
  const { status, headers, part } = rangeResponse(path, info.size, range);
  const body = part ? createReadStream(path, { ...part, highWaterMark: 256 * 1024 }) : Readable.from([]);
  return { status, url: address, headers, body };
}
