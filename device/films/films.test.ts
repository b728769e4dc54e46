import { symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { startTestDevice } from '../testDevice';
import type { FilmOpened, FilmTraffic } from './wire';

const { companion, home, ask, startHost, stop } = await startTestDevice();
afterAll(stop);

/** Opens a film as the page does; it stays open until the tests end. */
async function openFilm(url: string, headers: Record<string, string> = {}): Promise<string> {
  const line = (await ask('/films', { body: JSON.stringify({ url, headers }) })).body!.getReader();
  const text = new TextDecoder().decode((await line.read()).value);
  return companion + (JSON.parse(text.split('\n')[0]!) as FilmOpened).address;
}

test('a film whose connection breaks off goes on where it stood', async () => {
  const film = Buffer.from(Array.from({ length: 300_000 }, (_, index) => index % 251));
  const ranges: (string | undefined)[] = [];
  const host = await startHost((request, answer) => {
    const [, from = '0', to = film.length - 1] = /bytes=(\d+)-(\d+)?/.exec(request.headers.range ?? '') ?? [];
    const part = film.subarray(Number(from), Number(to) + 1);
    ranges.push(request.headers.range);
    answer.writeHead(206, {
      'content-length': part.length,
      'content-range': `bytes ${from}-${to}/${film.length}`,
    });
    if (ranges.length === 1) answer.write(part.subarray(0, 100_000), () => setTimeout(() => answer.destroy(), 50));
    else answer.end(part);
  });
  const answer = await fetch(await openFilm(`${host}/film.mp4`), { headers: { range: 'bytes=1000-' } });
  expect(answer.headers.get('content-range')).toBe('bytes 1000-299999/300000');
  expect(film.subarray(1000).equals(Buffer.from(await answer.arrayBuffer()))).toBe(true);
  expect(ranges).toEqual(['bytes=1000-', 'bytes=101000-299999']);
});

test("a film's headers go to its host, and to another one without what proves who the user is", async () => {
  const seen: unknown[] = [];
  const other = await startHost((request, answer) => {
    seen.push([request.headers.authorization, request.headers.referer]);
    answer.end();
  });
  const host = await startHost((request, answer) => {
    seen.push([request.headers.authorization, request.headers.referer]);
    answer.writeHead(302, { location: `${other}/film.mp4` }).end();
  });
  await fetch(await openFilm(host.replace('//', '//me:secret@'), { referer: 'r' }));
  expect(seen).toEqual([
    [`Basic ${btoa('me:secret')}`, 'r'],
    [undefined, 'r'],
  ]);
});

test.each([
  ['/page', { contentType: 'text/html', bytes: 4 }],
  ['/gone', { failure: { status: 404, isFilm: true } }],
  ['/circle', { failure: { cause: 'redirects' } }],
  ['file:///etc/passwd', { failure: { cause: 'address' } }],
  ['http://[', { failure: { cause: 'address' } }],
])('what a film turns out to be after its host has sent us on to %s', async (location, expected) => {
  const host = await startHost((request, answer) => {
    if (request.url === '/page') answer.setHeader('content-type', 'text/html').end('gone');
    else if (request.url === '/gone') answer.writeHead(404).end();
    else answer.writeHead(302, { location }).end();
  });
  const address = await openFilm(`${host}/film.mp4`);
  await (await fetch(address)).text();
  const traffic = await ask(`/films/${address.split('/')[4]}/traffic`, {});
  expect((await traffic.json()) as FilmTraffic).toMatchObject(expected);
});

test('a playlist is known by its words, whatever its host calls it', async () => {
  const host = await startHost((_request, answer) => {
    answer.setHeader('content-type', 'application/octet-stream').end('#EXTM3U\n#EXTINF:4,\n/part.ts\n');
  });
  const address = await openFilm(`${host}/live`);
  const part = `${new URL(address).pathname.replace('/live', '')}/part.ts`;
  expect(await (await fetch(address)).text()).toBe(`#EXTM3U\n#EXTINF:4,\n${part}\n`);
});

test('of all files only the downloads open', async () => {
  const outside = join(home, 'private.txt');
  await Promise.all([
    writeFile(outside, 'private'),
    writeFile(join(home, 'downloads', 'film one.mp4'), '0123456789'),
    symlink(outside, join(home, 'downloads', 'link.mp4')),
  ]);
  const open = async (address: string, range?: string) => {
    const answer = await fetch(await openFilm(address), range ? { headers: { range } } : {});
    return [answer.status, await answer.text()];
  };
  expect(await open('file:///downloads/film one.mp4', 'bytes=2-4')).toEqual([206, '234']);
  expect(await open('file:///downloads/film one.mp4', 'bytes=-3')).toEqual([206, '789']);
  for (const name of [outside, '/downloads/link.mp4', '/downloads/..%2Fprivate.txt', '/private.txt']) {
    expect(await open(`file://${name}`)).toEqual([502, '']);
  }
});
