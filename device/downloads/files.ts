import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, rename, rm, stat, statfs, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { Hono } from 'hono';
import { rangeResponse } from '../../server/byteRange';
import { fetchExternal } from '../externalHttp';
import { sendStream } from '../sendStream';
import { isPageResponse, partialPath } from './fetchFile';
import { type DiskWatch, OutsideDownloadsError, pathInDownloads } from './folder';

interface FileRequest {
  path: string;
  text?: string;
  url?: string;
}

/** For posters. Applies to the decompressed size, since a few gzipped bytes can fill a disk. */
const MAX_FETCHED_BYTES = 32 * 1024 * 1024;

async function* capped(chunks: AsyncIterable<Buffer>): AsyncIterable<Buffer> {
  let size = 0;
  for await (const chunk of chunks) {
    size += chunk.length;
    if (size > MAX_FETCHED_BYTES) throw Object.assign(new Error('The file is too large'), { code: 'EFBIG' });
    yield chunk;
  }
}

/** File operations in the downloads folder, for the page. */
export function downloadedFileRoutes(
  folder: string,
  isDiskOut: DiskWatch,
  endTransfer: (path: string) => Promise<void>,
): Hono {
  const isThere = async (path: string) => (await stat(path).catch(ignoreMissing)) !== null;
  const operations: Record<string, (path: string, request: FileRequest) => Promise<unknown>> = {
    exists: isThere,
    /** Whether the file or its partial download exists. */
    isLeft: async (path) => (await isThere(path)) || isThere(partialPath(path)),
    makeFolder: (path) => mkdir(path, { recursive: true }),
    write: (path, { text = '' }) => writeFile(path, text),
    /** Deletes the partial download too. */
    async delete(path, request) {
      await endTransfer(request.path);
      await rm(path, { force: true });
      await rm(partialPath(path), { force: true });
    },
    /** Saves the response's body, whatever its status, and returns the status. */
    async fetch(path, { url = '' }) {
      const response = await fetchExternal({ url });
      // Captive portals send their login page with status 200. Only the header and the body together identify one: some
      // hosts send pictures as "text/html", and an SVG starts like a page.
      if (/^text\/html\b/i.test(response.headers['content-type'] ?? '') && (await isPageResponse(response))) {
        response.body.destroy();
        throw Object.assign(new Error('A page came in the place of the file'), { code: 'PAGE' });
      }
      const fresh = `${path}.new`;
      try {
        // Removes an existing file first, since it may be a symbolic link to another folder.
        await rm(fresh, { force: true });
        await pipeline(response.body, capped, createWriteStream(fresh, { flags: 'wx' }));
        await rename(fresh, path);
      } catch (error) {
        await rm(fresh, { force: true });
        throw error;
      }
      return response.status;
    },
  };

  const app = new Hono();
  app.onError((error, context) => {
    const { code } = error as NodeJS.ErrnoException;
    // Leaves out the system's error messages, since they contain real paths.
    const message =
      error instanceof OutsideDownloadsError ? error.message : `The file operation failed: ${code ?? 'unknown'}`;
    return context.json({ message }, 500);
  });
  app.post('/free', async (context) => context.json(await freeBytes(folder)));
  app.post('/:operation', async (context) => {
    const name = context.req.param('operation');
    const operation = operations[name];
    if (!operation) return context.notFound();
    const request = await context.req.json<FileRequest>();
    if (await isDiskOut(name === 'delete'))
      throw Object.assign(new Error('The disk of the downloads is out'), { code: 'ENODEV' });
    const result = await operation(await pathInDownloads(folder, request.path), request);
    return context.json(result ?? null);
  });
  app.get('/:name{.+}', async (context) => {
    const path = await pathInDownloads(folder, `/${context.req.param('name')}`);
    const info = await stat(path).catch(ignoreMissing);
    if (!info?.isFile()) return context.notFound();
    const { status, headers, part } = rangeResponse(path, info.size, context.req.header('range'));
    if (!part) return new Response(null, { status, headers });
    return sendStream(context, createReadStream(path, part), headers, status);
  });
  return app;
}

function ignoreMissing(error: NodeJS.ErrnoException): null {
  if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return null;
  throw error;
}

/**
 * Free disk space for the user, or 0 if the disk doesn't report it: the page then tries the download. For a folder that
 * doesn't exist yet, its parent's disk is checked.
 */
async function freeBytes(folder: string): Promise<number> {
  const info = await statfs(folder).catch((error) => {
    if (error.code !== 'ENOENT' || dirname(folder) === folder) throw error;
    return null;
  });
  return info ? info.bavail * info.bsize : freeBytes(dirname(folder));
}
