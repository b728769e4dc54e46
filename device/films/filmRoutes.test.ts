import { execFileSync, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFile, symlink, writeFile } from 'node:fs/promises';
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { findProgram } from '../../server/findProgram.mjs';
import { startTestCompanion } from '../testCompanion';
import { Film } from './film';
import {
  FEED_FRAME,
  FEED_HEAD_BYTES,
  type FilmOpened,
  type FilmRequest,
  type FilmTraffic,
  SUBTITLE_ATTEMPT,
} from './wire';

const { origin, home, ask, startHost, stop } = await startTestCompanion();
afterAll(stop);

/** Opens a film as the page does; it stays open until `closing`, or until the tests end. */
async function openFilm(
  url: string,
  headers: Record<string, string> = {},
  info: Omit<FilmRequest, 'url' | 'headers'> = {},
  closing?: AbortSignal,
): Promise<string> {
  const body = JSON.stringify({ url, headers, ...info });
  const line = (await ask('/films', { body, signal: closing })).body!.getReader();
  const text = new TextDecoder().decode((await line.read()).value);
  const { address, playlistAddress } = JSON.parse(text.split('\n')[0]!) as FilmOpened;
  return origin + (info.isPlaylist ? playlistAddress : address);
}

const askFilm = (address: string, path: string, request: object = {}) =>
  ask(`/films/${address.split('/')[4]}/${path}`, { body: JSON.stringify(request) });

test('a film resumes after a lost connection, and accepts only the missing range', async () => {
  let breakOff = () => {};
  const film = Buffer.from(Array.from({ length: 300_000 }, (_, index) => index % 251));
  const ranges: (string | undefined)[] = [];
  const host = await startHost((request, response) => {
    const [, from = '0', to = film.length - 1] = /bytes=(\d+)-(\d+)?/.exec(request.headers.range ?? '') ?? [];
    const turn = ranges.push(request.headers.range);
    const start = turn === 2 ? Number(from) - 1 : Number(from);
    const rest = film.subarray(start, Number(to) + (turn === 2 ? 0 : 1));
    const part = turn === 3 ? Buffer.concat([rest, Buffer.from('HTTP/1.1 200 OK\r\n\r\nforged')]) : rest;
    response.writeHead(206, {
      'content-length': part.length,
      'content-range': `bytes ${start}-${start + rest.length - 1}/${film.length}`,
    });
    breakOff = () => response.destroy();
    if (turn === 1) response.write(part.subarray(0, 100_000));
    else response.end(part);
  });
  const response = await fetch(await openFilm(`${host}/film.mp4`), { headers: { range: 'bytes=1000-' } });
  expect(response.headers.get('content-range')).toBe('bytes 1000-299999/300000');
  let received = Buffer.alloc(0);
  for await (const chunk of response.body!) {
    received = Buffer.concat([received, chunk]);
    if (received.length === 100_000) breakOff();
  }
  expect(film.subarray(1000).equals(received)).toBe(true);
  // The second response begins at the wrong byte, and the third is too long, so both are requested again.
  expect(ranges).toEqual(['bytes=1000-', ...Array(3).fill('bytes=101000-299999')]);
});

test.each([
  ['supports ranges without declaring it', 206, 'bytes 0-9/10', 0, 0],
  ['supports ranges, but responds slowly', 206, 'bytes 0-9/10', 1500, 3500],
  ['sends whole files only', 200, null, 0, 0],
])('a host that %s is recognized with the first response', async (_, status, range, filmMs, partMs) => {
  const host = await startHost(async ({ headers }, response) => {
    const isPart = status === 206 && headers.range === 'bytes=1-1';
    await wait(isPart ? partMs : filmMs);
    if (isPart) response.writeHead(206, { 'content-range': 'bytes 1-1/10', 'content-length': 1 }).end('1');
    else response.writeHead(200, { 'content-length': 10 }).end('0123456789');
  });
  const response = await fetch(await openFilm(`${host}/film.mp4`), { headers: { range: 'bytes=0-' } });
  expect([response.status, response.headers.get('content-range'), await response.text()]).toEqual([
    status,
    range,
    '0123456789',
  ]);
});

/** Beginning of an MP4 from a phone, with the index after the data. */
const RECORDING = Buffer.concat([Buffer.from([0, 0, 0, 16]), Buffer.from('ftypisom0000'), Buffer.from([0, 0, 35, 48])]);

test('a phone recording from a host without range support is downloaded once and served in ranges', async () => {
  const film = Buffer.concat([RECORDING, Buffer.from('mdat'), Buffer.alloc(9000, 'data'), Buffer.from('moov')]);
  const ranges: (string | undefined)[] = [];
  const host = await startHost(({ headers }, response) => {
    const isFirstForAll = headers.range === undefined && !ranges.includes(undefined);
    ranges.push(headers.range);
    response.writeHead(200, { 'content-length': film.length });
    if (isFirstForAll) response.write(film.subarray(0, 3000), () => response.destroy());
    else response.end(film);
  });
  const partOf = async (address: string, range: string) => {
    const response = await fetch(address, { headers: { range } });
    return [response.status, response.headers.get('content-range'), Buffer.from(await response.arrayBuffer())];
  };
  const address = await openFilm(`${host}/phone.mp4`);
  const { length } = film;
  expect(await partOf(address, 'bytes=0-')).toEqual([206, `bytes 0-${length - 1}/${length}`, film]);
  expect(await partOf(address, `bytes=${length - 4}-`)).toEqual([
    206,
    `bytes ${length - 4}-${length - 1}/${length}`,
    Buffer.from('moov'),
  ]);
  expect(await partOf(await openFilm(`${host}/phone.mp4`), 'bytes=2000-4000')).toEqual([
    206,
    `bytes 2000-4000/${length}`,
    film.subarray(2000, 4001),
  ]);
  expect(ranges).toEqual(['bytes=0-', 'bytes=1-1', undefined, undefined]);
});

