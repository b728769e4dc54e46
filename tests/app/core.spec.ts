import type { Page } from '@playwright/test';
import type { Device } from '../../src/dev/DevicePage';
import { type AccountDevice, backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { comeBack, enterAsGuest, signIn as signInToHome } from '../pages/enter';
import { restartInLibrary, rowCards, saveFromHome } from '../pages/libraryPage';
import { described, field, heading, openTab, press } from '../pages/locators';
import { expectPlaying, pressControl, pressPlay, sourceRow } from '../pages/playerPage';
import { accountCard, openSettings, settingsRow } from '../pages/settingsPage';

declare const device: Device;

const autoPlay = (page: Page) => page.getByRole('switch', { name: 'Auto play', exact: true });
const library = (page: Page) => rowCards(page, 'Plan to watch');

async function restartInSettings(page: Page, ...labels: string[]): Promise<void> {
  await page.goto('/');
  await openSettings(page, ...labels);
}

async function signIn(page: Page, account: AccountDevice): Promise<void> {
  await signInToHome(page, account);
  await openSettings(page, 'Playback');
}

async function save(account: AccountDevice, imdbId: string): Promise<void> {
  const film = { imdbId, type: 'movie', title: imdbId, addedAt: new Date().toISOString() };
  await account.request('POST', '/sync/library', { profileId: account.profileId, library: [film] });
}

test("with the backend down the account's data is available, and changes arrive once it is back", async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await save(account, 'tt0000001');
  await signIn(page, account);
  await autoPlay(page).click();
  await expect
    .poll(
      async () => (await account.request('GET', `/sync/settings?profileId=${account.profileId}`)).settings?.autoPlay,
    )
    .toBe(true);
  await restartInLibrary(page);
  await expect(library(page)).toHaveText([/tt0000001/]);

  await backend.planResponse({ path: '/*', status: 503, times: 1000 });
  await restartInSettings(page);
  await expect(accountCard(page, account.user.username)).toBeVisible();
  await settingsRow(page, 'Playback').click();
  await expect(autoPlay(page)).toBeChecked();
  await expect.poll(backend.requests).toContainEqual(expect.objectContaining({ path: '/auth/refresh', status: 503 }));
  await restartInLibrary(page);
  await expect(library(page)).toHaveText([/tt0000001/]);
  await backend.reset();
  await save(account, 'tt0000002');
  await expect(library(page)).toHaveText([/tt0000002/, /tt0000001/]);
});

test('a start sends each request to the backend only once', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await signIn(page, await backend.createAccount());
  const requested = async () => (await backend.requests()).map(({ method, path }) => `${method} ${path}`);
  // The last request that the app sends to load the library.
  const last = 'GET /user/continue-watching/dismissals';
  await expect.poll(requested).toContain(last);
  await page.goto('about:blank');
  await backend.reset();
  await page.goto('/');
  const each = ['/user/profile', '/profiles', '/profiles/pin', '/sync/settings', '/sync/addons', '/sync/revisions'];
  await expect.poll(requested).toEqual(expect.arrayContaining([...each.map((path) => `GET ${path}`), last]));
  const all = await requested();
  expect(all.filter((one, index) => one.startsWith('GET') && all.indexOf(one) !== index)).toEqual([]);
});

test('a film continues after its session was revoked, and closing it leads to sign-in', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await signInToHome(page, account);
  await pressPlay(page, 'Kingdom of Embers');
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await backend.endSessions(account.email);
  await pressControl(page, 'Pause');
  await expect.poll(backend.requests).toContainEqual(expect.objectContaining({ path: '/auth/refresh', status: 401 }));
  await pressControl(page, 'Play');
  await expectPlaying(page);
  await pressControl(page, 'Close player');
  await expect(page.getByRole('alert')).toHaveText('Session ended, please sign in again');
});

test('a revoked session leaves no data for the next user', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await save(account, 'tt0000001');
  await signIn(page, account);
  await backend.reset();
  await restartInLibrary(page);
  await expect(library(page)).toHaveCount(1);
  // Waits for this request. If it was sent after `endSessions`, it would end the app's session at once.
  await expect.poll(backend.requests).toContainEqual(expect.objectContaining({ path: '/user/profile', status: 200 }));
  await backend.endSessions(account.email);
  await openTab(page, 'Home');
  await saveFromHome(page, 'The Quiet Machine');
  await expect.poll(backend.requests).toContainEqual(expect.objectContaining({ path: '/auth/refresh', status: 401 }));
  // The app stays usable until the user returns to the page.
  await openSettings(page);
  await expect(accountCard(page, account.user.username)).toBeVisible();
  await settingsRow(page, 'Account').click();
  await press(page, 'Clear watch history');
  await expect(page.getByRole('dialog')).toBeVisible();
  await comeBack(page);
  await expect(field(page, 'Email')).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(page.getByRole('alert')).toHaveText('Session ended, please sign in again');
  await press(page, 'Continue without account');
  await press(page.getByRole('dialog', { name: /^Continue and lose changes\?/ }), 'Continue');
  await openTab(page, 'Library');
  await expect(heading(page, 'No items here')).toBeVisible();

  await page.goto('/dev.html?page=device');
  await expect(heading(page, 'Device')).toBeVisible();
  const texts = await page.evaluate(() =>
    device.keyValueStore.keys().map((key) => `${key}: ${device.keyValueStore.getString(key)}`),
  );
  const left = texts.filter((text) =>
    [account.profileId, account.email, 'tt0000001'].some((one) => text.includes(one)),
  );
  // Two entries remain: the profile's theme, for its next sign-in, and the account's list of profiles, whose downloads
  // stay on the device.
  expect(left.sort()).toEqual([
    expect.stringMatching(/^kinzo\.theme\./),
    expect.stringMatching(/^profileIdsByAccount: [^:]*:\["[^"]*"\]}$/),
  ]);
});

