import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { deflateRawSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { fetchExternal, withTimeout } from './externalHttp';

test('a timeout outlasts garbage collection', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const aborted = new Promise((resolve) => {
    withTimeout(new AbortController().signal, 100).addEventListener('abort', () => resolve('aborted'));
  });
  await wait(10);
  collectGarbage();
  expect(await Promise.race([aborted, wait(5000, 'still waiting')])).toBe('aborted');
});

const film = (...headers: string[]) => ['HTTP/1.1 200 OK', 'Content-Length: 4', ...headers, '', 'film'].join('\r\n');
const redirect = (...headers: string[]) => ['HTTP/1.1 302 Found', 'Content-Length: 0', ...headers, '', ''].join('\r\n');
const deflated = `HTTP/1.1 200 OK\r\nContent-Encoding: deflate\r\n\r\n${deflateRawSync('film').toString('latin1')}`;

test.each<[string, (request: string) => string]>([
  ['line feeds only', () => film().replaceAll('\r', '')],
  ['a header of two lines', () => film("Content-Security-Policy: default-src 'self';\n  img-src *")],
  ['a control character', () => film('Set-Cookie: a=\x01')],
  ['20 KB of headers', () => film(`Set-Cookie: a=${'b'.repeat(20_000)}`)],
  [
    'chunks and a wrong length',
    () => 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nfilm\r\n0\r\n\r\n',
  ],
  ['"deflate" without its header, if offered', (request) => (request.includes('deflate') ? deflated : film())],
  [
    'a redirect to a name with an accent',
    (request) => (/^GET \/%c3%a9 /i.test(request) ? film() : redirect('Location: /\xc3\xa9')),
  ],
  [
    'redirects to the same URL until it gets its cookie',
    (request) => (request.includes('a=b') ? film() : redirect('Location: /', 'Set-Cookie: a=b')),
  ],
])('reads a response with %s, as browsers do', async (_name, respond) => {
  const server = createServer((socket) =>
    socket.once('data', (request) => socket.end(respond(String(request)), 'latin1')),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { status, headers, body } = await fetchExternal({ url }).finally(() => server.close());
  // A length that is too small would end the film early, or give the browser its rest as another response.
  expect([status, await text(body), headers['content-length'] ?? '4']).toEqual([200, 'film', '4']);
});