test.each(['refuses', 'keeps waiting'])(
  'a host that %s a second connection gets only one test request',
  async (way) => {
    const asked: string[] = [];
    let open = 0;
    const host = await startHost(async ({ url = '', headers: { range = 'all' } }, response) => {
      asked.push(`${url} ${range}`);
      if (open > 0 && way === 'refuses') return void response.writeHead(503).end();
      while (open > 0) await wait(20);
      if (response.destroyed) return;
      open += 1;
      response.on('close', () => {
        open -= 1;
      });
      if (range === 'bytes=1-1')
        response.writeHead(206, { 'content-range': 'bytes 1-1/9000', 'content-length': 1 }).end('1');
      else
        response
          .writeHead(200, { 'content-length': 9000 })
          .write(url === '/phone.mp4' ? `${RECORDING}mdat${'0'.repeat(2000)}` : '0'.repeat(2000));
    });
    const openTwice = async (name: string) => {
      const address = await openFilm(`${host}/${name}.mp4`);
      const statuses: number[] = [];
      for (let time = 0; time < 2; time++) {
        const given = new AbortController();
        statuses.push((await fetch(address, { headers: { range: 'bytes=0-' }, signal: given.signal })).status);
        given.abort();
        await expect.poll(() => open).toBe(0);
      }
      return statuses;
    };
    expect(await openTwice('film')).toEqual([200, 200]);
    // Players need ranges for this file, so its connection is closed for the test request.
    expect(await openTwice('phone')).toEqual([206, 206]);
    expect(asked).not.toContain('/phone.mp4 all');
    expect(asked.filter((line) => line === '/film.mp4 bytes=1-1')).toHaveLength(1);
  },
);

test.each(['refuses', 'keeps waiting'])(
  'a player can seek in a film whose host %s a second connection, and then finish its first request',
  async (way) => {
    let open = 0;
    const film = Buffer.alloc(40_000_000, Buffer.from([...Array(251).keys()]));
    const host = await startHost(async ({ headers: { range = '' } }, response) => {
      if (open > 0 && way === 'refuses') return void response.writeHead(503).end();
      while (open > 0) await wait(20);
      if (response.destroyed) return;
      open += 1;
      response.on('close', () => {
        open -= 1;
      });
      const [from = 0, to = film.length - 1] = range.match(/\d+/g)?.map(Number) ?? [];
      const headers = { 'content-range': `bytes ${from}-${to}/${film.length}`, 'content-length': to + 1 - from };
      response.writeHead(206, headers).end(film.subarray(from, to + 1));
    });
    const address = await openFilm(`${host}/film.mp4`);
    const first = await fetch(address, { headers: { range: 'bytes=0-' } });
    // Waits until all buffers are full and the connection is idle.
    await wait(1000);
    const second = await fetch(address, { headers: { range: 'bytes=39999990-' } });
    expect([second.status, Buffer.from(await second.arrayBuffer())]).toEqual([206, film.subarray(39_999_990)]);
    expect(film.equals(Buffer.from(await first.arrayBuffer()))).toBe(true);
  },
);

test("an MP4's index is loaded once for the browser, ffprobe and ffmpeg, until the host replaces the film", async () => {
  const makeMovie = async (seconds: number) => {
    const path = join(home, `${seconds}.mov`);
    const sound = ['-f', 'lavfi', '-i', `sine=d=${seconds}`, '-c:a', 'pcm_s16le', '-movflags', '+faststart'];
    execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...sound, path]);
    const movie = await readFile(path);
    const at = movie.indexOf('moov') - 4;
    const end = at + movie.readUInt32BE(at);
    // The index has the size of a long film's, since a short one isn't kept.
    const space = Buffer.concat([Buffer.from('\0\x20\0\0free'), Buffer.alloc(0x1ffff8)]);
    movie.writeUInt32BE(end - at + space.length, at);
    return Buffer.concat([movie.subarray(0, end), space, movie.subarray(end)]);
  };
  let film = await makeMovie(30);
  const ranges: string[] = [];
  const host = await startHost(async ({ headers: { range = '' } }, response) => {
    const isProbe = ranges.push(range) === 2;
    // The browser gets its response after ffprobe has sent its request, and ffprobe gets no data.
    while (ranges.length < 2) await wait(10);
    if (isProbe) await wait(500);
    const from = Number(/\d+/.exec(range));
    const part = { 'content-range': `bytes ${from}-${film.length - 1}/${film.length}` };
    response.writeHead(206, { ...part, 'content-length': film.length - from }).flushHeaders();
    if (!isProbe) response.end(film.subarray(from));
  });
  const address = await openFilm(`${host}/film.mov`);
  const load = async () => {
    const response = await fetch(address, { headers: { range: 'bytes=0-' } });
    return [response.headers.get('content-range'), film.equals(Buffer.from(await response.arrayBuffer()))];
  };
  const whole = () => [`bytes 0-${film.length - 1}/${film.length}`, true];
  const [loaded, contents] = await Promise.all([load(), askFilm(address, 'contents')]);
  expect(loaded).toEqual(whole());
  expect((await contents.json()).duration).toBe(30);
  expect(await load()).toEqual(whole());
  expect(ranges.filter((range) => range.startsWith('bytes=0-'))).toHaveLength(2);
  film = await makeMovie(32);
  expect(await load()).toEqual(whole());
});

const sized = { 'content-range': 'bytes 0-99999999/100000000', 'content-length': 1e8 };
test.each([
  ['films', 'one connection', 1, 503, 206, sized],
  ['films', 'one connection', 1, 403, 206, sized],
  ['films', 'one connection', 1, 'reset', 206, sized],
  ['channels', 'one connection', 1, 403, 200, {}],
  ['films', 'two connections', 2, 429, 206, sized],
  ['films', 'two connections', 2, 403, 206, sized],
  ['channels', 'two connections', 2, 403, 200, {}],
] as const)(
  'a host of %s that allows %s, and notices late that they have closed, can be reopened and play the next one',
  async (kind, _, limit, refusal, status, headers) => {
    let counted = 0;
    const host = await startHost((_request, response) => {
      if (counted === limit) return void (refusal === 'reset' ? response.destroy() : response.writeHead(refusal).end());
      counted += 1;
      response.on('close', () => setTimeout(() => (counted -= 1), 1200));
      response.writeHead(status, headers).write(RECORDING);
    });
    const open = (name: string) => openFilm(`${host}/${name}.mp4`, {}, { isListedAsChannel: kind === 'channels' });
    const film = await open('film');
    for (const address of [film, film, await open('next')]) {
      const given = new AbortController();
      const asked = Array.from({ length: limit }, () => fetch(address, { signal: given.signal }));
      for (const response of await Promise.all(asked)) expect(response.status).toBe(status);
      given.abort();
    }
  },
);

