/*
 * Runs the add-ons page in a browser against a local host of twenty add-ons, ten of which stop
 * answering after they are installed.
 */
import type { Page } from '@playwright/test';
import { type AddonHost, startAddonHost } from './addonHost';
import { expect, test } from './kinzo';

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const lines = (page: Page) => page.getByRole('listitem');

let host: AddonHost;
test.beforeAll(async () => {
  host = await startAddonHost(20, 4);
});
test.afterAll(() => host.stop());

test('with half of twenty add-ons dead, the rows and hits of the others are there at once', async ({ page }) => {
  await page.goto('/dev.html?page=addons');
  await page.getByRole('textbox', { name: 'Text' }).fill(host.manifestUrls.join('\n'));
  await press(page, 'Install');
  await expect(lines(page)).toHaveCount(20);
  // The first ones, so that all the others wait behind them.
  host.silence((addon) => addon < 10);
  await press(page, 'Load rows');
  // The count is retried until it matches or times out, so the test fails if silent add-ons hold
  // up the rest.
  await expect(lines(page)).toHaveCount(40);
  await expect(lines(page).filter({ hasText: 'test.19:movie:c3, 10 titles' })).toBeVisible();
  // The same box held the manifest addresses; `fill` replaces them.
  await page.getByRole('textbox', { name: 'Text' }).fill('film');
  await press(page, 'Search');
  await expect(lines(page)).toHaveCount(400);
});
