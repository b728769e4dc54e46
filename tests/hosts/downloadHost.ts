import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

const TRICKLE_BYTES = 500;

/** How the host answers for a title's file. "held" sends half of it, and then only a trickle until it is released. */
type Answer = 'whole' | 'held' | 'expired' | 'page' | 'larger than the disk';

export interface DownloadHost {
  manifestUrl: string;
  /** By the id of the film or episode. Whatever is not listed comes whole. */
  answers: Map<string, Answer>;
  /** Sizes that the sources' descriptions name, such as "2 GB". */
  declared: Map<string, string>;
  /** Where each request for a file began. */
  starts: number[];
  release(id: string): void;
  stop(): void;
}

/** An add-on with one source for every title. It wants a header, and a link only works until a newer one is given out. */
export async function startDownloadHost(file: Buffer, ending = 'mp4'): Promise<DownloadHost> {
  const answers = new Map<string, Answer>();
  const declared = new Map<string, string>();
  const links = new Map<string, number>();
  const starts: number[] = [];
  const half = Math.floor(file.length / 2);

  function sendFile(id: string, start: number, answer: ServerResponse): void {
    starts.push(start);
    const range = start > 0 && { 'content-range': `bytes ${start}-${file.length - 1}/${file.length}` };
    answer.writeHead(range ? 206 : 200, { etag: '"film"', 'content-length': file.length - start, ...range });
    let sent = start;
    const sending = setInterval(() => {
      if (answers.get(id) !== 'held') {
        clearInterval(sending);
        answer.end(file.subarray(sent));
      } else {
        const end = sent < half ? half : sent + TRICKLE_BYTES;
        answer.write(file.subarray(sent, end));
        sent = end;
      }
    }, 100);
    answer.on('close', () => clearInterval(sending));
  }

  const server = createServer(({ url = '', headers }, answer) => {
    const [, resource, kind = '', name = ''] = decodeURIComponent(url).split('/');
    const id = name.replace(/\.\w+$/, '');
    const json = (body: object) => answer.end(JSON.stringify(body));
    if (resource === 'manifest.json') {
      json({ id: 'test.owner', name: 'LockOwner', resources: ['stream'], types: ['movie', 'series'] });
    } else if (resource === 'stream') {
      links.set(id, (links.get(id) ?? 0) + 1);
      const source = { name: 'LockOwner 1080p', title: `Release ${declared.get(id) ?? ''}` };
      const behaviorHints = { proxyHeaders: { request: { 'x-key': 'open' } } };
      json({
        streams: [{ ...source, behaviorHints, url: `http://${headers.host}/file/${links.get(id)}/${id}.${ending}` }],
      });
    } else if (answers.get(id) === 'expired' || Number(kind) !== links.get(id) || headers['x-key'] !== 'open') {
      // The next link is a good one.
      if (answers.get(id) === 'expired') links.set(id, Number(kind) + 1);
      answers.delete(id);
      answer.writeHead(403).end();
    } else if (answers.get(id) === 'page') answer.end('<!doctype html><p>Please sign in to watch.');
    else if (answers.get(id) === 'larger than the disk') answer.writeHead(200, { 'content-length': 1e15 }).write('x');
    else sendFile(id, Number(/^bytes=(\d+)/.exec(headers.range ?? '')?.[1] ?? 0), answer);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  return {
    answers,
    declared,
    starts,
    manifestUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/manifest.json`,
    release: (id) => void answers.delete(id),
    stop: () => server.close().closeAllConnections(),
  };
}
