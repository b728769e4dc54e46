import { randomBytes } from 'node:crypto';
import type { Page } from '@playwright/test';
import { startDownloadHost } from '../hosts/downloadHost';
import { expect } from '../kinzo';
import { addAddons } from '../pages/addonsPage';
import { card, removeByMenu, rowCards, sampleTitles, saveTitles } from '../pages/libraryPage';
import { button, openTab, press } from '../pages/locators';
import { openTitle } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';
import { test } from '../twoPeople';

const ADDED = 'Pip and the Cloud Whale';
const REMOVED = 'Mochi and the Moon Rabbits';
const KEPT = 'The Snow Globe Thief';
/** Starts with zero bytes, so that it isn't taken for an HTML page. */
const FILM = Buffer.concat([Buffer.alloc(8), randomBytes(3 * 1024 ** 2)]);
/** Long, since the download waits longer after each attempt that got the login page. */
const TIMEOUT = { timeout: 60_000 };

async function switchTo(page: Page, profile: string): Promise<void> {
  await openSettings(page, 'Account', 'Manage profiles');
  await press(page, new RegExp(`^Use ${profile}`));
}

test('while a login page replaces all responses, a kid’s profile stays locked and changes are kept, and later all are sent', async ({
  people,
  world,
}) => {
  test.slow();
  const host = await startDownloadHost(FILM);
  const { page, account, line } = await people.arrive('mia', {
    hasOneLine: true,
    viewport: { width: 412, height: 915 },
  });
  await addAddons(page, `${await line.leadTo(() => Number(new URL(host.manifestUrl).port))}/manifest.json`);
  await account.request('POST', '/profiles/pin', { pin: '1234' });
  const { profile: tim } = await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await saveTitles(account, await sampleTitles(world, REMOVED, KEPT), tim.id);
  await switchTo(page, 'Tim');
  await openTab(page, 'Library');
  await expect(card(page, KEPT)).toBeVisible();

  const [film] = await sampleTitles(world, ADDED);
  host.responses.set(film!.imdbId, 'held');
  await openTab(page, 'Home');
  await openTitle(page, ADDED);
  await page.getByTestId('title-play-button').click();
  await page
    .getByTestId('source-row')
    .filter({ hasText: 'Release' })
    .locator('..')
    .getByRole('button', { name: 'Download', exact: true })
    .click();
  await press(page, 'OK');
  await expect.poll(() => host.starts).toEqual([0]);
  await press(page, 'Back');
  await button(page, /Add to Library$/).waitFor();

  line.wantLogin();
  await press(page, /Add to Library$/);
  await button(page, /Remove from Library$/).waitFor();
  await page.goBack();
  await openTab(page, 'Library');
  await removeByMenu(page, new RegExp(`^${REMOVED}`), 'Remove from Library');
  await openSettings(page, 'Playback');
  const autoPlay = page.getByRole('switch', { name: 'Auto play', exact: true });
  await autoPlay.click();
  const isOn = await autoPlay.isChecked();
  await switchTo(page, 'Main');
  await expect(page.getByText("Couldn't check the parental PIN.")).toBeVisible();
  await press(page, 'OK');
  // Waits until each of these requests got the login page.
  for (const request of ['POST /sync/library', 'DELETE /user/library/', 'GET /sync/settings', 'GET /file/']) {
    await expect.poll(() => line.intercepted.some((one) => one.startsWith(request)), TIMEOUT).toBe(true);
  }
  await press(page, 'Back');
  await openTab(page, 'Library');
  await expect(rowCards(page, 'Plan to watch')).toHaveText([new RegExp(ADDED), new RegExp(KEPT)]);

  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(page.getByRole('group', { name: ADDED })).toContainText('Waiting for connection', TIMEOUT);
  await press(page, 'Go back');

  line.mend();
  host.release(film!.imdbId);
  const tablet = await account.addDevice();
  await expect
    .poll(async () => {
      const { library, settings } = (await tablet.request('GET', `/sync/snapshot?profileId=${tim.id}`)).data;
      return [library.map(({ title }: { title: string }) => title).sort(), settings.values?.autoPlay];
    }, TIMEOUT)
    .toEqual([[ADDED, KEPT], isOn]);
  await openSettings(page, 'Downloads', 'Manage downloads');
  await expect(page.getByRole('group', { name: ADDED })).toContainText('3 MB', TIMEOUT);
  expect(host.starts.map((start) => start > 0)).toEqual([false, true]);
  await press(page, 'Go back');
  await switchTo(page, 'Main');
  await expect(page.getByRole('dialog', { name: 'Enter parental PIN' })).toBeVisible();
  host.stop();
});
