import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { signIn } from '../pages/enter';
import { openSettings } from '../pages/settingsPage';

/** These tests take a while, since the history syncs at most every ten seconds. */

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });
const titleRows = (page: Page) =>
  page
    .getByRole('group')
    .filter({ has: page.getByRole('list') })
    .filter({ hasNot: page.getByRole('radio') });

async function openLibrary(page: Page, source: string): Promise<void> {
  await page.getByRole('tab', { name: 'Library' }).click();
  await page.getByRole('radio', { name: source }).click();
}

async function openTrackers(page: Page, account: AccountDevice): Promise<void> {
  await signIn(page, account);
  await openSettings(page, 'Connections');
}

/** Clicks a button that opens the tracker's site, and returns the new page. */
async function follow(page: Page, name: string | RegExp): Promise<Page> {
  const [site] = await Promise.all([page.waitForEvent('popup'), button(page, name).click()]);
  return site;
}

test('Simkl is linked by a code, offers once to import local titles, and leaves no data when unlinked', async ({
  page,
  world,
}) => {
  test.slow();
  const account = await backendClient(world.backend).createAccount();
  const saved = { imdbId: 'tt0000005', type: 'movie', title: 'Only here', addedAt: new Date().toISOString() };
  await account.request('POST', '/sync/library', { profileId: account.profileId, library: [saved] });
  await openTrackers(page, account);
  await button(page, 'Simkl, Not connected').click();
  await button(page, 'Connect Simkl').click();
  const code = await page.getByText(/^[A-Z\d]{5}$/).innerText();
  const site = await follow(page, /^Open .*\/pin$/);
  await site.getByLabel('Code').fill(code);
  await site.getByRole('button', { name: 'Allow' }).click();
  await expect(site.getByText('You can close this page')).toBeVisible();
  await site.close();

  const question = page.getByRole('dialog', { name: /^Bring Simkl up to date/ });
  await expect(question).toContainText('1 title on your watchlist is only in Kinzo.');
  await button(page, 'Not now').click();
  await expect(question).toBeHidden();
  await expect(page.getByText('Active')).toBeVisible();
  await expect(page.getByRole('listitem', { name: /^(Saved|Watched|Episodes|Hours)/ })).toHaveCount(6);
  await button(page, /^Bring Simkl up to date/).click();
  await expect(page.getByText('Sent. Simkl will show them within a few minutes.')).toBeVisible();
  await button(page, /^Sync now/).click();
  await openLibrary(page, 'Simkl');
  await expect(page.getByRole('group', { name: 'Plan to watch' })).toContainText('Only here');
  await openLibrary(page, 'Kinzo');
  const watchedElsewhere = page.getByRole('group', { name: 'Watched' });
  await expect(watchedElsewhere).toBeVisible();

  await page.reload();
  await openSettings(page, 'Connections');
  await expect(button(page, 'Simkl, Connected')).toBeVisible();
  await button(page, 'Simkl, Connected').click();
  await button(page, 'Disconnect Simkl').click();
  await button(page, 'Disconnect').last().click();
  await expect(button(page, 'Simkl, Not connected')).toBeVisible();
  await openLibrary(page, 'Simkl');
  await expect(titleRows(page)).toHaveCount(0);
  await openLibrary(page, 'Kinzo');
  await expect(button(page, /^Only here/)).toBeVisible();
  await expect(watchedElsewhere).toBeHidden();
});

test('Pindle is linked on its own page, says when it must be linked again, and can be paused', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await openTrackers(page, account);
  await button(page, 'Pindle, Not connected').click();
  const site = await follow(page, 'Connect Pindle');
  await expect(page.getByText('Approve Kinzo on Pindle')).toBeVisible();
  await site.getByRole('button', { name: 'Allow' }).click();
  await expect(page.getByText('Active')).toBeVisible();
  await openLibrary(page, 'Pindle');
  await expect(titleRows(page)).not.toHaveCount(0);

  const { data } = await account.request('GET', '/pindle/status');
  const importing = { success: true, data: { ...data, lastSyncAt: null } };
  const lists = { success: true, data: { connected: true, enabled: true, items: [] } };
  await backend.planResponse({ path: '/pindle/status', status: 200, times: 1000, body: importing });
  await backend.planResponse({ path: '/pindle/library', status: 200, times: 1000, body: lists });
  await backend.planResponse({ path: '/pindle/playing', status: 200, times: 1000, body: { success: true, data: {} } });
  await page.reload();
  await openLibrary(page, 'Pindle');
  await expect(page.getByRole('heading', { name: 'Loading your Pindle library' })).toBeVisible();
  for (const path of ['library', 'playing', 'status'])
    await backend.planResponse({ path: `/pindle/${path}`, times: 0 });
  await expect(titleRows(page)).not.toHaveCount(0);

  const body = { success: true, data: { ...data, needsReauth: true } };
  await backend.planResponse({ path: '/pindle/status', status: 200, times: 1000, body });
  await page.reload();
  await openLibrary(page, 'Pindle');
  await expect(page.getByRole('alert')).toHaveText('Reconnect Pindle to keep syncing.');
  await expect(titleRows(page)).not.toHaveCount(0);
  await backend.planResponse({ path: '/pindle/status', times: 0 });

  await openSettings(page, 'Connections', 'Pindle');
  await page.getByRole('switch', { name: 'Sync', exact: true }).click();
  await expect(page.getByText('Paused')).toBeVisible();
  await openLibrary(page, 'Pindle');
  await expect(page.getByRole('heading', { name: 'Paused' })).toBeVisible();
  await expect(titleRows(page)).toHaveCount(0);
});
