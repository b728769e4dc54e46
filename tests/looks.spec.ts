import type { Page } from '@playwright/test';
import { backendClient } from './backend';
import { signIn } from './enter';
import { holdTimers } from './heldTimers';
import { expect, test } from './kinzo';

const NIMBO = 'rgb(0, 229, 255)';
const EMBER = 'rgb(251, 146, 60)';
const WINTER = 'rgb(239, 83, 80)';
const TOAST_MS = 5000;

const accent = (page: Page) => page.getByRole('img', { name: 'Accent' });
const snowPicture = '[style*="image/svg+xml"][style*="repeat-y"]';
const snow = (page: Page) => page.locator(snowPicture);

const openLooks = (page: Page, profileId: string) => page.goto(`/dev.html?page=looks&profile=${profileId}`);

test('a theme belongs to its profile and is there before the backend answers', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const { profile: second } = await account.ask('POST', '/profiles', { name: 'Second' });
  await signIn(page, account, 'Main');
  await openLooks(page, account.profileId);
  await expect(accent(page)).toHaveCSS('background-color', NIMBO);
  await page.getByRole('radio', { name: 'Ember' }).click();
  await expect(accent(page)).toHaveCSS('background-color', EMBER);

  await openLooks(page, second.id);
  await expect(accent(page)).toHaveCSS('background-color', NIMBO);
  await openLooks(page, account.profileId);
  await expect(accent(page)).toHaveCSS('background-color', EMBER);

  await backend.planAnswer({ path: '/*', status: 503, times: 1000 });
  await page.reload();
  await expect(accent(page)).toHaveCSS('background-color', EMBER);
});

test('the edge of a list hides what scrolls beneath it, and snow falls in front of it', async ({ page }) => {
  await page.goto('/dev.html?page=gallery&topic=winter');
  const list = page.getByLabel('Snowy list');
  await list.evaluate((element) => {
    element.scrollTop = 200;
  });
  const edge = list.locator('xpath=following-sibling::*[1]');
  await expect(edge).toHaveCSS('opacity', '1');
  await expect(edge.locator(snowPicture).first()).toBeAttached();
  const [fade, snowfall] = await edge.evaluate((strip) =>
    [...strip.children].map((layer) => Number(getComputedStyle(layer).zIndex)),
  );
  expect(snowfall).toBeGreaterThanOrEqual(fade ?? 0);
});

test('a season paints the app and lets it snow, says so once, and goes by choice', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const today = new Date().toISOString().slice(0, 10);
  await backend.setFacts({ season: { id: 'winter-test', start: today, end: '2999-01-01' } });
  await holdTimers(page, TOAST_MS);
  await signIn(page, account);
  await expect(page.getByRole('alert')).toContainText('The Christmas theme is on for the holidays.');
  await page.getByRole('alert').click();
  await expect(page.getByRole('alert')).toHaveCount(0);
  await openLooks(page, account.profileId);
  await expect(accent(page)).toHaveCSS('background-color', WINTER);
  await expect(snow(page).first()).toBeVisible();

  await page.getByRole('switch', { name: 'Snow' }).click();
  await expect(snow(page)).toHaveCount(0);

  await page.getByRole('radio', { name: 'Nimbo' }).click();
  await expect(accent(page)).toHaveCSS('background-color', NIMBO);
  await expect
    .poll(async () => (await account.ask('GET', `/sync/settings?profileId=${account.profileId}`)).settings?.seasonal)
    .toEqual({ id: 'winter-test', state: 'off' });
  await page.reload();
  const card = page.getByRole('button', { name: /^Christmas\. A cozy/ });
  await expect(card).toHaveAccessibleName('Christmas. A cozy Christmas look for the holidays.');
  await expect(accent(page)).toHaveCSS('background-color', NIMBO);

  await card.click();
  await expect(accent(page)).toHaveCSS('background-color', WINTER);
  await expect(page.getByRole('alert')).toHaveCount(0);
});