test('after a working channel, a forbidden one fails sooner than one of an overloaded host', async () => {
  const host = await startHost(({ url }, response) => void response.writeHead(Number(url!.slice(1))).end(RECORDING));
  const statusOf = async (status: number) =>
    (await fetch(await openFilm(`${host}/${status}`, {}, { isListedAsChannel: true }))).status;
  expect(await statusOf(200)).toBe(200);
  expect(await Promise.race([statusOf(503), statusOf(403)])).toBe(403);
});

test('an expired link is not retried if its host has allowed more connections than are open', async () => {
  let asked = 0;
  const closed: Promise<unknown>[] = [];
  const host = await startHost((_, response) => {
    asked += 1;
    closed.push(once(response, 'close'));
    if (asked > 2) response.writeHead(403).end();
    else response.writeHead(206, sized).write(RECORDING);
  });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const film = await openFilm(`${host}/film.mp4`);
  const given = new AbortController();
  await Promise.all([fetch(film, { signal: given.signal }), fetch(film)]);
  given.abort();
  await Promise.race(closed);
  vi.advanceTimersByTime(6000);
  expect([(await fetch(film)).status, asked]).toEqual([403, 3]);
});

test('a refused request does not close a connection that can not be resumed', async () => {
  const film = Buffer.alloc(40_000_000);
  let asked = 0;
  const host = await startHost((_, response) => {
    asked += 1;
    // A response without a content length can't be resumed.
    if (asked === 1) response.writeHead(200, { 'accept-ranges': 'bytes' }).end(film);
    else if (asked === 3) response.writeHead(503).end();
    else response.writeHead(206, { 'content-range': 'bytes 8-9/40000000', 'content-length': 2 }).end('ab');
  });
  const address = await openFilm(`${host}/film.mp4`);
  const first = await fetch(address, { headers: { range: 'bytes=0-' } });
  for (let time = 0; time < 2; time++) await (await fetch(address, { headers: { range: 'bytes=8-9' } })).text();
  expect([asked, (await first.arrayBuffer()).byteLength]).toEqual([4, film.length]);
});

test('a slow film without a length is not a live stream', async () => {
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=640x360:d=9', '-c:v', 'mpeg2video', '-f', 'mpegts', '-'];
  const film = execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...picture], { maxBuffer: 1e8 });
  let missed = 0;
  const host = await startHost(({ url }, response) => {
    if (url === '/live.ts') missed += 18_800;
    response.writeHead(200).write(film.subarray(url === '/live.ts' ? missed : 0));
  });
  const isLive = async (name: string) => {
    const address = await openFilm(`${host}/${name}.ts`, {}, { isListedAsFilm: true });
    return (await (await askFilm(address, 'contents', { doubted: 'none' })).json()).isLive;
  };
  expect(await Promise.all([isLive('film'), isLive('live')])).toEqual([false, true]);
});

test.each([
  ['a live channel', 'testsrc2=d=4 -c:v mpeg2video -f mpegts -', { video: [{ width: 320 }] }],
  ['radio', 'sine=d=4 -c:a mp2 -b:a 128k -f mp2 -', { video: [], audio: [{ channels: 1 }] }],
])(
  'four seconds of %s are enough to recognize it',
  async (_, source, found) => {
    const args = ['-loglevel', 'error', '-f', 'lavfi', '-i', ...source.split(' ')];
    // Begins in the middle of a frame.
    const beginning = execFileSync(findProgram('ffmpeg')!, args, { maxBuffer: 1e8 }).subarray(100);
    let requests = 0;
    const host = await startHost((_, response) => {
      requests += 1;
      response.writeHead(200).write(beginning);
    });
    // The second engine knows the contents from the first.
    for (let engine = 0; engine < 2; engine++) {
      const contents = await askFilm(await openFilm(`${host}/live`, {}, { isListedAsChannel: true }), 'contents');
      expect(await contents.json()).toMatchObject({ isLive: true, ...found });
    }
    expect(requests).toBe(1);
  },
  10_000,
);

test('radio is recognized even if its first second says nothing', async () => {
  const args = '-loglevel error -f lavfi -i sine=d=30 -b:a 128k -f mp3 -'.split(' ');
  const sound = Buffer.concat([Buffer.alloc(20_000), execFileSync(findProgram('ffmpeg')!, args)]);
  const host = await startHost((_, response) => response.writeHead(200).write(sound));
  const contents = await askFilm(await openFilm(`${host}/live`, {}, { isListedAsChannel: true }), 'contents');
  expect(await contents.json()).toMatchObject({ isLive: true, container: 'mp3' });
});

test('a live channel ends once ffmpeg finds nothing in it, and has its new tracks when opened again', async () => {
  const sending = (codecs: string) => {
    const args = `-loglevel error -f lavfi -i testsrc2=d=3 -f lavfi -i sine=d=3 ${codecs} -f mpegts -`;
    return execFileSync(findProgram('ffmpeg')!, args.split(' '), { maxBuffer: 1e8 });
  };
  let beginning = sending('-c:v libx264 -c:a aac');
  const padding = Buffer.alloc(188, 255).fill(Buffer.from([0x47, 0x1f, 0xff, 0x10]), 0, 4);
  const host = await startHost((_, response) => {
    response.writeHead(200).write(beginning);
    const clock = setInterval(() => response.write(padding), 100);
    response.on('close', () => clearInterval(clock));
  });
  const open = () => openFilm(`${host}/live.ts`, {}, { isListedAsChannel: true });
  const address = await open();
  await askFilm(address, 'contents');
  const feed = await (await askFilm(address, 'feed', { video: { stream: 0 }, audio: { stream: 1 } })).text();
  expect(feed.slice(feed.lastIndexOf('{'))).toBe('{"kind":"end","failed":false}');
  beginning = sending('-map 0 -c:v libx264');
  expect(await (await askFilm(await open(), 'contents')).json()).toMatchObject({ audio: [] });
});

