import { execFileSync } from 'node:child_process';
import { expect, test } from './films';
import { startCompanion } from './ownCompanion';
import { open, pictureTime, seek, teachClock, told } from './videoPage';

test.beforeEach(({ page }) => teachClock(page));

test('a film behind a header plays with it, and its refusal without it is told', async ({ page, films }) => {
  await open(page, films, 'exo', 'locked/film.mp4', { source: { headers: { 'X-Key': 'open' } } });
  await expect.poll(() => pictureTime(page)).toBeGreaterThan(0);
  await open(page, films, 'exo', 'locked/film.mp4');
  await expect.poll(() => told(page, 'onError')).toContain('"httpStatus":401');
});

for (const [engine, status] of [
  ['exo', 404],
  ['exo', 429],
  ['mpv', 403],
] as const) {
  test(`${engine} tells a ${status} with what the host said`, async ({ page, films }) => {
    await open(page, films, engine, `status/${status}`);
    await expect.poll(() => told(page, 'onError')).not.toBe('');
    const { error } = JSON.parse(await told(page, 'onError'));
    expect(error).toMatchObject({
      errorCode: 'ERROR_CODE_IO_BAD_HTTP_STATUS',
      causeMessage: `Response code: ${status}`,
      httpStatus: status,
      contentType: 'text/plain',
      retryAfterS: 7,
      bodySnippet: 'No',
    });
    expect(Object.values(error)).not.toContain(null);
  });
}

for (const [path, codec] of [
  ['film.mkv', 'audio/ac3'],
  ['hevc.mp4', 'video/hevc'],
] as const) {
  test(`exo names ${codec} as what it can't decode, for the other engine to take over`, async ({ page, films }) => {
    await open(page, films, 'exo', `films/${path}`);
    await expect.poll(() => told(page, 'onError')).toContain(`"failedMime":"${codec}"`);
  });
}

test('a host that stops sending leaves the film waiting, and the silence is told', async ({ page, films }) => {
  await open(page, films, 'exo', 'silent/film.mp4');
  await expect.poll(() => pictureTime(page)).toBeGreaterThan(0);
  await expect.poll(() => told(page, 'onBuffer'), { timeout: 15_000 }).toContain('true');
  await expect.poll(async () => JSON.parse(await told(page, 'onProgress')).lastByteAgoMs).toBeGreaterThan(2500);
  expect(JSON.parse(await told(page, 'onProgress')).dlBps).toBe(0);
  expect(await told(page, 'onError')).toBe('');
});

for (const engine of ['exo', 'mpv']) {
  test(`${engine} plays a film whose host never says how long it is`, async ({ page, films }) => {
    await open(page, films, engine, 'endless/film.webm');
    await expect.poll(() => pictureTime(page)).toBeGreaterThan(0.5);
  });
}

test('a page that goes away takes its ffmpeg with it', async ({ page, films }) => {
  const host = new URL(films.address).host;
  const working = () =>
    execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => /ff(mpeg|probe)/.test(line) && line.includes(host)).length;
  await open(page, films, 'mpv', 'silent/hevc.mp4');
  await expect.poll(working).toBe(1);
  await page.goto('about:blank');
  await expect.poll(working).toBe(0);
});

test('without ffmpeg the second engine says so, and the first still plays', async ({ page, films }) => {
  const own = await startCompanion({ KINZO_PORT: '0', FFMPEG: '/nowhere/ffmpeg' });
  await open(page, films, 'mpv', 'films/film.mp4', {}, own.address);
  await expect.poll(() => told(page, 'onError')).toContain('"errorCode":"MPV_UNAVAILABLE"');
  await open(page, films, 'exo', 'films/film.mp4', {}, own.address);
  await expect.poll(() => pictureTime(page)).toBeGreaterThan(0);
  await seek(page, 10);
  await expect.poll(() => pictureTime(page)).toBeGreaterThan(9.9);
  own.child.kill();
});
