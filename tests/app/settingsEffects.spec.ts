import type { Page } from '@playwright/test';
import { BADGE_RULES } from '../../samples/badgeRules';
import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { button, described } from '../pages/locators';
import {
  expectPlaying,
  offerSources,
  openTitle,
  pauseAt,
  pressControl,
  pressPlay,
  sourceRow,
} from '../pages/playerPage';
import { chooseSetting, openSettings, settingsRow } from '../pages/settingsPage';
import { enterWith, planStreams } from '../pages/sourcesPage';

const FILM = 'The Last Lamplighter';

const flip = (page: Page, name: string) => page.getByRole('switch', { name, exact: true }).click();
const openHome = (page: Page) => page.getByRole('tab', { name: 'Home' }).click();

test('Home and the title page apply the General settings', async ({ page, world }) => {
  const friends = button(page, /^Friends/);
  const ratings = described(page, /^rated \d/).getByText(/^\d\.\d$/);
  const blurred = button(page, /^S1 · E2 /).locator('[style*="blur("]');
  await enterWith(page, world, ['cinemeta']);
  await expect(friends).toBeVisible();
  await expect(ratings.first()).toBeAttached();
  await openTitle(page, 'Harbour Lights');
  await button(page, /^S1 · E2 /).scrollIntoViewIfNeeded();
  await expect(blurred).not.toHaveCount(0);
  await page.goBack();

  await openSettings(page, 'General');
  for (const name of ['Friends button on Home', 'Show ratings on posters', 'Blur unwatched episode thumbnails'])
    await flip(page, name);
  await openHome(page);
  await expect(page.getByRole('heading', { name: 'Popular Movies' })).toBeVisible();
  await expect(friends).toHaveCount(0);
  await expect(ratings).toHaveCount(0);
  await openTitle(page, 'Harbour Lights');
  await button(page, /^S1 · E2 /).scrollIntoViewIfNeeded();
  await expect(blurred).toHaveCount(0);
});

test('the sources and the player apply the Playback and Downloads settings', async ({ page, world }) => {
  test.slow();
  const source = (name: string, gigabytes: number) => ({
    name,
    title: `${name} ${gigabytes} GB`,
    url: `${world.samples}/films/test-card/card.mp4?${gigabytes}`,
    behaviorHints: { videoSize: gigabytes * 2 ** 30 },
  });
  const streams = [source('Small 720p', 1), source('Large 2160p', 30), source('Middle 1080p', 4)];
  const downloads = page.getByRole('button', { name: /^Download/ });
  async function expectFirst(name: string): Promise<void> {
    await openHome(page);
    await pressPlay(page, FILM);
    const placeOf = async (words: string) => (await sourceRow(page, words).boundingBox())?.y ?? Number.NaN;
    await expect(async () => {
      expect(await placeOf(name)).toBeLessThanOrEqual(
        Math.min(...(await Promise.all(streams.map((stream) => placeOf(stream.name))))),
      );
    }).toPass();
  }
  async function backToSettings(category: string): Promise<void> {
    await button(page, 'Back').click();
    await button(page, 'Go back').click();
    await openSettings(page, category);
  }
  await planStreams(world, 'cinemeta', { body: { streams }, times: 100 });
  await enterWith(page, world, ['cinemeta']);
  await expectFirst('Large');
  await expect(downloads).toHaveCount(3);

  await backToSettings('Playback');
  await chooseSetting(page, 'Max file size', '8 GB');
  await openSettings(page, 'Downloads');
  await flip(page, 'Offline downloads');
  await expectFirst('Middle');
  await expect(downloads).toHaveCount(0);

  await backToSettings('Playback');
  await chooseSetting(page, 'Source ordering', 'Addon order');
  await expectFirst('Small');

  await backToSettings('Playback');
  await flip(page, 'Auto play');
  await openHome(page);
  await pressPlay(page, FILM);
  await expectPlaying(page);
});

test('the player applies the Audio and Subtitles settings', async ({ page, world }) => {
  test.slow();
  await offerSources(world, { Release: '/films/tt9910025/film.mkv' });
  await enterAsGuest(page);
  await openSettings(page, 'Audio and video');
  await chooseSetting(page, 'Preferred audio language', 'French');
  await settingsRow(page, 'Preferred audio language').click();
  await expect(page.getByRole('radio', { checked: true })).toBeInViewport();
  await button(page, 'Close').click();
  await chooseSetting(page, 'Player engine', 'MPV');
  await openSettings(page, 'Subtitles');
  await chooseSetting(page, 'Subtitle language', 'Korean');
  await chooseSetting(page, 'Second subtitle language', 'Spanish');
  await openHome(page);
  await pressPlay(page, 'The Quiet Machine');
  await sourceRow(page, 'Release').click();
  await expectPlaying(page);
  await pauseAt(page, 18);
  await expect(page.getByRole('img', { name: 'MPV' })).toBeVisible();
  await expect(page.getByTestId('subtitle-bottom')).toHaveText('Por eso hay tantas.');
  await pressControl(page, 'Audio');
  await expect(page.getByRole('radio', { name: /^French/ })).toBeChecked();
});

test('an episode skips its intro and has no subtitles if the settings say so', async ({ page }) => {
  test.slow();
  await enterAsGuest(page);
  await openSettings(page, 'Playback');
  for (const name of ['Auto play', 'Auto skip intro', 'Auto play next episode']) await flip(page, name);
  await openSettings(page, 'Subtitles');
  await chooseSetting(page, 'When a video starts', 'Off');
  await openHome(page);
  await openTitle(page, 'Static Bloom');
  await button(page, /^S1 · E1 /).click();
  await expectPlaying(page);
  const seen = await page.locator('video').elementHandle();
  // The intro ends at 9 s, and skipping it leaves a gap in the played ranges.
  await expect
    .poll(() => seen?.evaluate(({ played }: HTMLVideoElement) => Math.floor(played.start(played.length - 1))))
    .toBe(9);
  await pauseAt(page, 18);
  await expect(page.getByTestId('subtitle-bottom')).toBeHidden();
  await pauseAt(page, 168);
  await expect(page.getByText('S01E02: Test Pattern')).toBeVisible();
  await expect(page.getByText(/^Up Next in/)).toBeHidden();
  await expect(button(page, 'Play Now')).toBeVisible();
});

test('pasted badges show on the sources, and downloads need permission on mobile data', async ({ page, world }) => {
  await page.addInitScript(() => Object.defineProperty(navigator, 'connection', { value: { type: 'cellular' } }));
  await offerSources(world, { 'Card 2160p': '/films/test-card/card.mp4' });
  await enterAsGuest(page);
  await openSettings(page, 'Playback', 'Custom badges');
  await page.getByRole('textbox', { name: /^Paste a ruleset/ }).fill(JSON.stringify(BADGE_RULES));
  await button(page, 'Import Ruleset').click();
  await button(page, 'Close').click();
  await expect(button(page, /^Custom badges, \d+ active/)).toBeVisible();
  async function download(result: string): Promise<void> {
    await openHome(page);
    await pressPlay(page, 'The Quiet Machine');
    await expect(sourceRow(page, 'Card')).toContainText('Ultra HD');
    await sourceRow(page, 'Card').locator('..').getByRole('button', { name: 'Download', exact: true }).click();
    await expect(page.getByRole('heading', { name: result })).toBeVisible();
    for (const name of ['OK', 'Back', 'Go back']) await button(page, name).click();
  }
  await download('Wi-Fi only');
  await openSettings(page, 'Downloads');
  await flip(page, 'Download on Wi-Fi only');
  await download('Saving offline');
});