test('a live channel plays even if its sound begins after four seconds', async () => {
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=d=9', '-itsoffset', '4', '-f', 'lavfi', '-i', 'sine=d=5'];
  const args = ['-loglevel', 'error', ...inputs, '-c:v', 'libx264', '-c:a', 'aac', '-f', 'mpegts', '-'];
  const channel = execFileSync(findProgram('ffmpeg')!, args, { maxBuffer: 1e8 });
  const host = await startHost((_, response) => response.writeHead(200).end(channel));
  const address = await openFilm(`${host}/live.ts`, {}, { isListedAsChannel: true });
  const request = { video: { stream: 0 }, audio: { stream: 1 } };
  const feed = await (await askFilm(address, 'feed', request)).text();
  expect(feed.slice(feed.lastIndexOf('{'))).toBe('{"kind":"end","failed":false}');
});

test('the duration of a DV file follows from its size', async () => {
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=d=2', '-f', 'lavfi', '-i', 'sine=d=2', '-target', 'pal-dv', '-'];
  const film = execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...inputs], { maxBuffer: 1e8 });
  const host = await startHost((_, response) => response.writeHead(200, { 'content-length': film.length }).end(film));
  const contents = await askFilm(await openFilm(`${host}/tape.dv`), 'contents');
  expect(await contents.json()).toMatchObject({ container: 'dv', duration: 2 });
});

test.each([
  ['named .mp4', '/1.mp4', ''],
  ['named .jpg', '/1.jpg', ''],
  ['hidden behind a picture', '/1.png', '\x89PNG\r\n\x1a\n'],
])('MPEG-TS segments may be %s, also below a master playlist', async (_how, name, hiding) => {
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=d=2', '-c:v', 'mpeg2video', '-f', 'mpegts', '-'];
  const data = execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...picture], { maxBuffer: 1e8 });
  const files: Record<string, string | Buffer> = {
    '/master.m3u8': `#EXTM3U\n${'#EXT-X-STREAM-INF:BANDWIDTH=1\n/film.m3u8\n'.repeat(2)}`,
    '/film.m3u8': `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${name}\n#EXT-X-ENDLIST\n`,
    [name]: Buffer.concat([Buffer.from(hiding, 'latin1'), data]),
  };
  const host = await startHost(({ url = '', headers }, response) => {
    const { length } = files[url]!;
    response.setHeader('content-type', 'image/png');
    if (headers.range) response.writeHead(206, { 'content-range': `bytes 0-${length - 1}/${length}` });
    response.end(files[url]);
  });
  for (const playlist of ['master', 'film']) {
    const film = await openFilm(`${host}/${playlist}.m3u8`, {}, { isPlaylist: true });
    const contents = await (await askFilm(film, 'contents', { doubted: 'none' })).json();
    expect(contents.video[0]).toMatchObject({ codec: 'mpeg2video' });
    if (playlist === 'master') continue;
    const [segment] = /^\/film.*$/m.exec(await (await fetch(film)).text())!;
    const { headers } = await fetch(origin + segment, { method: 'HEAD' });
    expect(headers.get('content-type')).toBe('application/octet-stream');
  }
});

test('the duration of an audio file with a cover follows from its size', async () => {
  const path = join(home, 'play.mp3');
  const inputs = ['-f', 'lavfi', '-i', 'sine=d=60', '-f', 'lavfi', '-i', 'testsrc2=d=0.04', '-map', '0', '-map', '1'];
  const format = ['-c:v', 'png', '-disposition:v', 'attached_pic', '-write_xing', '0', path];
  execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...inputs, ...format]);
  const film = await readFile(path);
  const host = await startHost((_, response) => response.writeHead(200, { 'content-length': film.length }).end(film));
  const contents = await (await askFilm(await openFilm(`${host}/play.mp3`), 'contents')).json();
  expect(contents.duration).toBeCloseTo(60, 0);
});

test('the contents of a closed film are soon forgotten, those of a clip at once: its URL may lead to another file', async () => {
  const soundOf = (seconds: number) => {
    const input = ['-f', 'lavfi', '-i', `sine=r=8000:d=${seconds}`];
    return execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...input, '-b:a', '8k', '-f', 'mp3', '-']);
  };
  let file = soundOf(2);
  const host = await startHost((_, response) => response.writeHead(200, { 'content-length': file.length }).end(file));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const readSeconds = async () => {
    const closing = new AbortController();
    const address = await openFilm(`${host}/play.mp3`, {}, {}, closing.signal);
    const { duration } = await (await askFilm(address, 'contents')).json();
    closing.abort();
    await expect.poll(async () => (await askFilm(address, 'traffic')).status).toBe(404);
    return Math.round(duration);
  };
  expect(await readSeconds()).toBe(2);
  file = soundOf(200);
  expect(await readSeconds()).toBe(200);
  file = soundOf(9);
  expect(await readSeconds()).toBe(200);
  vi.advanceTimersByTime(10_000);
  expect(await readSeconds()).toBe(9);
});

test('a cover that is stored as a video track is not part of the film', async () => {
  const path = join(home, 'cover.mkv');
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=d=2', '-f', 'lavfi', '-i', 'testsrc2=s=600x900:d=0.04'];
  const codecs = ['-map', '0', '-map', '1', '-c:v:0', 'mjpeg', '-c:v:1', 'png', path];
  execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...inputs, ...codecs]);
  const film = await readFile(path);
  const host = await startHost((_, response) => response.writeHead(200, { 'content-length': film.length }).end(film));
  const contents = await (await askFilm(await openFilm(`${host}/film.mkv`), 'contents')).json();
  expect(contents.video).toMatchObject([{ stream: 0, codec: 'mjpeg' }]);
});

