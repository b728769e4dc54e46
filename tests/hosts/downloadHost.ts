import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

const TRICKLE_BYTES = 500;

/** How the host responds to a file request. "held" sends half of the file, then only a trickle until `release`. */
type FileResponse = 'whole' | 'held' | 'expired' | 'page' | 'larger than the disk';

export interface DownloadHost {
  manifestUrl: string;
  /** By id of the film or episode. Defaults to "whole". */
  responses: Map<string, FileResponse>;
  /** The size in each source's description, such as "2 GB". */
  declared: Map<string, string>;
  /** First byte of each file request. */
  starts: number[];
  release(id: string): void;
  stop(): void;
}

/** An add-on with one source per title. File requests need a header, and a link expires when a newer one is issued. */
export async function startDownloadHost(file: Buffer, ending = 'mp4'): Promise<DownloadHost> {
  const responses = new Map<string, FileResponse>();
  const declared = new Map<string, string>();
  const links = new Map<string, number>();
  const starts: number[] = [];
  const half = Math.floor(file.length / 2);

  function sendFile(id: string, start: number, response: ServerResponse): void {
    starts.push(start);
    const range = start > 0 && { 'content-range': `bytes ${start}-${file.length - 1}/${file.length}` };
    response.writeHead(range ? 206 : 200, { etag: '"film"', 'content-length': file.length - start, ...range });
    let sent = start;
    const sending = setInterval(() => {
      if (responses.get(id) !== 'held') {
        clearInterval(sending);
        response.end(file.subarray(sent));
      } else {
        const end = sent < half ? half : sent + TRICKLE_BYTES;
        response.write(file.subarray(sent, end));
        sent = end;
      }
    }, 100);
    response.on('close', () => clearInterval(sending));
  }

  const server = createServer(({ url = '', headers }, response) => {
    const [, resource, kind = '', name = ''] = decodeURIComponent(url).split('/');
    const id = name.replace(/\.\w+$/, '');
    const json = (body: object) => response.end(JSON.stringify(body));
    if (resource === 'manifest.json') {
      json({ id: 'test.keeper', name: 'Keeper', resources: ['stream'], types: ['movie', 'series'] });
    } else if (resource === 'stream') {
      links.set(id, (links.get(id) ?? 0) + 1);
      const source = { name: 'Keeper 1080p', title: `Release ${declared.get(id) ?? ''}` };
      const behaviorHints = { proxyHeaders: { request: { 'x-key': 'open' } } };
      json({
        streams: [{ ...source, behaviorHints, url: `http://${headers.host}/file/${links.get(id)}/${id}.${ending}` }],
      });
    } else if (responses.get(id) === 'expired' || Number(kind) !== links.get(id) || headers['x-key'] !== 'open') {
      // Only this link has expired. The next one works.
      if (responses.get(id) === 'expired') links.set(id, Number(kind) + 1);
      responses.delete(id);
      response.writeHead(403).end();
    } else if (responses.get(id) === 'page') response.end('<!doctype html><p>Please sign in to watch.');
    else if (responses.get(id) === 'larger than the disk')
      response.writeHead(200, { 'content-length': 1e15 }).write('x');
    else sendFile(id, Number(/^bytes=(\d+)/.exec(headers.range ?? '')?.[1] ?? 0), response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  return {
    responses,
    declared,
    starts,
    manifestUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/manifest.json`,
    release: (id) => void responses.delete(id),
    stop: () => server.close().closeAllConnections(),
  };
}
