import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../../server/findProgram.mjs';
import { hostFilms } from '../hosts/films';
import { expect, test, type World } from '../kinzo';
import { offerSources } from '../pages/playerPage';
import type { Browser } from './driver';
import { startFirefox } from './firefox';
import { startWebKit } from './webKit';

const FILM = 'The Quiet Machine';
const [SPACE, ARROW_RIGHT] = [' ', '\uE014'];
const TIMEOUT = { timeout: 40_000 };
// Browsers start slowly on a busy machine.
test.setTimeout(240_000);

/** Each browser with the programs it needs. */
const BROWSERS = {
  Firefox: {
    programs: ['firefox-esr'],
    start: ([firefox]: string[], profile: string) => startFirefox(firefox!, profile),
  },
  'Safari’s engine': {
    programs: ['webkit2gtk-driver', 'xvfb'],
    start: ([driver, xvfb]: string[], profile: string) => startWebKit(driver!, xvfb!, profile),
  },
};

/** Skips the test if the browser isn't installed. */
async function useBrowser(name: keyof typeof BROWSERS, use: (browser: Browser) => Promise<void>): Promise<void> {
  const { programs, start } = BROWSERS[name];
  const missing = programs.filter((program) => !findProgram(program));
  if (missing.length > 0) console.log(`Not tried in ${name}: ${missing.join(' and ')} is not installed.`);
  test.skip(missing.length > 0);
  const profile = await mkdtemp(join(tmpdir(), 'kinzo-browser-'));
  const browser = await start(
    programs.map((program) => findProgram(program)!),
    profile,
  );
  try {
    await use(browser);
  } finally {
    await browser.close();
    // Retries, since the browser's last processes may still be writing there.
    await rm(profile, { recursive: true, force: true, maxRetries: 10 });
  }
}

const press = (browser: Browser, words: string) => expect(() => browser.press(words)).toPass(TIMEOUT);
const expectText = (browser: Browser, text: string | RegExp) =>
  expect(async () => expect(await browser.evaluate(() => document.body.innerText)).toMatch(text)).toPass(TIMEOUT);
const filmTime = (browser: Browser) => browser.evaluate(() => document.querySelector('video')?.currentTime ?? 0);
/** Waits until playback has passed that second. */
const expectAfter = (browser: Browser, second: number) =>
  expect.poll(() => filmTime(browser), TIMEOUT).toBeGreaterThan(second);
/** Plays a film on the developer page for video, which lists the player's events. */
const openFilm = (browser: Browser, world: World, engine: string, props: object) =>
  browser.open(`${world.app}/dev.html?page=video&engine=${engine}&props=${encodeURIComponent(JSON.stringify(props))}`);

for (const name of ['Firefox', 'Safari’s engine'] as const) {
  test(`${name} starts, plays and seeks, survives a reload during the film, and goes back`, async ({ world }) => {
    await useBrowser(name, async (browser) => {
      await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
      await browser.open(world.app);
      await press(browser, 'Continue without account');
      await press(browser, FILM);
      await press(browser, 'Play');
      await press(browser, 'Test card');
      await expectAfter(browser, 1);
      await browser.type(SPACE);
      const paused = await filmTime(browser);
      await browser.type(ARROW_RIGHT);
      await expectAfter(browser, paused + 5);
      await browser.type(SPACE);
      await expectAfter(browser, paused + 12);

      await browser.reload();
      await expectText(browser, 'Continue Watching');
      await press(browser, 'More info');
      await expectText(browser, 'Directed by');
      await browser.goBack();
      await expectText(browser, 'Continue Watching');

      await press(browser, FILM);
      let resumedAt = 0;
      await expect.poll(async () => (resumedAt = await filmTime(browser)), TIMEOUT).toBeGreaterThan(0);
      // Checked at once, since the film could also get there by playing from its beginning.
      expect(resumedAt).toBeGreaterThan(paused + 5);
      await expectAfter(browser, paused + 12);
      await browser.open(world.samples);
      await browser.goBack();
      await expectText(browser, 'Continue Watching');
    });
  });
}

test('Safari’s engine doesn’t jump ahead after a seek back in a film that has loaded', async ({ world }) => {
  await useBrowser('Safari’s engine', async (browser) => {
    // Resumes near the end, so that the new data arrives in several chunks before it reaches the start of the old.
    const source = { uri: `${world.samples}/films/test-card/card.mp4`, startPositionSeconds: 100 };
    // Plays, since WebKitGTK itself sometimes crashes after a seek in a paused film.
    await openFilm(browser, world, 'mpv', { source });
    await expectText(browser, /"playableDuration":1(19|20).*Frame":true/);
    // Seeks to second 5, the page's default.
    await press(browser, 'Seek');
    await expectText(browser, /"currentTime":[1-8]?\d[.,].*"playableDuration":1(19|20)/);
  });
});

test('Firefox plays the MP3 audio of a Matroska file, and the part before late audio', async ({ world }) => {
  const folder = await mkdtemp(join(tmpdir(), 'kinzo-sound-'));
  const picture = '-f lavfi -i testsrc2=s=160x90:d=30';
  const formats = '-c:v libx264 -pix_fmt yuv420p -c:a';
  const recipes = {
    'mp3.mkv': `${picture} -f lavfi -i sine=d=30 ${formats} libmp3lame`,
    'late.mkv': `${picture} -itsoffset 8 -f lavfi -i sine=d=22 ${formats} aac`,
    'late-ac3.mkv': `${picture} -itsoffset 8 -f lavfi -i sine=d=22 ${formats} ac3`,
  };
  for (const [name, recipe] of Object.entries(recipes))
    await promisify(execFile)(findProgram('ffmpeg')!, [...recipe.split(' '), name], { cwd: folder });
  await hostFilms(folder, async ({ address }) => {
    await useBrowser('Firefox', async (browser) => {
      for (const [name, startPositionSeconds, engine = 'exo'] of [
        ['mp3.mkv'],
        ['late.mkv'],
        ['late.mkv', 3],
        ['late-ac3.mkv', 0, 'mpv'],
      ] as const) {
        await openFilm(browser, world, engine, { source: { uri: `${address}/films/${name}`, startPositionSeconds } });
        const hasSound = () =>
          browser.evaluate(
            () => document.querySelector<HTMLVideoElement & { mozHasAudio: boolean }>('video')?.mozHasAudio,
          );
        await expect.poll(hasSound, TIMEOUT).toBe(true);
        const begin = startPositionSeconds ?? 0;
        await expectAfter(browser, begin + 2);
        const played = await browser.evaluate(() => document.querySelector('video')!.played.start(0));
        // Playback must not skip ahead to the start of the audio, which is at 8 s.
        expect(Math.abs(played - begin)).toBeLessThan(3);
      }
    });
  });
  await rm(folder, { recursive: true });
});