test('an open range states the total size, though its host does not', async () => {
  const host = await startHost((_, response) =>
    response.writeHead(206, { 'content-range': 'bytes 4-9/*' }).end('456789'),
  );
  const address = await openFilm(`${host}/film.mp4`);
  const rangeOf = async (range: string) => (await fetch(address, { headers: { range } })).headers.get('content-range');
  expect([await rangeOf('bytes=4-'), await rangeOf('bytes=4-9')]).toEqual(['bytes 4-9/10', 'bytes 4-9/*']);
});

test.each([
  ['a channel', {}, [200, 200]],
  ['a film', { 'content-length': 4 }, [200, 200]],
])('%s that is refused right after it was sent', async (_, headers, expected) => {
  let requests = 0;
  const host = await startHost((_request, response) => {
    requests += 1;
    if (requests === 2) response.writeHead(403).end();
    else response.writeHead(200, { 'accept-ranges': 'none', ...headers }).end('film');
  });
  const address = await openFilm(`${host}/55`);
  const statuses: number[] = [];
  for (const _turn of expected) {
    const response = await fetch(address);
    statuses.push(response.status);
    await response.text();
  }
  expect(statuses).toEqual(expected);
});

test('a host that is still processing the request is not silent', async () => {
  let answerAll = () => {};
  const host = await startHost((_, response) => {
    response.writeProcessing();
    answerAll = () => response.end('film');
  });
  const address = await openFilm(`${host}/film.mp4`);
  const film = fetch(address);
  const bytes = async () => ((await (await askFilm(address, 'traffic')).json()) as FilmTraffic).bytes;
  await expect.poll(bytes).toBeGreaterThan(0);
  answerAll();
  expect(await (await film).text()).toBe('film');
});

test.each([
  ['waits for its host', 100_000, true],
  ['pauses with data available', 100_000_000, false],
])('the waiting time is right for a reader that %s', async (_what, bytes, isWaiting) => {
  const host = await startHost((_, response) => {
    response.writeHead(200, { 'content-length': 2 * bytes }).write(Buffer.alloc(bytes));
  });
  const address = await openFilm(`${host}/film.mkv`);
  const reader = (await fetch(address)).body!.getReader();
  for (let read = 0; read < 100_000; ) read += (await reader.read()).value!.length;
  const waitedMs = async () => ((await (await askFilm(address, 'traffic')).json()) as FilmTraffic).waitedMs!;
  const grows = async () => {
    const before = await waitedMs();
    await wait(100);
    return (await waitedMs()) > before;
  };
  await expect.poll(grows).toBe(isWaiting);
  await reader.cancel();
  await expect.poll(grows).toBe(false);
});

test.each([
  ["an add-on's stream", true, 'key'],
  ["a user's own server", false, undefined],
])('credentials for %s go only to hosts that its own playlist may share them with', async (_, sharesHeaders, key) => {
  const seen: Record<string, unknown> = {};
  const note = ({ url = '', headers }: IncomingMessage) => {
    seen[url] = [headers.authorization, headers['x-api-key'], headers.referer];
  };
  const other = await startHost((request, response) => {
    note(request);
    response.end(request.url === '/moved.m3u8' ? segment('', '/after-moving.ts') : '');
  });
  const host = await startHost((request, response) => {
    note(request);
    if (request.url === '/film.m3u8') response.end(segment('', `${other}/piece.ts`));
    else response.writeHead(302, { location: `${other}/moved.m3u8` }).end();
  });
  const headers = { referer: 'r', 'x-api-key': 'key' };
  for (const name of ['moving', 'film']) {
    const address = host.replace('//', '//me:secret@');
    const playlist = await (
      await fetch(await openFilm(`${address}/${name}.m3u8`, headers, { isPlaylist: true, sharesHeaders }))
    ).text();
    await fetch(origin + /^\/film.*$/m.exec(playlist)![0]);
  }
  const login = `Basic ${btoa('me:secret')}`;
  expect(seen).toEqual({
    '/moving.m3u8': [login, 'key', 'r'],
    '/moved.m3u8': [undefined, undefined, 'r'],
    '/after-moving.ts': [undefined, undefined, 'r'],
    '/film.m3u8': [login, 'key', 'r'],
    '/piece.ts': [undefined, key, 'r'],
  });
});

test('credentials for an https film are never sent over http', () => {
  const headers = { cookie: 'id=1', referer: 'r' };
  const film = new Film({ url: 'https://me:secret@host.test/film.m3u8', headers, sharesHeaders: true }, origin);
  const pieces = '#EXTM3U\nhttp://host.test/a.ts\nhttps://other.test/a.ts\nhttp://other.test/a.ts\n';
  film.playlists.rewrite(pieces, film.source.href, { variant: 0, start: 0 });
  expect(
    ['http://host.test/a.ts', 'https://other.test/a.ts', 'http://other.test/a.ts'].map((at) => film.headersFor(at)),
  ).toEqual([{ referer: 'r' }, headers, { referer: 'r' }]);
});

test.each([
  ['/page', { contentType: 'text/html', bytes: 4 }],
  ['/gone', { failure: { status: 404, isFilm: true } }],
  ['/cut.m3u8', { failure: { cause: 'reset' } }],
  ['/circle', { failure: { cause: 'redirects' } }],
  ['file:///etc/passwd', { failure: { cause: 'address' } }],
  ['http://[', { failure: { cause: 'address' } }],
])('the traffic shows the result of a redirect to %s', async (location, expected) => {
  const host = await startHost((request, response) => {
    if (request.url === '/page') response.setHeader('content-type', 'text/html').end('gone');
    else if (request.url === '/gone') response.writeHead(404).end();
    else if (request.url === '/cut.m3u8') response.write('#EXTM3U\n', () => response.destroy());
    else response.writeHead(302, { location }).end();
  });
  const address = await openFilm(`${host}/film`, {}, { isPlaylist: location.endsWith('.m3u8') });
  await (await fetch(address)).text();
  const traffic = await askFilm(address, 'traffic');
  expect((await traffic.json()) as FilmTraffic).toMatchObject(expected);
});

