import { PITCH_HZ } from '../hosts/films';
import { expect, test } from '../kinzo';
import { playThrough, ViewFailed } from '../pages/videoChecks';
import { expectPitch, expectPlayingAfter, leave, open, reported, seek, setProps } from '../pages/videoPage';

test.afterAll(({ player }) => leave(player));

/** The player engines that are used: "exo, mpv" means that mpv takes over after exo has failed. */
for (const [name, engines, way = 'films'] of [
  ['ac3-default.mp4', 'exo, mpv'],
  ['pcm.mov', 'exo, mpv'],
  ['dts.m3u8', 'exo, mpv'],
  ['ac3.m3u8', 'exo, mpv'],
  ['unnamed-sound.m3u8', 'exo, mpv'],
  ['hevc.m3u8', 'exo, mpv'],
  ['cut-anywhere.m3u8', 'exo, mpv'],
  ['mpeg2.m3u8', 'exo, mpv'],
  ['listed.mpd', 'mpv'],
  ['fmp4.m3u8', 'mpv'],
  ['locked.m3u8', 'mpv'],
  ['two-clocks.m3u8', 'mpv'],
  ['open-gop.mkv', 'exo, mpv'],
  ['h264.ts', 'exo'],
  ['intra-refresh.ts', 'exo'],
  ['intra-refresh.m3u8', 'exo, mpv'],
  ['hevc.ts', 'exo, mpv'],
  ['offset.mkv', 'exo'],
  ['offset.mp4', 'exo'],
  ['odd-height.mp4', 'exo, mpv'],
  ['no-duration.mkv', 'exo, mpv'],
  ['late-sound.mkv', 'exo'],
  ['late-sound.mkv', 'mpv'],
  ['sound-gap.mkv', 'mpv'],
  ['large.mp4', 'exo', 'whole'],
  ['large.mp4', 'exo', 'shy'],
  ['large.mp4', 'exo', 'single'],
  ['large.mp4', 'mpv', 'single'],
  ['index-last.mp4', 'exo', 'whole'],
  ['index-last.mp4', 'mpv', 'whole'],
  ['offset.mkv', 'exo', 'whole'],
  ['h264.ts', 'mpv', 'whole'],
] as const) {
  test(`${way}/${name} resumes, seeks and starts with audio on ${engines}`, async ({ player, oddFilms }) => {
    const playOn = (engine: string) => playThrough(player, oddFilms, engine, `${way}/${name}`);
    if (engines === 'exo, mpv') {
      const outcome = await playOn('exo').catch((error: unknown) => error);
      if (!(outcome instanceof ViewFailed)) throw outcome ?? new Error('The first engine has played it');
      await reported(player, 'onError', '"changesEngine":true');
    }
    await playOn(engines.slice(-3));
  });
}

test('a film continues after the end of its audio', async ({ player, oddFilms }) => {
  await open(player, oddFilms, 'mpv', 'films/short-sound.mkv', { source: { startPositionSeconds: 37 } });
  await expectPlayingAfter(player, 39);
});

test('a channel does not stand still until its first key frame', async ({ player, oddFilms }) => {
  const source = { isListedAsChannel: true };
  await open(player, oddFilms, 'mpv', 'endless/late-picture.ts', { source, paused: true });
  await reported(player, 'onLoad', '"isLive":true');
  const video = player.locator('video');
  await expect.poll(() => video.evaluate((element: HTMLVideoElement) => element.currentTime)).toBeGreaterThan(4);
});

test('sound without a picture counts as shown', async ({ player, oddFilms }) => {
  await open(player, oddFilms, 'mpv', 'films/sound.m4a');
  await reported(player, 'onProgress', '"hasRenderedFrame":true');
});

test('an HLS film whose audio begins 2 seconds late opens, and stays in sync', async ({ player, oddFilms }) => {
  await open(player, oddFilms, 'exo', 'films/late-sound.m3u8', { paused: true });
  const { payload } = await reported(player, 'onLoad');
  expect(payload.currentTime, 'a party waits for the start').toBeLessThan(0.5);
  // Only what has both video and audio counts as buffered.
  const start = await player.locator('video').evaluate((video: HTMLVideoElement) => video.buffered.start(0));
  expect(start).toBeCloseTo(2, 0);
});