test("a guest's settings survive a restart and are copied into a new account", async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await enterAsGuest(page);
  await restartInSettings(page, 'Playback');
  await autoPlay(page).click();
  await openTab(page, 'Home');
  await saveFromHome(page, 'The Quiet Machine');
  await restartInSettings(page, 'Addons');
  await field(page, 'Addon link').fill(`${world.samples}/lantern/manifest.json`);
  await page.keyboard.press('Enter');
  const addons = described(page, /, position \d/);
  await expect(addons).toHaveCount(3);
  await restartInSettings(page, 'Playback');
  await expect(autoPlay(page)).toBeChecked();

  const email = 'former-guest@example.org';
  await openSettings(page);
  await accountCard(page, 'Sign In').click();
  await press(page, 'No account? Sign up');
  await field(page, 'Username').fill('former-guest');
  await field(page, 'Email').fill(email);
  await field(page, 'Password').fill('Password1');
  await press(page, 'Create Account');
  await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
  await field(page, 'Enter your sign-in code').fill(await backend.lastCode(email));
  await page.keyboard.press('Enter');
  await expect(page.getByRole('tab', { name: 'Home', selected: true })).toBeVisible();

  const elsewhere = await backend.signIn(email, 'Password1');
  await expect
    .poll(async () => {
      const { data } = await elsewhere.request('GET', `/sync/snapshot?profileId=${elsewhere.profileId}`);
      return data.library.map(({ title }: { title: string }) => title);
    })
    .toEqual(['The Quiet Machine']);
  await expect.poll(async () => (await elsewhere.request('GET', '/sync/addons')).addons).toHaveLength(3);
  await expect
    .poll(
      async () =>
        (await elsewhere.request('GET', `/sync/settings?profileId=${elsewhere.profileId}`)).settings?.autoPlay,
    )
    .toBe(true);
  await restartInSettings(page);
  await expect(accountCard(page, 'former-guest')).toBeVisible();
  await settingsRow(page, 'Playback').click();
  await expect(autoPlay(page)).toBeChecked();
});

test('a setting changed on one device changes on the other automatically', async ({ page, browser, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const other = await browser.newPage({ baseURL: world.app });
  await signIn(page, account);
  await signIn(other, account);
  await autoPlay(page).click();
  await expect(autoPlay(other)).toBeChecked();
  await autoPlay(other).click();
  await expect(autoPlay(page)).not.toBeChecked();
  await other.close();
});

test('sends no error reports when they are off, and none with personal data when they are on', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const refuse = async (times: number) => {
    for (const path of ['/sync/*', '/profiles/*', '/user/*', '/simkl/*']) {
      await backend.planResponse({ path, status: 500, times });
    }
  };
  const crash = (subject: string) =>
    page.evaluate((message) => {
      setTimeout(() => {
        throw new Error(message);
      });
    }, `Failed for ${subject}`);
  const failALot = async () => {
    await refuse(1000);
    await page.reload();
    await expect
      .poll(async () => (await backend.requests()).filter(({ status }) => status === 500).length)
      .toBeGreaterThan(3);
    await crash(`${account.email} ${world.backend} /home/jo/film.mkv`);
  };
  const reports = page.getByRole('switch', { name: 'Anonymous error reporting' });
  await signIn(page, account);
  await openSettings(page, 'Account');
  await reports.click();
  await backend.reset();
  await failALot();
  // Lets requests succeed again. Otherwise, one could still fail once reports are on, and would be reported.
  await refuse(0);
  await page.reload();
  await openSettings(page, 'Account');
  await reports.click();
  await crash('later');
  await expect.poll(() => backend.telemetry()).toHaveLength(1);
  expect((await backend.telemetry())[0]?.body).toMatchObject({ category: 'crash', message: 'Failed for later' });

  await backend.reset();
  await failALot();
  await expect
    .poll(async () => (await backend.telemetry()).map(({ body }) => body.category))
    .toEqual(expect.arrayContaining(['api', 'crash']));
  const sent = JSON.stringify(await backend.telemetry());
  for (const secret of [account.email, account.profileId, '://', '127.0.0.1', '/home/jo', 'film.mkv', 'eyJ']) {
    expect(sent).not.toContain(secret);
  }
});
