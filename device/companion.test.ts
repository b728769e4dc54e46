import { execFile } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, test, vi } from 'vitest';
import { fetchExternal } from './externalHttp';
import { startTestCompanion } from './testCompanion';

const { companion, origin, ask, startHost, stop } = await startTestCompanion();
afterAll(stop);

async function relay(wanted: object, init: RequestInit = {}) {
  const response = await ask('/http', { body: JSON.stringify(wanted), ...init });
  const info = response.headers.get('x-relay');
  return { response, info: info ? JSON.parse(decodeURIComponent(info)) : null };
}

const own = { host: '127.0.0.1:4100' };
test.each([
  ['the page itself', own, 200],
  ['a foreign name that resolves to loopback', { host: 'evil.example:4100' }, 403],
  ['a script of a page on another port', { ...own, origin: 'http://127.0.0.1:9' }, 403],
  ['a picture in a foreign page', { ...own, 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'image' }, 403],
  ['a link in a foreign page', { ...own, 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'document' }, 200],
])('%s: %#', async (_who, headers, status) => {
  expect((await companion.app.request('/', { headers })).status).toBe(status);
});

// Only root can start a process as another user, and only Linux shows the user of a connection.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'another user of the computer gets no page, and so not the secret in it',
  async () => {
    const program = `fetch('${origin}').then(async (page) => console.log(page.status, await page.text()))`;
    const askAs = async (uid: number) =>
      (await promisify(execFile)(process.execPath, ['-e', program], { uid, cwd: '/' })).stdout;
    vi.stubEnv('SUDO_UID', '1');
    for (const owner of [0, 1]) expect(await askAs(owner)).toMatch(/^200 .*"device":/s);
    expect(await askAs(65_534)).toMatch(/^403 (?!.*"device":)/s);
  },
);

test.each(['/%', '/dev.html'])('%s has no file, so it returns the app', async (path) => {
  expect((await fetch(origin + path)).status).toBe(200);
});

test('requests without the current secret are refused', async () => {
  const response = await fetch(`${origin}/device/guess/http`, { method: 'POST', body: '{}' });
  expect([response.status, response.headers.get('x-device')]).toEqual([403, 'other-start']);
  const code = await fetch(`${origin}/device/films/wire.ts`);
  expect(code.headers.get('x-device'), 'a file that the page is made of').toBeNull();
});

test('a request is sent with its own headers and body, and a compressed response is decompressed', async () => {
  const host = await startHost((request, response) => {
    response.writeHead(418, { 'content-encoding': 'gzip', 'x-mark': 'yes' });
    request.on('data', (body) => response.end(gzipSync(`${request.headers['user-agent']} ${request.method} ${body}`)));
  });
  const wanted = { url: host, method: 'PUT', headers: { 'User-Agent': 'Phone' } };
  const { response, info } = await relay({}, { body: `${JSON.stringify(wanted)}\nfirst\nsecond` });
  expect(await response.text()).toBe('Phone PUT first\nsecond');
  expect(info).toMatchObject({ status: 418, ip: '127.0.0.1', headers: { 'x-mark': 'yes' } });
  expect(info.headers).not.toHaveProperty('content-encoding');
  const nameless = await relay(
    {},
    { body: `${JSON.stringify({ ...wanted, headers: {} })}\nx`, headers: { 'user-agent': 'Tab' } },
  );
  expect(await nameless.response.text()).toMatch(/^Tab PUT/);
});

test('a redirect to another host never gets credentials, and can be refused', async () => {
  const target = await startHost((request, response) =>
    response.end(`${request.headers.authorization} ${request.headers.referer}`),
  );
  const host = await startHost((request, response) => {
    response.writeHead(302, { location: request.url === '/near' ? '/far' : target }).end();
  });
  const headers = { authorization: 'Bearer 1', referer: 'r' };
  expect(await (await relay({ url: `${host}/near`, headers })).response.text()).toBe('undefined r');
  const refused = await relay({ url: `${host}/near`, headers, redirect: 'same-host' });
  expect(refused.info).toMatchObject({ status: 302, url: `${host}/far`, headers: { location: target } });
});

