import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { hostFilms, PITCH_HZ } from '../hosts/films';
import { expect, test } from '../kinzo';
import { addPictureClock, pictureTime } from '../pages/pictureClock';
import {
  expectPitch,
  expectPlayingAfter,
  hasBitmapSubtitle,
  leave,
  open,
  reported,
  seek,
  setProps,
} from '../pages/videoPage';

test.afterAll(({ player }) => leave(player));

/** The cue's two lines as the log shows them. */
const LINES = String.raw`Twelve\nor so`;

for (const [engine, path, cue] of [
  ['exo', 'films/film.mp4', null],
  ['exo', 'films/film.webm', null],
  ['exo', 'films/master.m3u8', LINES],
  ['exo', 'films/ttml.mpd', LINES],
  ['mpv', 'films/film.mkv', LINES],
  ['mpv', 'films/hevc.mp4', null],
  ['mpv', 'films/master.m3u8', LINES],
  ['mpv', 'films/film.mpd', LINES],
  ['mpv', 'films/ttml.mpd', null],
] as const) {
  test(`${engine} plays ${path} in both languages and from any position`, async ({ player, films }) => {
    const props = await open(player, films, engine, path, { selectedAudioTrack: { type: 'language', value: 'en' } });
    expect((await reported(player, 'onLoad')).payload.duration).toBeCloseTo(20, 1);
    await expectPlayingAfter(player, 0.2);
    await expectPitch(player, PITCH_HZ.eng);

    const tracks = {
      selectedAudioTrack: { type: 'index', value: 1 },
      selectedTextTrack: cue ? { type: 'index', value: 0 } : { type: 'disabled' },
    };
    await setProps(player, props, tracks);
    await expectPitch(player, PITCH_HZ.ger);

    // Paused, so that a busy machine has time to check the frame.
    await setProps(player, props, { ...tracks, paused: true });
    for (const [time, picture, words] of [
      [12.4, 12.25, cue],
      [11.65, 11.5, '{}'],
    ] as const) {
      await seek(player, time);
      await reported(player, 'onSeek', `{"seekTime":${time}}`);
      await expect.poll(() => pictureTime(player)).toBe(picture);
      if (cue) await reported(player, 'onTimedText', words ?? '');
    }
    await setProps(player, props, tracks);
    await expectPlayingAfter(player, 12.5);
    if (cue) await expect(player.getByRole('log')).toContainText(/Twelve.*"seekTime":11.65/);
  });
}

/** Expects frames to match the player's position again within 3 s of a seek or track change at `from`. */
async function expectFollowing(page: Page, from: number): Promise<void> {
  const followedAt = await page.evaluate(async (from) => {
    const video = document.querySelector('video')!;
    while (video.currentTime < from + 1 || Math.abs(video.currentTime - drawnTime()) > 0.5) {
      await new Promise(requestAnimationFrame);
    }
    return video.currentTime;
  }, from);
  expect(followedAt - from).toBeLessThan(3);
}

const playedTime = (page: Page) => page.evaluate(() => document.querySelector('video')!.currentTime);

for (const engine of ['exo', 'mpv']) {
  test(`${engine} continues the video after a change of the audio track, even if the next key frame is far away`, async ({
    player,
    films,
  }) => {
    const sound = (value: number) => ({ selectedAudioTrack: { type: 'index', value } });
    const props = await open(player, films, engine, 'films/rareKeyFrames.mkv', sound(1));
    await expectPlayingAfter(player, 2);
    const changedAt = await playedTime(player);
    await setProps(player, props, sound(0));
    await expectFollowing(player, changedAt);
    await expectPitch(player, PITCH_HZ.eng);
  });
}

test('a bitmap subtitle is rendered, and the video continues without it', async ({ player, films }) => {
  const subtitle = { selectedTextTrack: { type: 'index', value: 0 } };
  const props = await open(player, films, 'mpv', 'films/rareKeyFrames.mkv', subtitle);
  await expectPlayingAfter(player, 2);
  expect(await hasBitmapSubtitle(player)).toBe(true);
  const changedAt = await playedTime(player);
  await setProps(player, props, { selectedTextTrack: { type: 'disabled' } });
  await expectFollowing(player, changedAt);
  expect(await hasBitmapSubtitle(player)).toBe(false);
});