test('a resumed HLS film can go back, even if its data arrives before it has moved to its position', async ({
  player,
  films,
}) => {
  await open(player, films, 'exo', 'films/master.m3u8');
  await reported(player, 'onLoad');
  // Shaka Player moves the film on this event.
  await player.evaluate(() => {
    const delay = (event: Event) => {
      event.stopPropagation();
      setTimeout(() => event.target!.dispatchEvent(new Event(event.type)), 1000);
    };
    addEventListener('loadedmetadata', delay, { capture: true, once: true });
  });
  await open(player, films, 'exo', 'films/master.m3u8', { source: { startPositionSeconds: 15 }, paused: true });
  await reported(player, 'onLoad');
  await seek(player, 3);
  await expect(player.locator('video')).toHaveJSProperty('currentTime', 3);
});

test('the reported audio track is the one that plays', async ({ player, oddFilms }) => {
  for (const [index, pitch] of [PITCH_HZ.eng, PITCH_HZ.ger].entries()) {
    await open(player, oddFilms, 'exo', 'films/second-default.mp4', {
      selectedAudioTrack: { type: 'index', value: index },
    });
    await reported(player, 'onLoad');
    expect((await reported(player, 'onAudioTracks')).payload.audioTracks[index].selected).toBe(true);
    await expectPitch(player, pitch);
  }
});

for (const engine of ['exo', 'mpv']) {
  test(`${engine} ends a complete film at its duration, and fails if it is cut short`, async ({ player, oddFilms }) => {
    await open(player, oddFilms, engine, 'films/offset.mkv', { source: { startPositionSeconds: 59.5 } });
    const { duration } = (await reported(player, 'onLoad')).payload;
    await expect(player.locator('video')).toHaveJSProperty('ended', true);
    await expect
      .poll(async () => (await reported(player, 'onProgress')).payload.currentTime)
      .toBeGreaterThanOrEqual(duration);

    await open(player, oddFilms, engine, 'films/cut-short.mkv', { source: { startPositionSeconds: 28.5 } });
    await reported(player, 'onError', '"category":"unknown"');
    expect((await reported(player, 'onProgress')).payload.currentTime).toBeLessThan(35);
  });
}

test('a converted film ends, though its last segment begins after its stated end', async ({ player, oddFilms }) => {
  await open(player, oddFilms, 'exo', 'films/converted.m3u8', { source: { startPositionSeconds: 8 } });
  await reported(player, 'onEnd');
});

test("a film cut off by its host hasn't ended, even if only the catalogue knows its duration", async ({
  player,
  oddFilms,
}) => {
  const source = { startPositionSeconds: 25, isListedAsFilm: true, minSeconds: 50 };
  await open(player, oddFilms, 'mpv', 'cut/h264.ts', { source });
  await reported(player, 'onError', 'before the end');
  await expect(player.getByRole('log').getByText(/^onEnd/)).toHaveCount(0);
});

test("a recording streamed like a channel ends, and doesn't restart", async ({ player, oddFilms }) => {
  await open(player, oddFilms, 'mpv', 'endless/h264.ts', { rate: 8 });
  await reported(player, 'onLoad', '"isLive":true');
  await reported(player, 'onEnd');
  await expect(player.getByRole('log').getByText(/^onError/)).toHaveCount(0);
});

for (const [who, path, minSeconds] of [
  ['a film of which its host states no length', 'endless/h264.ts', 50],
  ['a film that is shorter than listed and states no length, though its host does,', 'films/no-duration.mkv', 100],
] as const) {
  test(`${who} ends once`, async ({ player, oddFilms }) => {
    const source = { startPositionSeconds: 57, isListedAsFilm: true, minSeconds };
    await open(player, oddFilms, 'mpv', path, { source });
    await reported(player, 'onEnd');
    await expect(player.locator('video')).toHaveJSProperty('ended', true);
    await expect(player.getByRole('log').getByText(/^onError/)).toHaveCount(0);
  });
}

test('a live event counts as live, even if it is listed as a film', async ({ player, oddFilms }) => {
  await open(player, oddFilms, 'mpv', 'live/h264.ts', { source: { startPositionSeconds: 30, isListedAsFilm: true } });
  await reported(player, 'onLoad', '"isLive":true');
});

test('a live channel continues at the start of its new data after a change of the audio track', async ({
  player,
  oddFilms,
}) => {
  const time = () => player.locator('video').evaluate((video: HTMLVideoElement) => video.currentTime);
  const sound = (value: number) => ({ selectedAudioTrack: { type: 'index', value } });
  const props = await open(player, oddFilms, 'mpv', 'endless/two-sounds.ts', sound(0));
  await expect.poll(time).toBeGreaterThan(3);
  // Paused, so that a busy machine has time to read the position.
  await setProps(player, props, { ...sound(1), paused: true });
  await expect.poll(time).toBeLessThan(1);
  await setProps(player, props, sound(1));
  await expect.poll(time).toBeGreaterThan(1);
});
