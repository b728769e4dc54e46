import type { Browser, Page } from '@playwright/test';
import { type AccountDevice, backendClient } from './backend';
import { signIn } from './enter';
import { expect, test } from './kinzo';

/** A device asks for news at most every ten seconds, and a title is sent two seconds after its edit. */
const AFTER_SYNC = { timeout: 25_000 };

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const listed = (page: Page, list: string) => page.getByRole('list', { name: list }).getByRole('listitem');

async function openLibrary(page: Page, account: AccountDevice): Promise<void> {
  await signIn(page, account);
  await page.goto('/dev.html?page=library');
  await expect(page.getByRole('heading', { name: 'Main' })).toBeVisible();
}

async function onTwoDevices(browser: Browser, baseURL: string, account: AccountDevice): Promise<[Page, Page]> {
  const open = async () => {
    const page = await (await browser.newContext({ baseURL })).newPage();
    await openLibrary(page, account);
    return page;
  };
  return Promise.all([open(), open()]);
}

async function act(page: Page, title: string, ...actions: string[]): Promise<void> {
  await page.getByRole('textbox', { name: 'Title' }).fill(title);
  for (const action of actions) await press(page, action);
}

test('what is saved and watched on one device is on the other in seconds, and what is taken off without a network stays away', async ({
  browser,
  baseURL,
  world,
}) => {
  test.slow();
  const backend = backendClient(world.backend);
  const [phone, tablet] = await onTwoDevices(browser, baseURL, await backend.createAccount());
  await act(phone, 'tt0000001', 'Add', 'Watch ten minutes');
  await expect(listed(tablet, 'Library')).toHaveText(['tt0000001'], AFTER_SYNC);
  await expect(listed(tablet, 'Continue watching')).toHaveText(['tt0000001 at 600'], AFTER_SYNC);

  await backend.planAnswer({ path: '/*', status: 503, times: 1000 });
  await act(phone, 'tt0000001', 'Remove', 'Take off the list');
  await phone.reload();
  await expect(phone.getByRole('heading', { name: 'Main' })).toBeVisible();
  await expect(listed(phone, 'Library')).toHaveCount(0);
  await backend.reset();
  await phone.reload();
  await expect(listed(tablet, 'Library')).toHaveCount(0, AFTER_SYNC);
  await expect(listed(tablet, 'Continue watching')).toHaveCount(0, AFTER_SYNC);
  await expect(listed(phone, 'Library')).toHaveCount(0);
  await expect(listed(phone, 'Continue watching')).toHaveCount(0);
  await Promise.all([phone.context().close(), tablet.context().close()]);
});

test('whoever makes an account takes along what they gathered as a guest, for this profile alone', async ({
  page,
  world,
}) => {
  await page.goto('/dev.html?page=library');
  await press(page, 'Continue without account');
  await act(page, 'tt0000002', 'Add', 'Watch ten minutes');
  const name = `guest${Date.now()}`;
  await act(page, name, 'Register');
  await expect(page.getByRole('heading', { name })).toBeVisible();
  await expect(listed(page, 'Library')).toHaveText(['tt0000002']);

  const backend = backendClient(world.backend);
  const elsewhere = await backend.signIn(`${name}@example.org`, 'Password1');
  const snapshot = async () => (await elsewhere.ask('GET', `/sync/snapshot?profileId=${elsewhere.profileId}`)).data;
  await expect
    .poll(async () => {
      const { library, history } = await snapshot();
      return [...library, ...history].map(({ imdbId }) => imdbId);
    })
    .toEqual(['tt0000002', 'tt0000002']);

  await elsewhere.ask('POST', '/profiles', { name: 'Ben', avatarImage: '', avatarColor: '', avatarIcon: '' });
  await press(page, 'Be Ben');
  await expect(page.getByRole('heading', { name: 'Ben' })).toBeVisible();
  await expect(listed(page, 'Library')).toHaveCount(0);
  await press(page, `Be ${name}`);
  await expect(listed(page, 'Library')).toHaveText(['tt0000002']);
});

test('once an episode is finished, wherever that was, the next one is ready on Home', async ({ page, world }) => {
  test.slow();
  const tablet = await backendClient(world.backend).createAccount();
  const { metas } = await (await fetch(`${world.samples}/cinemeta/catalog/series/top.json`)).json();
  const [{ id: imdbId, name: title }] = metas;
  const durationSeconds = 2700;
  const watchUntil = (currentTime: number) =>
    tablet.ask('POST', '/user/history', {
      ...{ imdbId, title, mediaType: 'series', profileId: tablet.profileId, season: 1, episode: 1 },
      ...{ currentTime, progressSeconds: currentTime, durationSeconds, clientUpdatedAt: new Date().toISOString() },
    });
  await watchUntil(900);
  await signIn(page, tablet);
  const card = page.getByRole('button', { name: new RegExp(`^${title}, .*S1 E`) });
  await expect(card).toHaveAccessibleName(/S1 E1 · 30m left/, AFTER_SYNC);
  await watchUntil(durationSeconds);
  await expect(card).toHaveAccessibleName(/S1 E2 · Ready to watch/, AFTER_SYNC);
});