test('after a step back, the converted video does not stand still', async ({ player, films }) => {
  const subtitle = { selectedTextTrack: { type: 'index', value: 0 } };
  await open(player, films, 'mpv', 'films/rareKeyFrames.mkv', { ...subtitle, source: { startPositionSeconds: 9.9 } });
  await expectPlayingAfter(player, 9.9);
  await seek(player, 0.3);
  await reported(player, 'onSeek', '{"seekTime":0.3}');
  await expectFollowing(player, 0.3);
});

test('a film ends with its last frame, even if a bitmap subtitle lasts longer', async ({ player, films }) => {
  await open(player, films, 'mpv', 'films/rareKeyFrames.mkv', { selectedTextTrack: { type: 'index', value: 0 } });
  expect((await reported(player, 'onLoad')).payload.duration).toBeCloseTo(20, 1);
  await expectPlayingAfter(player);
  await seek(player, 17);
  await reported(player, 'onEnd');
});

for (const [engine, path] of [
  ['exo', 'films/film.mp4'],
  ['exo', 'films/master.m3u8'],
  ['mpv', 'films/film.mkv'],
] as const) {
  test(`${engine} reports the end of ${path}, also after a seek to it, and can play again from elsewhere`, async ({
    player,
    films,
  }) => {
    await open(player, films, engine, path);
    await expectPlayingAfter(player);
    await seek(player, 20);
    await reported(player, 'onEnd');
    await expect.poll(() => pictureTime(player)).toBeGreaterThanOrEqual(19.5);
    await seek(player, 5);
    // Until the seek is reported, frame and position are still those of the film's end.
    await reported(player, 'onSeek', '{"seekTime":5}');
    await expectFollowing(player, 5);
  });
}

test("reports a file's tracks, chapters, styled cues and cue times", async ({ player, films }) => {
  const source = { startPositionSeconds: 4 };
  await open(player, films, 'mpv', 'films/film.mkv', {
    source,
    paused: true,
    selectedTextTrack: { type: 'index', value: 1 },
  });
  expect((await reported(player, 'onTextTracks')).payload.textTracks).toMatchObject([
    { language: 'eng', selected: false, isForced: false, isBitmap: false },
    { language: 'ger', title: 'Schilder', selected: true, isForced: true },
  ]);
  expect((await reported(player, 'onChapters')).payload.chapters).toEqual([
    { title: 'Opening', start: expect.closeTo(0, 1) },
    { title: 'Story', start: expect.closeTo(5, 1) },
  ]);
  expect((await reported(player, 'onTimedText', 'Three')).payload).toEqual({
    text: 'Three',
    ass: expect.stringContaining(',{\\i1}Three{\\i0}'),
    assHeader: expect.stringContaining('PlayResY: 360'),
  });
  await open(player, films, 'exo', 'films/film.mkv');
  expect((await reported(player, 'onSubtitleCueTimes')).payload.tracks).toMatchObject([
    { index: 0, durations: [2000, 2500] },
    { index: 1, starts: [expect.closeTo(3000, -2), expect.closeTo(13_000, -2)] },
  ]);
});

test('a subtitle shows when playback starts in the middle of it, even if reading starts at a later key frame', async ({
  player,
  films,
  world,
}) => {
  for (const [address, path, startPositionSeconds, words] of [
    [films.address, 'films/film.mkv', 14.2, 'Twelve'],
    // In this file, the cue is stored before the key frame at which reading starts.
    [world.samples, 'films/tt9910025/film.mkv', 70.4, 'The light here'],
  ] as const) {
    await open(player, { ...films, address }, 'mpv', path, {
      source: { startPositionSeconds },
      paused: true,
      selectedTextTrack: { type: 'index', value: 0 },
    });
    await reported(player, 'onTimedText', words);
  }
});