test('only invalid headers are omitted', async () => {
  const host = await startHost(({ headers }, response) => response.end(JSON.stringify(headers)));
  const headers = { 'X Title': 'a', 'x-film': '🎬', 'x-line': 'a\nb', referer: 'r' };
  const { body } = await fetchExternal({ url: host, headers });
  const sent = JSON.parse(Buffer.concat(await body.toArray()).toString());
  expect(Object.keys(sent).filter((name) => /^x|^referer/i.test(name))).toEqual(['referer']);
});

test('aborting a request closes the connection to the external host', async () => {
  let closed = () => {};
  const seen = new Promise<void>((resolve) => (closed = resolve));
  const early = new AbortController();
  const host = await startHost((request, response) => {
    response.on('close', closed);
    if (request.url === '/begun') response.write('begun');
    else early.abort();
  });
  await expect(relay({ url: host }, { signal: early.signal })).rejects.toThrow();
  await seen;

  const begun = new Promise<void>((resolve) => (closed = resolve));
  const { response } = await relay({ url: `${host}/begun` });
  await response.body?.cancel();
  await begun;
});

test('aborting a request just as its last byte is read causes no unhandled error', async () => {
  const unhandled: unknown[] = [];
  const record = (error: unknown) => unhandled.push(error);
  const leaving = new AbortController();
  const { body } = await fetchExternal({
    url: await startHost((_, response) => response.end('all')),
    signal: leaving.signal,
  });
  await once(body, 'readable');
  process.on('uncaughtExceptionMonitor', record);
  body.read();
  leaving.abort();
  await new Promise(setImmediate);
  process.off('uncaughtExceptionMonitor', record);
  expect(unhandled).toEqual([]);
});

test.each([
  ['GET', 'retried', 200, 2],
  ['POST', 'not sent twice', 'reset', 1],
  ['DELETE', 'not sent twice', 'reset', 1],
])('a %s whose response is lost on a reused connection is %s', async (method, _, expected, times) => {
  const connections: Socket[] = [];
  let asked = 0;
  const url = await startHost(({ socket, url: path }, response) => {
    if (path !== '/first') asked += 1;
    // Closes a connection without a response, but only when it is reused.
    if (connections.includes(socket)) return void socket.destroy();
    connections.push(socket);
    response.end('done');
  });
  const ask = async (path: string) => {
    const { status, body } = await fetchExternal({ url: url + path, method });
    for await (const _chunk of body);
    return status;
  };
  await ask('/first');
  expect(await ask('/').catch(({ reason }) => reason)).toBe(expected);
  expect(asked).toBe(times);
});

test('an idle connection for POST requests is closed before the host would do so', async () => {
  let line: Socket | undefined;
  const url = await startHost(({ socket }, response) => {
    line = socket;
    response.end('done');
  });
  for await (const _chunk of (await fetchExternal({ url, method: 'POST' })).body);
  // The host only gets an "end" event if the companion closes the connection first.
  await once(line!, 'end');
});

test('an interrupted response is an error, not a short response', async () => {
  let breakOff = () => {};
  const host = await startHost((_request, response) => {
    response.writeHead(200, { 'content-length': 100 }).write('half');
    breakOff = () => response.destroy();
  });
  const { response } = await relay({ url: host });
  breakOff();
  await expect(response.text()).rejects.toThrow();
});

test.each(['101 Switching\r\nconnection: upgrade\r\nupgrade: other', '099 Odd'])('%j is no response', async (head) => {
  const { info } = await relay({
    url: await startHost(({ socket }) => socket.write(`HTTP/1.1 ${head}\r\n\r\n`)),
  });
  expect(info).toBeNull();
});

test.each([
  ['file:///etc/passwd', 'address'],
  ['http://127.0.0.1:1/', 'refused'],
  ['http://no-such-host.invalid/', 'dns'],
])('%s fails: %s', async (url, cause) => {
  const { response } = await relay({ url });
  expect(await response.json()).toMatchObject({ cause });
});
