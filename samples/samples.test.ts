/*
 * Sends requests to the whole app in memory, without a network port, and also tests the live
 * playlist and the film queue directly. Most tests share one app whose film store returns the same
 * ten-byte file for everything, so no film is rendered. A test that changes the state of that app,
 * such as by switching pictures off, has to reset it before it ends, because later tests use the
 * same app.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { createFilmQueue } from './films/filmQueue';
import { createFilmStore, type FilmStore } from './films/filmStore';
import { livePlaylist } from './films/routes';
import { libraryAt } from './library/library';
import { createSamples } from './samples';

const home = mkdtempSync(join(tmpdir(), 'kinzo-samples-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));
const file = join(home, 'film.mp4');
writeFileSync(file, '0123456789');
/**
 * Ignores which film is wanted. The range tests rely on the ten bytes, where each digit equals its
 * own position.
 */
const films: FilmStore = { film: async () => file, testCard: async () => file };
const app = createSamples({ hasTestControls: true, films });

/**
 * The path is the message of the assertion, so a failure shows which of several requests went
 * wrong.
 */
async function json(path: string) {
  const response = await app.request(path);
  expect(response.status, path).toBe(200);
  return response.json();
}

const post = (path: string, body: object) => app.request(path, { method: 'POST', body: JSON.stringify(body) });

test('a catalogue has pages without gaps, and filters by genre, year and search text', async () => {
  const page = async (extra: string) =>
    (await json(`/cinemeta/catalog/movie/top/${extra}.json`)).metas.map((meta: { name: string }) => meta.name);
  const first = await page('skip=0');
  // The second page starts where the first ended. Counting distinct names then shows that two
  // pages hold every film: a gap between them would make the set too small.
  const all = [...first, ...(await page(`skip=${first.length}`))];
  expect(new Set(all).size).toBe(libraryAt(Date.now()).filter((title) => title.type === 'movie').length);
  expect(await page('genre=Sci-Fi&skip=0')).toContain('Saltwater Sky');
  expect(await page('genre=Sci-Fi&skip=0')).not.toContain('Paper Moons');
  expect(await page('search=caf%C3%A9%20perp')).toEqual(['Café Perpetua']);
  // The year list takes its year in the `genre` parameter.
  expect((await json('/cinemeta/catalog/movie/year/genre=2019&skip=0.json')).metas).toHaveLength(1);
});

test('at any time, every running series has a released and a future episode', () => {
  // Takes 60 fixed moments a week apart, starting on 1 January 2026, so the result doesn't depend
  // on the day of the test run and covers more than a year.
  for (let week = 0; week < 60; week++) {
    const now = Date.UTC(2026, 0, 1) + week * 7 * 86_400_000;
    for (const title of libraryAt(now).filter((candidate) => candidate.status === 'Returning Series')) {
      const times = title.episodes.map((episode) => Date.parse(episode.released));
      expect(times.some((time) => time <= now) && times.some((time) => time > now), `${title.name} ${week}`).toBe(true);
    }
  }
});

test.each(['movie/tt9910001', 'series/tt9920001:1:1'])('%s plays from the preinstalled add-on', async (id) => {
  const { streams } = await json(`/cinemeta/stream/${id}.json`);
  const film = await app.request(streams[0].url);
  expect([film.status, film.headers.get('content-type')]).toEqual([200, 'video/mp4']);
});

test('an anime episode has the same streams under its Kitsu ID and its IMDb ID', async () => {
  const urls = async (id: string) =>
    (await json(`/reel/stream/series/${id}.json`)).streams.map((stream: { url?: string }) => stream.url);
  // Episode 13 under the Kitsu ID is episode 1 of season 2 under the IMDb ID.
  expect(await urls('kitsu:990007:13')).toEqual(await urls('tt9920007:2:1'));
  // An episode that doesn't exist gives an empty list with status 200, which `json` checks, and
  // not a 404.
  expect((await json('/reel/stream/series/tt9920007:9:9.json')).streams).toEqual([]);
});

// The file has the bytes 0 to 9. "-2" means the last two, so 8-9, and an end of 99 is cut to 9. A
// start of 10 is just past the end, so there is nothing to send and the status is 416.
test.each([
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
])('a film request for %s gets the status %i', async (range, status, body, contentRange) => {
  const response = await app.request('/films/tt9910001/any.mp4', { headers: { range } });
  expect([response.status, await response.text(), response.headers.get('content-range')]).toEqual([
    status,
    body,
    contentRange,
  ]);
});

test('a real video redirects to the real site, and a sample’s trailer plays here', async () => {
  const real = await app.request('/video-site/watch?v=abc_-123');
  // `app.request` doesn't follow redirects, so the real site is never contacted.
  expect([real.status, real.headers.get('location')]).toEqual([302, 'https://www.youtube.com/watch?v=abc_-123']);
  expect((await app.request('/video-site/watch?v=kz-9910001-1')).status).toBe(200);
});

test('without ffmpeg, a film request returns an error that names it', async () => {
  vi.stubEnv('FFMPEG', '/nowhere/ffmpeg');
  // A new, empty folder ensures that no finished film can be served in place of a new rendering,
  // which is what needs ffmpeg.
  const folder = mkdtempSync(join(home, 'films-'));
  const poor = createSamples({ hasTestControls: false, films: createFilmStore({ folder, pictures: folder }) });
  const response = await poor.request('/films/tt9910001/any.mp4');
  expect([response.status, await response.text()]).toEqual([501, expect.stringContaining('ffmpeg')]);
  vi.unstubAllEnvs();
});

