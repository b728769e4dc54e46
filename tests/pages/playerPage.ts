import type { Page } from '@playwright/test';
import type { Device } from '../../src/dev/DevicePage';
import { expect, type World } from '../kinzo';
import { planSample } from '../samples';
import { button } from './locators';

declare const device: Device;

/** Long enough to render a sample film, which happens on the first request for it. */
const TIMEOUT = { timeout: 40_000 };

/** Sets the engine of a profile. Ends on Home. */
export async function chooseEngine(page: Page, engine: string, profileId = 'guest'): Promise<void> {
  await page.goto('/dev.html?page=device');
  await page.getByRole('heading', { name: 'Device' }).waitFor();
  await page.evaluate(
    ({ key, videoPlayerEngine }) => {
      const stored = JSON.parse(device.keyValueStore.getString(key) ?? '{}');
      return device.keyValueStore.set(key, JSON.stringify({ ...stored, videoPlayerEngine }));
    },
    { key: `settings_${profileId}`, videoPlayerEngine: engine },
  );
  await page.goto('/');
}

/** Opens a title from one of the first rows of Home. */
export const openTitle = (page: Page, name: string) =>
  button(page, new RegExp(`^${name}( \\d{4}|$)`))
    .first()
    .click();

/** Opens a title from Home and plays it. Ends in its source list, or in the player with automatic play. */
export async function pressPlay(page: Page, name: string): Promise<void> {
  await openTitle(page, name);
  await page.getByTestId('title-play-button').click();
}

export const sourceRow = (page: Page, words: string) =>
  page.getByTestId('source-row').filter({ hasText: words, visible: true });

/** Replaces the sample add-on's sources. Maps each source's title to a path on the samples host. */
export async function offerSources(world: World, sources: Record<string, string>): Promise<void> {
  const streams = Object.entries(sources).map(([title, path]) => ({ name: 'Test', title, url: world.samples + path }));
  await planSample(world, { path: '/cinemeta/stream/', body: { streams }, times: 100 });
}

/** The state of the video element, not of the controls. */
export const videoState = (page: Page) =>
  page.locator('video').evaluate((video: HTMLVideoElement & { webkitAudioDecodedByteCount: number }) => ({
    time: video.currentTime,
    paused: video.paused,
    rate: video.playbackRate,
    frames: video.getVideoPlaybackQuality().totalVideoFrames,
    hasSound: !video.muted && video.webkitAudioDecodedByteCount > 0,
  }));

/** Waits until new frames are shown, with audio and without the loading cover. */
export async function expectPlaying(page: Page): Promise<void> {
  let before = Number.POSITIVE_INFINITY;
  await expect(async () => {
    const { frames, paused, hasSound } = await videoState(page);
    const moved = frames > before;
    before = frames;
    expect({ moved, paused, hasSound }).toEqual({ moved: true, paused: false, hasSound: true });
  }).toPass({ ...TIMEOUT, intervals: [150] });
  await expect(page.getByRole('progressbar', { name: 'Opening stream' })).toBeHidden();
}

/** The controls hide after four seconds, unless the film is paused. */
export async function showControls(page: Page): Promise<void> {
  await page.mouse.move(200, 150);
  await page.mouse.move(205, 155);
}

export async function pressControl(page: Page, name: string | RegExp): Promise<void> {
  await expect(async () => {
    await showControls(page);
    await button(page, name).click({ trial: true, timeout: 3000 });
  }).toPass(TIMEOUT);
  // The click itself isn't retried: on a busy machine it may have worked despite a timeout.
  await showControls(page);
  await button(page, name).click();
}

export const seekTrack = (page: Page) => page.getByRole('slider', { name: 'Position' });

export async function shownSeconds(page: Page): Promise<number> {
  await showControls(page);
  return Number(await seekTrack(page).getAttribute('aria-valuenow'));
}

/** The screen position of a second on the seek track. */
export async function placeOnTrack(page: Page, second: number): Promise<{ x: number; y: number }> {
  const { x, y, width, height } = (await seekTrack(page).boundingBox())!;
  const duration = Number(await seekTrack(page).getAttribute('aria-valuemax'));
  return { x: Math.round(x + (width * (second + 0.5)) / duration), y: y + height / 2 };
}

export async function pauseAt(page: Page, second: number): Promise<void> {
  await showControls(page);
  if (!(await button(page, 'Play').isVisible())) await pressControl(page, 'Pause');
  const { x, y } = await placeOnTrack(page, second);
  await page.mouse.click(x, y);
  await expect.poll(() => shownSeconds(page)).toBe(second);
}
