import { execFile } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, test, vi } from 'vitest';
import { fetchExternal } from './externalHttp';
import { startTestDevice } from './testDevice';

const { device, companion, ask, startHost, stop } = await startTestDevice();
afterAll(stop);

async function relay(wanted: object, init: RequestInit = {}) {
  const response = await ask('/http', { body: JSON.stringify(wanted), ...init });
  const info = response.headers.get('x-relay');
  return { answer: response, facts: info ? JSON.parse(decodeURIComponent(info)) : null };
}

const own = { host: '127.0.0.1:4100' };
test.each([
  ['the page itself', own, 200],
  ['a foreign name that resolves to loopback', { host: 'evil.example:4100' }, 403],
  ['a script of a page on another port', { ...own, origin: 'http://127.0.0.1:9' }, 403],
  ['a picture in a foreign page', { ...own, 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'image' }, 403],
  ['a link in a foreign page', { ...own, 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'document' }, 200],
])('%s: %#', async (_who, headers, status) => {
  expect((await device.app.request('/', { headers })).status).toBe(status);
});

// Only root can be somebody else, and only Linux tells who asks.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'another user of the computer gets no page, and so not the secret in it',
  async () => {
    const program = `fetch('${companion}').then(async (answer) => console.log(answer.status, await answer.text()))`;
    const askAs = async (uid: number) =>
      (await promisify(execFile)(process.execPath, ['-e', program], { uid, cwd: '/' })).stdout;
    vi.stubEnv('SUDO_UID', '1');
    for (const owner of [0, 1]) expect(await askAs(owner)).toMatch(/^200 .*"device":/s);
    expect(await askAs(65_534)).toMatch(/^403 (?!.*"device":)/s);
  },
);

test.each(['/%', '/dev.html'])('%s has no file, so it is the app itself', async (path) => {
  expect((await fetch(companion + path)).status).toBe(200);
});

test('without the secret of this start nothing is asked', async () => {
  const response = await fetch(`${companion}/device/guess/http`, { method: 'POST', body: '{}' });
  expect([response.status, response.headers.get('x-device')]).toEqual([403, 'other-start']);
  const code = await fetch(`${companion}/device/films/wire.ts`);
  expect(code.headers.get('x-device'), 'a file that the page is made of').toBeNull();
});

test('a request goes out with its own headers and body, and a packed answer comes back unpacked', async () => {
  const host = await startHost((request, response) => {
    response.writeHead(418, { 'content-encoding': 'gzip', 'x-mark': 'yes' });
    request.on('data', (body) => response.end(gzipSync(`${request.headers['user-agent']} ${request.method} ${body}`)));
  });
  const wanted = { url: host, method: 'PUT', headers: { 'User-Agent': 'Phone' } };
  const { answer: response, facts: info } = await relay({}, { body: `${JSON.stringify(wanted)}\nfirst\nsecond` });
  expect(await response.text()).toBe('Phone PUT first\nsecond');
  expect(info).toMatchObject({ status: 418, headers: { 'x-mark': 'yes' } });
  expect(info.headers).not.toHaveProperty('content-encoding');
  const nameless = await relay(
    {},
    { body: `${JSON.stringify({ ...wanted, headers: {} })}\nx`, headers: { 'user-agent': 'Tab' } },
  );
  expect(await nameless.answer.text()).toMatch(/^Tab PUT/);
});

test('a redirect to another host is refused when asked, and never carries who the user is', async () => {
  const target = await startHost((request, response) =>
    response.end(`${request.headers.authorization} ${request.headers.referer}`),
  );
  const host = await startHost((request, response) => {
    response.writeHead(302, { location: request.url === '/near' ? '/far' : target }).end();
  });
  const headers = { authorization: 'Bearer 1', referer: 'r' };
  expect(await (await relay({ url: `${host}/near`, headers })).answer.text()).toBe('undefined r');
  const refused = await relay({ url: `${host}/near`, headers, redirect: 'same-host' });
  expect(refused.facts).toMatchObject({ status: 302, url: `${host}/far`, headers: { location: target } });
});

test('a header that can not be sent is left out, and the others go', async () => {
  const host = await startHost(({ headers }, response) => response.end(JSON.stringify(headers)));
  const headers = { 'X Title': 'a', 'x-film': '🎬', 'x-line': 'a\nb', referer: 'r' };
  const { body } = await fetchExternal({ url: host, headers });
  const sent = JSON.parse(Buffer.concat(await body.toArray()).toString());
  expect(Object.keys(sent).filter((name) => /^x|^referer/i.test(name))).toEqual(['referer']);
});

test('giving a request up closes the connection to the outside host', async () => {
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
  const { answer: response } = await relay({ url: `${host}/begun` });
  await response.body?.cancel();
  await begun;
});

test('giving a request up just as its last byte is read leaves no failure that would end the companion', async () => {
  const unheard: unknown[] = [];
  const hear = (error: unknown) => unheard.push(error);
  const leaving = new AbortController();
  const { body } = await fetchExternal({
    url: await startHost((_, response) => response.end('all')),
    signal: leaving.signal,
  });
  await once(body, 'readable');
  process.on('uncaughtExceptionMonitor', hear);
  body.read();
  leaving.abort();
  await new Promise(setImmediate);
  process.off('uncaughtExceptionMonitor', hear);
  expect(unheard).toEqual([]);
});

test.each([
  ['GET', 'asked again', 200, 2],
  ['POST', 'not sent twice', 'reset', 1],
  ['DELETE', 'not sent twice', 'reset', 1],
])('a %s whose answer is lost on a kept connection is %s', async (method, _, expected, times) => {
  const connections: Socket[] = [];
  let asked = 0;
  const url = await startHost(({ socket, url: path }, response) => {
    if (path !== '/first') asked += 1;
    // Only the connection that was kept breaks.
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

test('a connection for POSTs is closed before its host would close it on the next one', async () => {
  let line: Socket | undefined;
  const url = await startHost(({ socket }, response) => {
    line = socket;
    response.end('done');
  });
  for await (const _chunk of (await fetchExternal({ url, method: 'POST' })).body);
  // A host that closes it hears no end.
  await once(line!, 'end');
});

test('an answer that breaks off is a failure, not a short answer', async () => {
  let breakOff = () => {};
  const host = await startHost((_request, response) => {
    response.writeHead(200, { 'content-length': 100 }).write('half');
    breakOff = () => response.destroy();
  });
  const { answer: response } = await relay({ url: host });
  breakOff();
  await expect(response.text()).rejects.toThrow();
});

test.each(['101 Switching\r\nconnection: upgrade\r\nupgrade: other', '099 Odd'])('%j is no answer', async (head) => {
  const { facts: info } = await relay({
    url: await startHost(({ socket }) => socket.write(`HTTP/1.1 ${head}\r\n\r\n`)),
  });
  expect(info).toBeNull();
});

test.each([
  ['file:///etc/passwd', 'address'],
  ['http://127.0.0.1:1/', 'refused'],
  ['http://no-such-host.invalid/', 'dns'],
])('%s is not reached: %s', async (url, cause) => {
  const { answer: response } = await relay({ url });
  expect(await response.json()).toMatchObject({ cause });
});