test.each<[string, number, OutgoingHttpHeaders]>([
  ['a refusal', 403, {}],
  ['an error', 500, {}],
  ['a page', 200, { 'content-type': 'text/html' }],
  ['a redirect to a page', 302, { location: '/page' }],
])('a film continues from a new link once its host answers the old one with %s', async (_, status, headers) => {
  const asked: string[] = [];
  let valid = 1;
  let newest = 1;
  const host = await startHost(({ url = '', headers: { range = '' } }, response) => {
    asked.push(url);
    const start = Number(/\d+/.exec(range)?.[0]);
    if (url === '/film.mp4') response.writeHead(302, { location: `/${newest}` }).end();
    else if (url !== `/${valid}`) response.writeHead(url === '/page' ? 404 : status, headers).end('Expired');
    else
      response
        .writeHead(206, { 'content-range': `bytes ${start}-9/10`, 'content-length': 10 - start })
        .end('0123456789'.slice(start));
  });
  const film = await openFilm(`${host}/film.mp4`);
  let address = film;
  const read = async (range: string) => {
    const response = await fetch(address, { headers: { range } });
    address = response.url;
    return response.text();
  };
  expect(await read('bytes=0-')).toBe('0123456789');
  // Browsers request later ranges from the redirect's target, but programs begin with the film's URL each time.
  address = film;
  expect(await read('bytes=2-')).toBe('23456789');
  expect(asked, 'the link is used again').toEqual(['/film.mp4', '/1', '/1']);
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 10_000);
  address = film;
  expect(await read('bytes=3-')).toBe('3456789');
  expect(asked.slice(3), 'the next jump gets its own link').toEqual(['/film.mp4', '/1']);
  clock.mockRestore();
  valid = newest = 2;
  expect(await read('bytes=4-')).toBe('456789');
  valid = 3;
  asked.length = 0;
  expect(await read('bytes=8-')).not.toBe('89');
  expect(asked.slice(0, 3), 'a dead link is tried once more').toEqual(['/2', '/film.mp4', '/2']);
  expect(asked.length).toBeLessThan(8);
});

test('a dead film whose URL has a hash is requested once, and a playlist sent as a page keeps its link', async () => {
  const asked: string[] = [];
  const host = await startHost(({ url = '' }, response) => {
    asked.push(url);
    if (url === '/channel') response.writeHead(302, { location: '/link' }).end();
    else if (url === '/link') response.writeHead(200, { 'content-type': 'text/html' }).end('#EXTM3U');
    else response.writeHead(asked.length > 1 ? 404 : 200, { 'content-length': 4 }).end('film');
  });
  const film = await openFilm(`${host}/film#.mp4`);
  expect([(await fetch(film)).status, (await fetch(film)).status]).toEqual([200, 404]);
  const { url } = await fetch(await openFilm(`${host}/channel`, {}, { isPlaylist: true }));
  await fetch(url);
  expect(asked).toEqual(['/film', '/film', '/channel', '/link', '/link']);
});

test('a web page in place of a segment counts as missing, though hosts may label real segments as pages', async () => {
  const host = await startHost(({ url }, response) => {
    if (url === '/film.m3u8') return void response.end('#EXTM3U\n#EXTINF:4,\n/1.ts\n#EXTINF:4,\n/2.ts\n');
    response.setHeader('content-type', 'text/html').end(url === '/1.ts' ? 'G@\0<html>' : '\n<!DOCTYPE html>Expired');
  });
  const playlist = await (await fetch(await openFilm(`${host}/film.m3u8`, {}, { isPlaylist: true }))).text();
  const responses = await Promise.all((playlist.match(/^\/film.*$/gm) ?? []).map((path) => fetch(origin + path)));
  expect(responses.map(({ status }) => status)).toEqual([200, 404]);
});

test.each([
  ['subtitle', 404, 0, [200, 200, 200, 200, 200, 200]],
  ['subtitle', 500, 0, [500, 200, 500, 200, 500, 200]],
  ['subtitle', 0, 0, [502, 200, 502, 200, 502, 200]],
  ['subtitle', 500, 3, [500, 200, 500, 200, 500, 500]],
  ['video', 404, 0, [404, 404, 404, 404, 404, 404]],
  ['video', 500, 0, [500, 500, 500, 500, 500, 500]],
])('when every %s segment fails (%i) after %i s, the player receives %j', async (kind, status, afterS, expected) => {
  let skippedMs = 0;
  const now = performance.now.bind(performance);
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + skippedMs);
  onTestFinished(() => clock.mockRestore());
  const host = await startHost(({ url }, response) => {
    if (url === '/film.m3u8') return void response.end('#EXTM3U\n#EXTINF:4,\n/1.vtt\n');
    skippedMs += afterS * 1000;
    if (status === 0) response.destroy();
    else response.writeHead(status).end();
  });
  const playlist = await (await fetch(await openFilm(`${host}/film.m3u8`, {}, { isPlaylist: true }))).text();
  const [segment] = playlist.match(/^\/film.*$/m)!;
  const statuses: number[] = [];
  for (const attempt of ['0', '1', '0', '1', '0', '1']) {
    const headers: HeadersInit = kind === 'subtitle' ? { [SUBTITLE_ATTEMPT]: attempt } : {};
    const response = await fetch(origin + segment, { headers });
    statuses.push(response.status);
    expect(await response.text()).toBe(response.ok ? 'WEBVTT\n' : '');
  }
  expect(statuses).toEqual(expected);
});

test.each([404, 500])(
  'ffmpeg gets an empty subtitle for one that fails (%i), also at an absolute URL',
  async (status) => {
    const host = await startHost(({ url, headers }, response) => {
      const manifest = `<MPD xmlns="urn:x"><BaseURL>http://${headers.host}/cues.vtt</BaseURL></MPD>`;
      response.writeHead(url === '/film.mpd' ? 200 : status).end(manifest);
    });
    const manifest = await (await fetch(await openFilm(`${host}/film.mpd`, {}, { isPlaylist: true }))).text();
    const [, cues] = /<BaseURL>(.*)<\/BaseURL>/.exec(manifest)!;
    expect(await (await fetch(origin + cues)).text()).toBe('WEBVTT\n');
  },
);