test('a live playlist advances by one segment at a time and marks where films change', () => {
  const at = (seconds: number) => livePlaylist('slow', seconds * 1000)!.playlist.split('\n');
  const pieces = (lines: string[]) => lines.filter((line) => line.startsWith('/'));
  // Covers 720 seconds in steps of 6, the length of one segment, so each step must move the
  // playlist by exactly one.
  for (let seconds = 1_800_000_000; seconds < 1_800_000_720; seconds += 6) {
    const [now, next] = [at(seconds), at(seconds + 6)];
    // The next playlist without its newest segment must equal the present one without its oldest.
    // A player that reloads the list thus neither misses nor repeats a segment.
    expect(pieces(next).slice(0, -1)).toEqual(pieces(now).slice(1));
    // 000.ts is the first segment of a film. The marker must be there exactly when such a segment
    // is in the list, even in first place, hence >= 0 and not > 0.
    const meets = pieces(now).findIndex((piece) => piece.endsWith('/000.ts'));
    expect(now.includes('#EXT-X-DISCONTINUITY')).toBe(meets >= 0);
  }
});

test.each([
  ['rus', 'windows-1251', /-->.*\r\n[А-Яа-яё]/],
  // Not every version of Node decodes \x92 as an apostrophe.
  ['fre', 'windows-1252', /jusqu[’\x92]à/],
])('a subtitle in an old character set is encoded correctly: %s', async (language, characterSet, words) => {
  const { subtitles } = await json('/subtitles/subtitles/movie/tt9910003/filename=a%20b.mkv.json');
  const { url } = subtitles.find(({ lang }: { lang: string }) => lang === language);
  // Reads the raw bytes, because `text()` would decode them as UTF-8 and spoil the old character
  // set.
  const bytes = await (await app.request(url)).arrayBuffer();
  expect(new TextDecoder(characterSet).decode(bytes)).toMatch(words);
});

test('a test control changes only the next responses of its path', async () => {
  const path = '/cinemeta/manifest.json';
  // The path is a prefix: it also applies to /cinemeta/manifest.json, but not to /reel. After two
  // responses with 429, the third request is answered normally.
  await post('/test/next', { path: '/cinemeta', status: 429, headers: { 'retry-after': '3' }, times: 2 });
  expect((await app.request('/reel/manifest.json')).status).toBe(200);
  const limited = await app.request(path);
  expect([limited.status, limited.headers.get('retry-after')]).toEqual([429, '3']);
  expect((await app.request(path)).status).toBe(429);
  expect((await app.request(path)).status).toBe(200);

  const poster = '/artwork/poster/medium/tt9910001/img';
  expect((await app.request(poster)).headers.get('content-type')).toBe('image/webp');
  await post('/test/pictures', { on: false });
  expect((await app.request(poster)).status).toBe(404);
  // Switches the pictures on again, which the tests below and the next line need.
  await post('/test/reset', {});
  expect((await app.request(poster)).status).toBe(200);

  // Needs an app of its own, since the routes under /test/ are added or left out when the app is
  // created.
  const withoutTestControls = createSamples({ hasTestControls: false, films });
  expect((await withoutTestControls.request('/test/reset', { method: 'POST' })).status).toBe(404);
});

// In the second path, %2F is decoded only after the route has matched, so the ID becomes
// "../pictures/tt9910001". It contains a valid title ID and would lead back to an existing
// picture, so the 404 comes from the check for ".." and not from a missing file.
test.each(['/subtitle-files/tt9910001/999999/eng.srt', '/artwork/poster/medium/..%2Fpictures%2Ftt9910001/img'])(
  'a URL that no add-on returns is a 404: %s',
  async (path) => {
    expect((await app.request(path)).status).toBe(404);
  },
);

// The first case is cross-site but has a local origin, so it passes. Without any origin,
// "cross-site" alone is enough for a 403 on a film path, while "same-site" is not. A foreign
// origin or host is refused whatever the other headers say.
test.each([
  [{ origin: 'http://localhost:4100', 'sec-fetch-site': 'cross-site' }, 200],
  [{ 'sec-fetch-site': 'same-site' }, 200],
  [{ origin: 'https://evil.example' }, 403],
  [{ 'sec-fetch-site': 'cross-site' }, 403],
  [{ host: 'evil.example:4300' }, 403],
])('a film request with %j gets the status %i', async (headers, status) => {
  expect((await app.request('/films/test-card/a.mp4', { headers })).status).toBe(status);
});

test('films are rendered one at a time, aborted ones not at all, and a failure stops no other', async () => {
  const inTurn = createFilmQueue();
  const events: string[] = [];
  const making = (name: string) => async () => {
    events.push(`begin ${name}`);
    // Gives the other tasks a chance to begin. If the queue ran two at once, their events would
    // mix and the last assertion would fail.
    await new Promise((resolve) => setImmediate(resolve));
    events.push(`end ${name}`);
    if (name === 'broken') throw new Error(name);
    return name;
  };
  const left = new AbortController();
  const all = Promise.allSettled([
    inTurn(making('broken')),
    inTurn(making('left'), left.signal),
    inTurn(making('last')),
  ]);
  // Runs before the first task has ended, so "left" is still waiting. It must be rejected without
  // ever beginning.
  left.abort();
  expect((await all).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled']);
  expect(events).toEqual(['begin broken', 'end broken', 'begin last', 'end last']);
});
