import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../../server/findProgram.mjs';
import { expect, test } from '../kinzo';
import { offerSources } from '../pages/playerPage';
import type { Browser } from './driver';
import { startFirefox } from './firefox';
import { startWebKit } from './webKit';

const FILM = 'The Quiet Machine';
const [SPACE, ARROW_RIGHT] = [' ', '\uE014'];
const PATIENCE = { timeout: 40_000 };
// Browsers of their own start slowly where others are busy.
test.setTimeout(120_000);

/** Each with the programs that it takes. */
const BROWSERS: Record<
  string,
  { programs: string[]; start: (programs: string[], profile: string) => Promise<Browser> }
> = {
  Firefox: { programs: ['firefox-esr'], start: ([firefox], profile) => startFirefox(firefox!, profile) },
  'Safari’s engine': {
    programs: ['webkit2gtk-driver', 'xvfb'],
    start: ([driver, xvfb], profile) => startWebKit(driver!, xvfb!, profile),
  },
};

const press = (browser: Browser, words: string) => expect(() => browser.press(words)).toPass(PATIENCE);
const expectText = (browser: Browser, text: string) =>
  expect.poll(() => browser.evaluate(() => document.body.innerText), PATIENCE).toContain(text);
/** Waits until the film has gone past that second. */
const expectAfter = (browser: Browser, second: number) =>
  expect.poll(() => filmTime(browser), PATIENCE).toBeGreaterThan(second);
const filmTime = (browser: Browser) => browser.evaluate(() => document.querySelector('video')?.currentTime ?? 0);

for (const [name, { programs, start }] of Object.entries(BROWSERS)) {
  test(`${name} starts, plays and seeks, survives a reload during the film, and goes back`, async ({ world }) => {
    const found = programs.map((program) => findProgram(program));
    const missing = programs.filter((_, index) => !found[index]);
    if (missing.length > 0) console.log(`Not tried in ${name}: ${missing.join(' and ')} is not installed.`);
    test.skip(missing.length > 0);
    const profile = await mkdtemp(join(tmpdir(), 'kinzo-browser-'));
    const browser = await start(found as string[], profile);
    try {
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
    } finally {
      await browser.close();
      // Its last processes may still be writing there.
      await rm(profile, { recursive: true, force: true, maxRetries: 10 });
    }
  });
}