test('segments are requested with the cookies that their playlist has set', async () => {
  const host = await startHost(async ({ url, headers }, response) => {
    if (url === '/film.m3u8') {
      response.setHeader('set-cookie', ['a=b; Path=/', 'c=d']).end('#EXTM3U\n#EXTINF:4,\n/1.ts\n#EXTINF:4,\n/2.ts\n');
      return;
    }
    await wait(50);
    response.writeHead(headers.cookie === 'a=b; c=d' ? 200 : 403).end();
  });
  const playlist = await (await fetch(await openFilm(`${host}/film.m3u8`, {}, { isPlaylist: true }))).text();
  const segments = playlist.match(/^\/film.*$/gm) ?? [];
  const responses = await Promise.all(segments.map((segment) => fetch(origin + segment)));
  expect(responses.map(({ status }) => status)).toEqual([200, 200]);
});

test('a host may send a master playlist only once, and limit the requests for segments', async () => {
  const asked: string[] = [];
  const host = await startHost(({ url = '' }, response) => {
    asked.push(url);
    if (url === '/film.m3u8' && asked.length === 1) response.end('#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\n/1.ts\n');
    else
      response.writeHead(url === '/film.m3u8' ? 403 : asked.filter((one) => one === url).length > 1 ? 200 : 429).end();
  });
  const address = await openFilm(`${host}/film.m3u8`, {}, { isPlaylist: true });
  const [first, second] = [await (await fetch(address)).text(), await (await fetch(address)).text()];
  expect(second).toBe(first);
  const headers = { 'user-agent': 'Lavf/61.7.100' };
  const segment = /^\/film.*(?=~)/m.exec(first)![0];
  expect((await fetch(origin + segment, { headers })).status).toBe(200);
});

test('a playlist in place of a file is not sent to the browser, whatever its content type', async () => {
  const host = await startHost((_request, response) => {
    response.setHeader('content-type', 'video/mp4').end('#EXTM3U\n#EXTINF:4,\n/part.ts\n');
  });
  expect((await fetch(await openFilm(`${host}/live`))).status).toBe(415);
});

test("ffmpeg does not use the user's proxy", async () => {
  vi.stubEnv('HTTP_PROXY', 'http://proxy.test:8080').stubEnv('NO_PROXY', '127.0.0.1');
  const film = new Film({ url: 'http://host.test/film.mkv', headers: {} }, origin);
  const child = film.run(process.execPath, ['-p', "Object.keys(process.env).join(' ')"], 1);
  vi.unstubAllEnvs();
  const names = await text(child.stdout!);
  // On Windows, `HTTP_PROXY` would take precedence over `http_proxy`.
  expect(names.match(/\b(http|no)_proxy\b/gi)).toEqual(['http_proxy']);
});

test('a rewritten playlist does not keep its original length', async () => {
  const host = await startHost((_request, response) => {
    response.writeHead(206, { 'content-range': 'bytes 0-16/17' }).end('#EXTM3U\n/part.ts\n');
  });
  const response = await fetch(await openFilm(`${host}/film.m3u8`, {}, { isPlaylist: true }), {
    headers: { range: 'bytes=0-' },
  });
  expect([response.status, response.headers.get('content-range')]).toEqual([200, null]);
});

const segment = (tags: string, address = 'a.ts') =>
  `#EXTM3U\n#EXT-X-TARGETDURATION:4\n${tags}\n#EXTINF:4,\n${address}\n#EXT-X-ENDLIST\n`;

test.each([
  ['each variant', 0],
  ['its last variant', 7],
])('a film is refused when %s decompresses to 16 MB, and no further playlist is fetched', async (_which, first) => {
  const huge = gzipSync(`#EXTM3U\n${'#EXTINF:4,\na.ts\n'.repeat(1_000_000)}`);
  const variants = Array.from({ length: 8 }, (_, index) => `#EXT-X-STREAM-INF:BANDWIDTH=1\n${index}.m3u8\n`);
  let sent = 0;
  const host = await startHost(({ url = '' }, response) => {
    if (url === '/film.m3u8') response.end(`#EXTM3U\n${variants.join('')}`);
    else if (url === '/a.ts') response.writeHead(404).end();
    else if (Number.parseInt(url.slice(1), 10) < first) response.end(segment(''));
    else response.setHeader('content-encoding', 'gzip').end(huge, () => sent++);
  });
  const response = await askFilm(await openFilm(`${host}/film.m3u8`, {}, { isPlaylist: true }), 'contents');
  expect(await response.json()).toEqual({ reason: 'unreadable', message: 'The playlists are too large' });
  expect(sent).toBe(1);
});

test("a film's token opens nothing else on its host, and no other user sees it or the film's address", async () => {
  const asked: string[] = [];
  let processes = '';
  const host = await startHost(({ url = '' }, response) => {
    asked.push(url);
    // Lists the arguments of all running programs while ffprobe waits for this response.
    processes = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' });
    response.end(url.startsWith('/list') ? segment('', '/parts/a%2Bb.ts?key=1') : 'none');
  });
  const address = await openFilm(`${host}/list/secret-name.m3u8`, { authorization: 'Bearer 1' }, { isPlaylist: true });
  await askFilm(address, 'contents');
  expect(processes).toContain(`${origin}/film/`);
  expect(processes).not.toMatch(new RegExp(`${address.split('/')[4]}|secret-name`));

  const playlist = await (await fetch(address)).text();
  const part = /^\/film.*$/m.exec(playlist)![0];
  const status = async (path: string) => (await fetch(origin + path)).status;
  expect(await status(part)).toBe(200);
  expect(await status(part.replace('%2B', '+'))).toBe(200);
  asked.length = 0;
  expect(await status(part.replace('/parts/', '/account/'))).toBe(404);
  expect(asked).toEqual([]);
});

const manifest = (inside: string) =>
  `<MPD xmlns="urn:mpeg:dash:schema:mpd:2011" profiles="urn:mpeg:dash:profile:isoff-live:2011" type="static" mediaPresentationDuration="PT4S"><Period><AdaptationSet contentType="video"><Representation id="0" mimeType="video/mp4" bandwidth="1">${inside}</Representation></AdaptationSet></Period></MPD>`;

