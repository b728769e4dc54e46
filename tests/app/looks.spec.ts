import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test } from '../kinzo';
import { enterAsGuest, signIn } from '../pages/enter';
import { openTab, press } from '../pages/locators';
import { expectPlaying, pressControl, pressPlay, sourceRow } from '../pages/playerPage';
import { themeAccent as accent, chooseSetting, openSettings } from '../pages/settingsPage';

const NIMBO = 'rgb(0, 229, 255)';
const EMBER = 'rgb(251, 146, 60)';
const WINTER = 'rgb(239, 83, 80)';
const TOAST_MS = 5000;

const snowPicture = '[style*="image/svg+xml"][style*="repeat-y"]';
const snow = (page: Page) => page.locator(snowPicture);

const openThemes = (page: Page) => openSettings(page, 'General', 'Theme');

async function switchProfile(page: Page, name: string): Promise<void> {
  await openSettings(page, 'Account', 'Manage profiles');
  await press(page, new RegExp(`^Use ${name}`));
}

test('a theme belongs to its profile, and applies before the backend responds', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await account.request('POST', '/profiles', { name: 'Second' });
  await signIn(page, account, 'Main');
  await openSettings(page, 'Account');
  await chooseSetting(page, 'When Kinzo opens', 'Continue with the last profile');
  await openThemes(page);
  await expect(accent(page)).toHaveCSS('color', NIMBO);
  await press(page, /^Ember\./);
  await expect(accent(page)).toHaveCSS('color', EMBER);

  await press(page, /^Close$/);
  await switchProfile(page, 'Second');
  await expect(accent(page)).toHaveCSS('color', NIMBO);
  await switchProfile(page, 'Main');
  await expect(accent(page)).toHaveCSS('color', EMBER);

  await backend.planResponse({ path: '/*', status: 503, times: 1000 });
  await page.reload();
  await expect(accent(page)).toHaveCSS('color', EMBER);
});

test('the edge of a list covers what scrolls beneath it, and snow falls in front of it', async ({ page }) => {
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

test('a seasonal theme changes the colours and adds snow, is announced once, and can be turned off', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const { profileId } = account;
  const lastYears = { id: 'winter-before', state: 'off' };
  await account.request('POST', '/sync/settings', { profileId, settings: { seasonal: lastYears } });
  const sent = async () => {
    const { settings } = await account.request('GET', `/sync/settings?profileId=${profileId}`);
    return [settings.seasonSnow, settings.seasonal];
  };
  const today = new Date().toISOString().slice(0, 10);
  await backend.setAppInfo({ season: { id: 'winter-test', start: today, end: '2999-01-01' } });
  await disableTimeouts(page, TOAST_MS);
  await signIn(page, account);
  await expect(page.getByRole('alert')).toContainText('The Christmas theme is on for the holidays.');
  await page.getByRole('alert').click();
  await expect(page.getByRole('alert')).toHaveCount(0);
  await expect(accent(page)).toHaveCSS('color', WINTER);
  await expect(snow(page).first()).toBeVisible();

  await openThemes(page);
  await page.getByRole('switch', { name: 'Snow' }).click();
  await expect(snow(page)).toHaveCount(0);
  // Only the user's own choice is sent. The automatic one could replace an "off" from another device.
  await expect.poll(sent).toEqual([false, lastYears]);

  await press(page, /^Nimbo\./);
  await expect(accent(page)).toHaveCSS('color', NIMBO);
  await expect.poll(sent).toEqual([false, { id: 'winter-test', state: 'off' }]);
  await page.reload();
  await openThemes(page);
  const card = page.getByRole('button', { name: /^Christmas A cozy/ });
  await expect(card).toHaveAccessibleName('Christmas A cozy Christmas look for the holidays.');
  await expect(accent(page)).toHaveCSS('color', NIMBO);

  await card.click();
  await expect(accent(page)).toHaveCSS('color', WINTER);
  await expect(page.getByRole('alert')).toHaveCount(0);
});

test("forced colours apply to the tab bar's icons and background, and mark selected controls", async ({ page }) => {
  await page.emulateMedia({ forcedColors: 'active', colorScheme: 'light' });
  await enterAsGuest(page);
  const colors = await page.getByRole('tab', { name: 'Discover' }).evaluate((tab) => {
    const bar = tab.closest('[role="navigation"]')!;
    const [line, ground, text] = [tab.querySelector('path')!, bar, document.body].map((view) => getComputedStyle(view));
    return { icon: line!.stroke, ground: ground!.backgroundColor, text: text!.color };
  });
  expect(colors).toEqual({ icon: colors.text, ground: 'rgb(255, 255, 255)', text: 'rgb(0, 0, 0)' });
  const drawnName = page.getByRole('heading', { level: 1 }).locator('img').first();
  await expect(drawnName).toHaveCSS('background-color', 'rgb(0, 0, 0)');
  await page.getByRole('tab', { name: 'Library' }).click();
  for (const chosen of [page.getByRole('radio', { checked: true }), page.getByRole('tab', { selected: true })])
    await expect(chosen).toHaveCSS('outline-style', 'solid');

  await openTab(page, 'Home');
  await pressPlay(page, 'The Last Lamplighter');
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await expect(page.locator('video')).toHaveCSS('background-color', 'rgb(0, 0, 0)');
  await pressControl(page, /^Playback Speed/);
  await expect(page.getByRole('dialog')).toHaveCSS('background-color', 'rgb(255, 255, 255)');
});
