import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { findProgram } from '../../server/findProgram.mjs';
import { FILM_S } from '../hosts/films';
import { startCompanion } from '../hosts/ownCompanion';
import { expect, test } from '../kinzo';
import { pictureTime } from '../pages/pictureClock';
import { expectPlayingAfter, leave, open, reported, seek, setProps } from '../pages/videoPage';
import { planSample } from '../samples';

test.afterAll(({ player }) => leave(player));

test('a film that requires a header plays with it, and reports an error without it', async ({ player, films }) => {
  await open(player, films, 'exo', 'locked/film.mp4', { source: { headers: { 'X-Key': 'open' } } });
  await expectPlayingAfter(player);
  await open(player, films, 'exo', 'locked/film.mp4');
  await reported(player, 'onError', '"httpStatus":401');
});

for (const [engine, status] of [
  ['exo', 404],
  ['exo', 429],
  ['mpv', 403],
] as const) {
  test(`${engine} reports a ${status} with the host's message`, async ({ player, films }) => {
    await open(player, films, engine, `status/${status}`);
    const { error } = (await reported(player, 'onError')).payload;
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

for (const [path, format] of [
  ['film.mkv', 'audio/ac3'],
  ['hevc.mp4', 'video/hevc'],
  ['hevc.m3u8', 'video/hevc'],
] as const) {
  test(`exo reports that it can't decode ${format} in ${path}, so that the other engine can take over`, async ({
    player,
    films,
  }) => {
    await open(player, films, 'exo', `films/${path}`);
    await reported(player, 'onError', `"failedMime":"${format}"`);
  });
}

for (const [engine, playlist] of [
  ['exo', 'master.m3u8'],
  ['exo', 'film.mpd'],
  ['mpv', 'film.mpd'],
] as const) {
  test(`${engine} plays ${playlist} on if its subtitle is missing, and buffers as much`, async ({ player, films }) => {
    const props = await open(player, films, engine, `textless/${playlist}`);
    await expectPlayingAfter(player, 4);
    await setProps(player, props, { paused: true });
    await expect
      .poll(() => player.evaluate(() => document.querySelector('video')!.buffered.end(0)))
      .toBeGreaterThan(FILM_S - 1);
  });
}

test('after a missing subtitle, the previous one can be selected again', async ({ player, films }) => {
  const subtitles = ['films/cues.m3u8', 'status/404'].map(
    (path) => `#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID="s",NAME="${path}",URI="${films.address}/${path}"\n`,
  );
  const playlist = `#EXTM3U\n${subtitles.join('')}#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="avc1.64000c",SUBTITLES="s"\n${films.address}/films/video.m3u8\n`;
  const host = createServer((_request, response) => response.end(playlist)).listen(0, '127.0.0.1');
  await once(host, 'listening');
  const uri = `http://127.0.0.1:${(host.address() as AddressInfo).port}/master.m3u8`;
  const subtitle = (value: number) => ({ selectedTextTrack: { type: 'index', value } });
  const props = await open(player, films, 'exo', 'master.m3u8', { source: { uri }, ...subtitle(0) });
  await reported(player, 'onTimedText', 'Two');
  await setProps(player, props, subtitle(1));
  await reported(player, 'onTimedText', '{}');
  await setProps(player, props, subtitle(0));
  await seek(player, 12.4);
  await reported(player, 'onTimedText', 'Twelve');
  host.close();
});

test('missing video is reported even if the subtitles have the same path', async ({ player, films }) => {
  await open(player, films, 'exo', 'proxy?file=master.m3u8');
  await reported(player, 'onError', '"httpStatus":404');
});

test('a film that fails after a seek to a damaged segment keeps its position', async ({ player, oddFilms }) => {
  // Leaves time for progress events between the failure and its report.
  await player.route(/\/contents$/, (route) => void setTimeout(() => route.continue(), 1500));
  // This segment never arrives, so that the damaged one is only loaded after the seek.
  await player.route(/first-half1\.ts/, () => {});
  await player.route(/first-half2\.ts/, (route) => route.fulfill({ body: 'Expired' }));
  await open(player, oddFilms, 'exo', 'films/first-half.m3u8');
  await expectPlayingAfter(player);
  await seek(player, 25);
  await reported(player, 'onError', 'ERROR_CODE_DECODING_FAILED');
  expect((await reported(player, 'onProgress')).payload.currentTime).toBeGreaterThan(20);
  await player.unrouteAll();
});

test('a film waits when its host stops sending, and reports this', async ({ player, films }) => {
  await open(player, films, 'exo', 'silent/film.mp4');
  await expectPlayingAfter(player);
  await reported(player, 'onBuffer', 'true');
  await expect(async () => {
    const { lastByteAgoMs, dlBps } = (await reported(player, 'onProgress')).payload;
    expect(lastByteAgoMs).toBeGreaterThan(2500);
    expect(dlBps).toBe(0);
  }).toPass();
  await expect(player.getByRole('log')).not.toContainText('onError');
});

for (const [kind, playlist, info] of [
  ['live stream', 'live/test/index.m3u8', '"isLive":true'],
  ['film', 'films/test-card/index.m3u8', '"duration"'],
] as const) {
  test(`a ${kind} plays on while its segments fail`, async ({ player, films, world }) => {
    const source = { uri: `${world.samples}/${playlist}` };
    // A short buffer, so that segments are still missing when the host fails.
    await open(player, films, 'exo', '.m3u8', { source, bufferConfig: { maxBufferMs: 12_000 } });
    await reported(player, 'onLoad', info);
    const { currentTime } = (await reported(player, 'onProgress')).payload;
    await planSample(world, { path: '/films/test-card/', status: 500, times: 3 });
    await expect(async () => {
      expect((await reported(player, 'onProgress')).payload.currentTime).toBeGreaterThan(currentTime + 12);
    }).toPass({ timeout: 40_000 });
    await expect(player.getByRole('log')).not.toContainText('onError');
  });
}

test('the previous film is paused while the next one loads', async ({ player, films }) => {
  await open(player, films, 'mpv', 'films/film.mp4');
  await expectPlayingAfter(player);
  await open(player, films, 'mpv', 'mute/film.mp4');
  await reported(player, 'onBuffer', 'true');
  await expect(player.locator('video')).toHaveJSProperty('paused', true);
  await expect(player.locator('video')).toHaveJSProperty('ended', false);
});

for (const engine of ['exo', 'mpv']) {
  test(`${engine} plays a film whose host doesn't state its length`, async ({ player, films }) => {
    await open(player, films, engine, 'endless/film.webm');
    await expectPlayingAfter(player, 0.5);
  });
}

test('closing a page stops its ffmpeg process', async ({ player, films }, info) => {
  const own = await startCompanion({ KINZO_HOME: info.outputPath('home'), KINZO_PORT: '0' });
  const working = () =>
    execFileSync('ps', ['-A', '-o', 'ppid=,args='], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => Number.parseInt(line, 10) === own.child.pid && /ff(mpeg|probe)/.test(line)).length;
  await open(player, films, 'mpv', 'silent/hevc.mp4', {}, own.address);
  await expect.poll(working).toBe(1);
  await player.goto('about:blank');
  await expect.poll(working).toBe(0);
  own.child.kill();
});

test('without ffmpeg the second engine reports this, and the first one still plays', async ({
  player,
  films,
}, info) => {
  const own = await startCompanion({ KINZO_HOME: info.outputPath('home'), KINZO_PORT: '0', FFMPEG: '/nowhere/ffmpeg' });
  await open(player, films, 'mpv', 'films/film.mp4', {}, own.address);
  await reported(player, 'onError', '"errorCode":"MPV_UNAVAILABLE"');
  await open(player, films, 'exo', 'films/film.mp4');
  await expectPlayingAfter(player);
  await seek(player, 10);
  await expectPlayingAfter(player, 9.9);
  await player.goto('about:blank');
  own.child.kill();
});

test('a conversion that is too slow first lowers its resolution, and then fails', async ({ player, films }, info) => {
  const slow = info.outputPath('ffmpeg');
  const limit = 'for word; do shift; [ "$word" = -i ] && set -- "$@" -readrate 0.2; set -- "$@" "$word"; done';
  await writeFile(slow, `#!/bin/sh\n${limit}\nexec ${findProgram('ffmpeg')} "$@"\n`, { mode: 0o755 });
  const own = await startCompanion({ KINZO_HOME: info.outputPath('home'), KINZO_PORT: '0', FFMPEG: slow });
  await open(player, films, 'mpv', 'films/hevc.mp4', {}, own.address);
  await expectPlayingAfter(player);
  const height = () => player.locator('video').evaluate((video: HTMLVideoElement) => video.videoHeight);
  expect(await height()).toBe(180);
  await expect.poll(height, { timeout: 90_000 }).toBe(90);
  expect(await pictureTime(player)).toBeGreaterThan(1);
  await expect(player.getByRole('log')).toContainText('CONVERSION_TOO_SLOW', { timeout: 90_000 });
  await player.goto('about:blank');
  own.child.kill();
});

test('the last frame stays while the second engine reconnects, until the next one is shown', async ({
  player,
  films,
}) => {
  await open(player, films, 'mpv', 'plain/film.mp4');
  await expectPlayingAfter(player);
  await open(player, films, 'mpv', 'silent/film.mp4', { source: { startPositionSeconds: 15 } });
  const held = player.locator('video + canvas');
  await expect(held).toBeVisible();
  const brightest = await held.evaluate((canvas: HTMLCanvasElement) => {
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
    return data.reduce((most, value, index) => (index % 4 < 3 ? Math.max(most, value) : most), 0);
  });
  expect(brightest).toBeGreaterThan(50);
  await open(player, films, 'mpv', 'plain/film.mp4', { paused: true, source: { startPositionSeconds: 15 } });
  await expect(held).toBeHidden();
});