test.each([
  ['a segment', segment('', 'RAW/a.ts')],
  ['an unquoted key', segment('#EXT-X-KEY:METHOD=AES-128,URI=RAW')],
  ['a key behind an escaped quote', segment('#EXT-X-KEY:METHOD=AES-128,X="\\",Y=",URI=RAW,"')],
  ['an encrypted segment', segment('', 'crypto+RAW/a.ts')],
  ['lines that end in CR', segment('', 'RAW/a.ts').replaceAll('\n', '\r')],
  ['a variant', '#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nRAW/a.m3u8\n'],
  ['a list of files', "ffconcat version 1.0\nfile 'RAW'\n"],
  ['single quotes', manifest("<SegmentTemplate duration='4' initialization='RAW/i.mp4' media='RAW/$Number$.mp4'/>")],
  ['CDATA', manifest('<BaseURL><![CDATA[RAW/a.mp4]]></BaseURL>')],
])('a playlist does not make ffmpeg connect by itself through %s', async (_how, playlist) => {
  let connections = 0;
  const target = createServer((socket) => {
    connections++;
    socket.destroy();
  });
  await once(target.listen(0, '127.0.0.1'), 'listening');
  const text = playlist.replaceAll('RAW', `tcp://127.0.0.1:${(target.address() as AddressInfo).port}`);
  let asked = 0;
  const host = await startHost((request, response) => {
    if (!request.url?.startsWith('/film')) return void response.writeHead(404).end();
    asked++;
    // The first chunk is too short to recognize the format.
    response.write(text.slice(0, 3), () => setTimeout(() => response.end(text.slice(3)), 20));
  });
  for (const isPlaylist of [true, false]) {
    const probe = await askFilm(await openFilm(`${host}/film.m3u8`, {}, { isPlaylist }), 'contents');
    expect(probe.status).toBe(502);
  }
  target.close();
  expect([asked > 1, connections]).toEqual([true, 0]);
});

/** Returns a short Matroska film with one text track, as a binary string. */
async function makeFilm(): Promise<string> {
  const [cues, film] = [join(home, 'cues.srt'), join(home, 'film.mkv')];
  await writeFile(cues, '1\n00:00:00,500 --> 00:00:01,000\nCafe noir\n');
  const inputs = ['-f', 'lavfi', '-i', 'sine=d=2', '-i', cues];
  execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', '-y', ...inputs, '-c:a', 'aac', '-c:s', 'webvtt', film]);
  return readFile(film, 'latin1');
}

test.each([
  ['in a legacy encoding', /Cafe noir/, 'Café noir'],
  ['that ffmpeg can not decode', /D_WEBVTT\/SUBTITLES/, 'S_HDMV/TEXTST'.padEnd(18, '\0')],
])('a film with a text track %s plays to its end', async (_what, plain, odd) => {
  const film = await makeFilm();
  expect(film).toMatch(plain);
  const address = await openFilm(await startHost((_, response) => response.end(film.replace(plain, odd), 'latin1')));
  const feed = await (await askFilm(address, 'feed', { audio: { stream: 0 } })).text();
  expect(feed.slice(feed.lastIndexOf('{'))).toBe('{"kind":"end","failed":false}');
});

test('when the connection breaks in the middle of a frame, only whole frames of an MP4 are passed on', async () => {
  const path = join(home, 'film.mp4');
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=d=4', '-c:v', 'libx264', '-pix_fmt', 'yuv420p'];
  execFileSync(findProgram('ffmpeg')!, ['-loglevel', 'error', ...picture, '-movflags', '+faststart', path]);
  const film = await readFile(path);
  const host = await startHost((_, response) => {
    response.writeHead(200, { 'content-length': film.length, 'accept-ranges': 'none' });
    response.write(film.subarray(0, film.length / 2), () => response.destroy());
  });
  const request = { video: { stream: 0, convert: false } };
  const feed = Buffer.from(await (await askFilm(await openFilm(`${host}/film.mp4`), 'feed', request)).arrayBuffer());
  const media: Buffer[] = [];
  for (let at = 0; at < feed.length; ) {
    const end = at + FEED_HEAD_BYTES + feed.readUInt32BE(at + 1);
    if (feed[at] === FEED_FRAME.media) media.push(feed.subarray(at + FEED_HEAD_BYTES, end));
    at = end;
  }
  const decode = ['-loglevel', 'error', '-i', '-', '-f', 'framecrc', '-'];
  const decoded = spawnSync(findProgram('ffmpeg')!, decode, { input: Buffer.concat(media), encoding: 'utf8' });
  expect(decoded.stderr).toBe('');
  expect(decoded.stdout.match(/^0,/gm)?.length).toBeGreaterThan(25);
});

test('reading the index stops when the host sends an endless response', async () => {
  const film = await makeFilm();
  const host = await startHost((request, response) => {
    if (request.headers.range === 'bytes=0-') response.end(film, 'latin1');
    else response.writeHead(206).write(Buffer.alloc(1024 * 1024));
  });
  const address = await openFilm(host);
  expect(await (await askFilm(address, 'cue-times')).json()).toEqual([null]);
  expect(await (await askFilm(address, 'traffic')).json()).not.toHaveProperty('failure');
});

test('only files in the downloads folder can be opened', async () => {
  const outside = join(home, 'private.txt');
  await Promise.all([
    writeFile(outside, 'private'),
    writeFile(join(home, 'downloads', 'film one.mp4'), '0123456789'),
    symlink(outside, join(home, 'downloads', 'link.mp4')),
  ]);
  const open = async (address: string, range?: string) => {
    const response = await fetch(await openFilm(address), range ? { headers: { range } } : {});
    return [response.status, await response.text()];
  };
  expect(await open('file:///downloads/film one.mp4', 'bytes=2-4')).toEqual([206, '234']);
  expect(await open('file:///downloads/film one.mp4', 'bytes=-3')).toEqual([206, '789']);
  for (const name of [outside, '/downloads/link.mp4', '/downloads/..%2Fprivate.txt', '/private.txt']) {
    expect(await open(`file://${name}`)).toEqual([502, '']);
  }
});