test('many seeks in a row end at the last position', async ({ player, films }) => {
  await open(player, films, 'mpv', 'films/film.mkv');
  await expectPlayingAfter(player);
  await seek(player, ...Array.from({ length: 30 }, (_, index) => (index * 7) % 18), 8.5);
  await reported(player, 'onSeek', '{"seekTime":8.5}');
  // The frame of an earlier seek may be shown for a while. The condition excludes it, since those seeks went to whole
  // seconds.
  await player.waitForFunction(() => drawnTime() > 8.5 && drawnTime() < 12 && [0.25, 0.5].includes(drawnTime() % 1));
  await reported(player, 'onSeek', '{"seekTime":8.5}');
});

test('the browser still plays a film by itself if a busy page notices late that a seek has ended', async ({
  player,
  films,
}) => {
  await open(player, films, 'exo', 'films/film.mp4', { rate: 2 });
  await expectPlayingAfter(player);
  const address = await player.locator('video').evaluate((video: HTMLVideoElement) => {
    const beBusy = () => {
      const end = performance.now() + 1500;
      while (performance.now() < end);
    };
    video.addEventListener('seeking', beBusy, { once: true });
    return video.src;
  });
  await seek(player, 6);
  await expectPlayingAfter(player, 11);
  await expect(player.locator('video')).toHaveJSProperty('src', address);
});

for (const engine of ['exo', 'mpv']) {
  test(`a film longer than its stated duration doesn't end there on ${engine}`, async ({ player, films }, info) => {
    const film = await readFile(join(films.folder, 'film.webm'));
    // Sets the duration in the header, in milliseconds.
    film.writeDoubleBE(12_000, film.indexOf(Buffer.from([0x44, 0x89, 0x88])) + 3);
    await mkdir(info.outputDir, { recursive: true });
    await writeFile(info.outputPath('film.webm'), film);
    await hostFilms(info.outputDir, async (host) => {
      await open(player, host, engine, 'films/film.webm', { source: { startPositionSeconds: 9 } });
      expect((await reported(player, 'onLoad')).payload.duration).toBe(12);
      await expectPlayingAfter(player, 14);
      const { currentTime, seekableDuration } = (await reported(player, 'onProgress')).payload;
      // With less time left, the player would close the film.
      expect(seekableDuration - currentTime).toBeGreaterThan(1.5);
      await reported(player, 'onEnd');
    });
  });
}

test('a film that has ended stays there after another seek to its end', async ({ player, films }) => {
  await open(player, films, 'exo', 'films/film.mp4');
  await expectPlayingAfter(player);
  await seek(player, 25);
  await reported(player, 'onEnd');
  const isStill = await player.evaluate(async () => {
    const video = document.querySelector('video')!;
    const sent = new Promise((resolve) => video.addEventListener('seeked', resolve, { once: true }));
    video.currentTime = video.duration;
    await sent;
    return video.paused;
  });
  expect(isStill).toBe(true);
});

test('a film that opens in a hidden tab reports its first frame', async ({ browser, world, films }) => {
  const page = await browser.newPage({ baseURL: world.app });
  // Simulates a hidden tab, since Playwright's pages are always visible.
  await page.addInitScript(() => {
    Object.defineProperty(document, 'hidden', { value: true });
    HTMLVideoElement.prototype.requestVideoFrameCallback = () => 0;
  });
  await open(page, films, 'exo', 'films/film.mp4', { paused: true });
  await reported(page, 'onProgress', '"hasRenderedFrame":true');
  await page.close();
});

test('a film continues if the browser mistakes its beginning for the whole film', async ({ browser, world, films }) => {
  const page = await browser.newPage({ baseURL: world.app });
  // Simulates values that WebKitGTK sometimes reports for a file, but never for a media source.
  await page.addInitScript(() => {
    for (const [name, most] of Object.entries({ duration: 1, readyState: HTMLMediaElement.HAVE_CURRENT_DATA })) {
      const { get } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, name)!;
      Object.defineProperty(HTMLMediaElement.prototype, name, {
        get(this: HTMLMediaElement) {
          const value = get!.call(this);
          return this.src.startsWith('blob:') ? value : Math.min(most, value);
        },
      });
    }
  });
  await open(page, films, 'exo', 'films/film.mp4');
  await reported(page, 'onBuffer', '"isBuffering":false');
  await page.close();
});

