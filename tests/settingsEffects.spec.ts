import type { Page } from '@playwright/test';
import { expect, test } from './kinzo';
import { button, expectPlaying, openTitle, pressPlay, sourceRow } from './playerPage';
import { chooseSetting, openSettings } from './settingsPage';
import { enterWith, planStreams } from './sourcesPage';

const FILM = 'The Last Lamplighter';

const flip = (page: Page, name: string) => page.getByRole('switch', { name, exact: true }).click();
const openHome = (page: Page) => page.getByRole('tab', { name: 'Home' }).click();

test('Home and the title page follow the General page', async ({ page, world }) => {
  const friends = button(page, /^Friends/);
  const ratings = button(page, /, rated \d/).getByText(/^\d\.\d$/);
  const blurred = button(page, /^S1 · E2,/).locator('[style*="blur("]');
  await enterWith(page, world, ['cinemeta']);
  await expect(friends).toBeVisible();
  await expect(ratings.first()).toBeAttached();
  await openTitle(page, 'Harbour Lights');
  await button(page, /^S1 · E2,/).scrollIntoViewIfNeeded();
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
  await button(page, /^S1 · E2,/).scrollIntoViewIfNeeded();
  await expect(blurred).toHaveCount(0);
});

test('the sources and the player follow the Playback and Downloads pages', async ({ page, world }) => {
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
  await planStreams(page, world, 'cinemeta', { body: { streams }, times: 100 });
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