test('night mode works without an audio output', async ({ browser, world, films }) => {
  const page = await browser.newPage({ baseURL: world.app });
  const errors: string[] = [];
  page.on('pageerror', ({ message }) => errors.push(message));
  await addPictureClock(page);
  // Firefox reports these values if there is no audio output.
  await page.addInitScript(() =>
    Object.defineProperties(AudioDestinationNode.prototype, {
      maxChannelCount: { value: 0 },
      channelCount: {
        set() {
          throw new DOMException('More than there are', 'IndexSizeError');
        },
      },
    }),
  );
  await open(page, films, 'exo', 'films/film.mp4', { nightMode: true });
  await expectPlayingAfter(page, 1);
  expect(errors).toEqual([]);
  await page.close();
});

test('in night mode a film plays, though a browser extension has taken its sound', async ({
  browser,
  world,
  films,
}) => {
  const page = await browser.newPage({ baseURL: world.app });
  await addPictureClock(page);
  await page.addInitScript(() => {
    const { createMediaElementSource } = AudioContext.prototype;
    AudioContext.prototype.createMediaElementSource = function (element) {
      const context = new AudioContext();
      createMediaElementSource.call(context, element).connect(context.destination);
      return createMediaElementSource.call(this, element);
    };
  });
  await open(page, films, 'exo', 'films/film.mp4', { nightMode: true });
  await expectPlayingAfter(page, 1);
  await page.close();
});

test('in night mode a film pauses when its headset disconnects, and Play resumes the audio', async ({
  browser,
  world,
  films,
}) => {
  const page = await browser.newPage({ baseURL: world.app });
  await addPictureClock(page);
  // Simulates a browser that suspends the audio context when the headset is gone.
  await page.addInitScript(() => {
    const { createMediaElementSource } = AudioContext.prototype;
    AudioContext.prototype.createMediaElementSource = function (element) {
      window.addEventListener('headsetgone', () => this.suspend());
      return createMediaElementSource.call(this, element);
    };
  });
  const props = await open(page, films, 'exo', 'films/film.mp4', { nightMode: true });
  await expectPlayingAfter(page, 1);
  await page.evaluate(() => window.dispatchEvent(new Event('headsetgone')));
  await reported(page, 'onPausedByDevice', '"paused":true');
  const pausedAt = await pictureTime(page);
  await setProps(page, props, { paused: true });
  await setProps(page, props, { paused: false });
  await expectPlayingAfter(page, pausedAt + 1);
  await page.close();
});

test('it also pauses without night mode, but continues automatically if there is another output', async ({
  player,
  films,
}) => {
  /** Simulates a lost audio output. The browser then stops the film with an error, even if there are other outputs. */
  const loseOutput = (others: string[]) =>
    player.evaluate((kinds) => {
      const video = document.querySelector('video')!;
      const error = { code: 3, message: 'PipelineStatus::AUDIO_RENDERER_ERROR: audio render error' };
      const enumerateDevices = async () => kinds.map((kind) => ({ kind }));
      Object.defineProperty(navigator.mediaDevices, 'enumerateDevices', {
        value: enumerateDevices,
        configurable: true,
      });
      Object.defineProperty(video, 'error', { value: error, configurable: true });
      video.dispatchEvent(new Event('error'));
      Reflect.deleteProperty(video, 'error');
    }, others);
  const opensAfter = (time: number) =>
    expect.poll(async () => (await reported(player, 'onLoad')).payload.currentTime).toBeGreaterThan(time);
  const props = await open(player, films, 'exo', 'films/master.m3u8');
  await expectPlayingAfter(player, 1.5);
  await loseOutput(['audioinput', 'audiooutput']);
  await opensAfter(1.5);
  await expectPlayingAfter(player, 4);
  await expect(player.getByRole('log').getByText(/^onPausedByDevice/)).toHaveCount(0);
  await loseOutput(['audioinput']);
  await reported(player, 'onPausedByDevice', '"paused":true');
  await setProps(player, props, { paused: true });
  await setProps(player, props, { paused: false });
  await opensAfter(4);
  await expectPlayingAfter(player, 4.5);
});
