import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { expect } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn } from '../pages/enter';
import { sampleTitles, watchPartOf } from '../pages/libraryPage';
import { button, heading, openTab, press } from '../pages/locators';
import { chooseSetting, openSettings, settingsRow as row, themeAccent } from '../pages/settingsPage';
import { test } from '../twoPeople';

const confirm = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name, exact: true }).click();
const toggle = (page: Page, name: string) => page.getByRole('switch', { name, exact: true });
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const stored = async (account: AccountDevice) =>
  (await account.request('GET', `/sync/settings?profileId=${account.profileId}`)).settings;

const PAGES = [
  'General',
  'Playback',
  'Audio and video',
  'Subtitles',
  'Downloads',
  'Social',
  'Connections',
  'About',
  'Account',
];

for (const [device, viewport] of Object.entries({
  phone: { width: 412, height: 915 },
  tablet: { width: 1280, height: 800 },
})) {
  test(`on a ${device} every page opens, and back returns one level at a time`, async ({ page, world }) => {
    test.slow();
    await page.setViewportSize(viewport);
    await signIn(page, await backendClient(world.backend).createAccount());
    await openSettings(page);
    for (const name of PAGES) {
      await row(page, name).click();
      await expect(heading(page, name).first()).toBeVisible();
      if (device === 'phone') await expectAccessible(page);
      await page.goBack();
      await expect(row(page, name), 'the list is where it was left').toBeInViewport();
      await expect(row(page, name)).toBeFocused();
    }
    expect((await row(page, 'General').boundingBox())?.width).toBeLessThan(Math.min(viewport.width, 760));

    await openSettings(page, 'Playback', 'Source ordering');
    await expect(page.getByRole('radio', { name: /^Best quality first/ })).toBeChecked();
    await page.goBack();
    await expect(page.getByRole('dialog')).toBeHidden();
    await expect(heading(page, 'Playback')).toBeVisible();

    await openSettings(page, 'About', 'Open-source licenses');
    await expect(page.getByText('WebTorrent', { exact: true })).toBeAttached();
    await page.goBack();
    await row(page, 'Feedback').click();
    await expect(row(page, 'My reports')).toBeVisible();
    await page.goBack();

    await row(page, 'Connections').click();
    await row(page, 'Simkl').click();
    await expect(button(page, 'Back to Connections')).toBeVisible();
    for (const title of ['Connections', 'Settings']) {
      await page.goBack();
      await expect(heading(page, title)).toBeVisible();
    }
    await page.goBack();
    await expect(tab(page, 'Home')).toHaveAttribute('aria-selected', 'true');
  });
}

test("Home uses the row editor's and theme's settings, also after a restart", async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  // Hides a row by the ID that an older version used for it.
  await account.request('POST', '/sync/settings', {
    profileId: account.profileId,
    settings: { hiddenHomeRows: ['popularSeries'] },
  });
  await signIn(page, account);
  await openSettings(page, 'General', 'Rows on Home');
  const switches = page.getByRole('dialog').getByRole('switch');
  await expect(switches.nth(2)).not.toBeChecked();
  const [, movies = '', series = '', third = ''] = await switches.evaluateAll((all) =>
    all.map(({ ariaLabel }) => ariaLabel ?? ''),
  );
  await page.setViewportSize({ width: 320, height: 568 });
  const isReadable = (name: string) =>
    page
      .getByRole('dialog')
      .getByText(name, { exact: true })
      .evaluate((text) => text.scrollWidth <= text.clientWidth && text.scrollHeight <= text.clientHeight);
  await expect
    .poll(() => Promise.all([movies, series, third].map(isReadable)), 'names that begin alike')
    .toEqual([true, true, true]);
  await page.setViewportSize({ width: 412, height: 915 });
  await expect(button(page, 'Move Continue Watching up')).toBeDisabled();
  await press(page, `Move ${third} up`);
  // This row is now where the moved one was. Its switch is beside the place of the last press, but must still react.
  await toggle(page, series).click({ position: { x: 34, y: 10 } });
  await expect(toggle(page, series)).toBeChecked();
  await toggle(page, movies).click();
  // The moved row stays under the finger, so that a second tap doesn't move another one.
  const names = () => switches.evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel));
  const before = await names();
  await button(page, `Move ${before[0]} down`).dblclick();
  await expect.poll(names).toEqual([before[1], before[2], before[0], ...before.slice(3)]);
  await button(page, `Move ${before[0]} up`).click();
  await expect.poll(names).toEqual([before[1], before[0], ...before.slice(2)]);
  await button(page, `Move ${before[0]} up`).click();
  await expect.poll(names).toEqual(before);
  await confirm(page, 'Close');
  await row(page, 'Theme').click();
  await press(page, /^Ember\./);
  await expect(button(page, /^Ember\./)).toHaveAttribute('aria-pressed', 'true');
  await confirm(page, 'Close');
  await row(page, 'App icon').click();
  await press(page, 'Match my theme Ember');
  await press(page, 'Change icon');
  await expect(button(page, 'Ember icon. Matches your theme.')).toHaveAttribute('aria-pressed', 'true');

  await page.reload();
  await openTab(page, 'Home');
  const rows = page.getByRole('heading', { level: 2 });
  await expect(rows.nth(0)).toHaveText(third);
  await expect(rows.nth(1)).toHaveText(series);
  await expect(heading(page, movies)).toHaveCount(0);
  await expect(themeAccent(page)).toHaveCSS('color', 'rgb(251, 146, 60)');
  await openSettings(page, 'General');
  await expect(button(page, 'App icon, Ember')).toBeVisible();
});

/** Page, label, default, and the setting's key on the account. Settings of the device have no key. */
const SWITCHES: [string, string, boolean, string?][] = [
  ['General', 'Friends button on Home', true, 'showFriendsOnHome'],
  ['General', 'Show ratings on posters', true, 'showRatingsOnPosters'],
  ['General', 'Blur unwatched episode thumbnails', true, 'blurUnwatchedEpisodes'],
  ['Playback', 'Auto play', false, 'autoPlay'],
  ['Playback', 'Try another source automatically', false, 'autoSwitchSource'],
  ['Playback', 'Auto play next episode', true, 'autoPlayNext'],
  ['Playback', 'Auto skip intro', false, 'skipIntro'],
  ['Audio and video', 'Night mode', false],
  ['Audio and video', 'Stereo audio', false],
  ['Subtitles', 'Prefer hearing impaired (SDH)', false, 'preferHearingImpaired'],
  ['Subtitles', 'Sync addon subtitles automatically', true, 'subtitleAutoSync'],
  ['Downloads', 'Download on Wi-Fi only', true, 'downloadWifiOnly'],
  ['Downloads', 'Offline downloads', true, 'downloadsEnabled'],
];
/** Page, label, option to pick, and the resulting settings on the account. */
const CHOICES: [string, string, string, object?][] = [
  ['General', 'Continue watching layout', 'Poster and info', { continueWatchingLayout: 'horizontal-poster' }],
  ['Playback', 'Source ordering', 'Addon order', { streamSorting: 'addon' }],
  ['Playback', 'Max file size', '8 GB'],
  ['Audio and video', 'Preferred audio language', 'German', { audioLanguage: 'de' }],
  ['Audio and video', 'Player engine', 'MPV'],
  ['Audio and video', 'Dolby Vision handling', 'Native'],
  ['Subtitles', 'Subtitle language', 'French', { subtitleLanguage: 'fr' }],
  ['Subtitles', 'Second subtitle language', 'Italian', { secondarySubtitleLanguage: 'it' }],
  ['Subtitles', 'When a video starts', 'Built-in only', { subtitles: { autoLoad: false } }],
];

const on = <Line extends [string, ...unknown[]]>(name: string, lines: Line[]) => lines.filter(([at]) => at === name);

/** Expects all changed settings. On another device, expects only the synced ones to be changed. */
async function expectChoices(device: Page, isSameDevice: boolean): Promise<void> {
  for (const name of PAGES.slice(0, 5)) {
    await openSettings(device, name);
    for (const [, label, starts, key] of on(name, SWITCHES)) {
      await expect(toggle(device, label)).toBeChecked({ checked: key || isSameDevice ? !starts : starts });
    }
    for (const [, label, option, synced] of on(name, CHOICES)) {
      await expect(row(device, `${label}, ${option}.*`)).toHaveCount(synced || isSameDevice ? 1 : 0);
    }
  }
}

test('every setting survives a restart, and is synced to a second device unless it belongs to the device', async ({
  page,
  browser,
  world,
}) => {
  test.slow();
  const account = await backendClient(world.backend).createAccount();
  await signIn(page, account);
  for (const name of PAGES.slice(0, 5)) {
    await openSettings(page, name);
    for (const [, label] of on(name, SWITCHES)) await toggle(page, label).click();
    for (const [, label, option] of on(name, CHOICES)) await chooseSetting(page, label, option);
  }
  const switched = SWITCHES.map(([, , starts, key]) => key && { [key]: !starts });
  await expect
    .poll(() => stored(account))
    .toMatchObject(Object.assign({}, ...switched, ...CHOICES.map(([, , , synced]) => synced)));
  await page.reload();
  await expectChoices(page, true);
  const other = await browser.newPage({ baseURL: world.app });
  await signIn(other, account);
  await expectChoices(other, false);
  await other.close();
});

test('alternating changes of two devices on slow connections reach both', async ({ people }) => {
  test.setTimeout(240_000);
  const { page: phone, account } = await people.arrive('phone', { delayMs: 1000 });
  const { page: tablet } = await people.arrive('tablet', { delayMs: 1000, account });
  const homeRow = (page: Page) => page.getByRole('dialog').getByRole('switch').nth(1);
  const yellow = (page: Page) => page.getByRole('radio', { name: 'Yellow' }).first();
  const size = (page: Page) => page.getByRole('slider', { name: 'Size' });
  const changes: ((page: Page) => Promise<unknown>)[] = [
    ...SWITCHES.filter(([, , , synced]) => synced).map(([at, label]) => async (page: Page) => {
      await openSettings(page, at);
      await toggle(page, label).click();
    }),
    ...CHOICES.filter(([, , , synced]) => synced).map(([at, label, option]) => async (page: Page) => {
      await openSettings(page, at);
      await chooseSetting(page, label, option);
    }),
    async (page) => {
      await openSettings(page, 'General', 'Rows on Home');
      await homeRow(page).click();
      await page.goBack();
    },
    async (page) => {
      await openSettings(page, 'Subtitles', 'Subtitle appearance');
      await yellow(page).click();
      await page.goBack();
    },
    async (page) => {
      await openSettings(page, 'Subtitles', 'Subtitle appearance');
      await size(page).press('End');
      await page.goBack();
    },
  ];
  for (const [turn, change] of changes.entries()) await change(turn % 2 ? tablet : phone);
  const sizeOf = async () => (await stored(account)).subtitleLayout?.phone.sizePercent;
  await expect.poll(sizeOf).toBe(200);
  for (const page of [phone, tablet]) {
    await openSettings(page, 'Subtitles', 'Subtitle appearance');
    await expect(size(page)).toHaveAttribute('aria-valuetext', '200%');
    await expect(yellow(page)).toBeChecked();
    await page.goBack();
    await openSettings(page, 'General', 'Rows on Home');
    await expect(homeRow(page)).not.toBeChecked();
    await page.goBack();
    await expectChoices(page, false);
  }
});

test('a privacy switch reverts if the backend refuses it, and otherwise stays', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const path = '/friends/activity-visibility';
  const activity = toggle(page, 'Show activity to friends');
  await signIn(page, account);
  await openSettings(page, 'Social');
  await expect(activity).toBeChecked();
  await expect(row(page, 'Friend code')).toHaveAccessibleName(/, \w{4}-\w{4}$/);
  await backend.planResponse({ path, method: 'PATCH', status: 400, delayMs: 5000 });
  await activity.click();
  await expect(activity).not.toBeChecked();
  await expect(activity).toBeChecked();

  await toggle(page, 'Kids activity sharing').click();
  await toggle(page, 'Others can add me by name').click();
  await expect
    .poll(() => account.request('GET', '/user/kids-activity'))
    .toMatchObject({ data: { shareKidsActivity: true } });
  await expect
    .poll(() => account.request('GET', '/friends/discoverability'))
    .toMatchObject({ data: { findableByName: false } });
  await backend.planResponse({ path, method: 'GET', status: 400 });
  await page.reload();
  await openSettings(page, 'Social');
  await expect(activity, 'as it was last confirmed').toBeChecked();
  await activity.click();
  await expect.poll(async () => (await account.call('GET', path)).body.data).toEqual({ activityVisible: false });
});

test('account data that failed to load appears once the connection is back', async ({ people }) => {
  const { page, line } = await people.arrive('mia');
  line.wantLogin();
  await openSettings(page, 'Social');
  for (const path of ['activity-visibility', 'code']) {
    await expect.poll(() => line.intercepted).toContain(`GET /friends/${path}`);
  }
  await expect(toggle(page, 'Show activity to friends')).not.toBeChecked();
  line.mend();
  await expect(toggle(page, 'Show activity to friends')).toBeChecked({ timeout: 60_000 });
  await expect(row(page, 'Friend code')).toBeVisible();
});

test('a guest sees no account settings, and can get to sign-in', async ({ page }) => {
  await enterAsGuest(page);
  await openSettings(page, 'Social');
  await expect(page.getByText('Not set')).toBeVisible();
  await expect(page.getByRole('switch')).toHaveCount(0);
  await openSettings(page, 'General', 'Theme');
  await press(page, /^Ember\./);
  const reason = page.getByRole('alert');
  await expect(reason).toContainText('Sign in and select a profile to change themes.');
  await expect(reason).toBeInViewport();
  await confirm(page, 'Close');
  await openSettings(page, 'Account');
  await expect(button(page, 'Sign out')).toHaveCount(0);
  await row(page, 'Sign in or create an account').click();
  await expect(page.getByRole('textbox', { name: 'Email', exact: true })).toBeVisible();
});

test("clearing the history affects one profile, and a kid can't change settings for grown-ups", async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const { profile: mia } = await account.request('POST', '/profiles', { name: 'Mia', isKid: true });
  const profileIds: string[] = [account.profileId, mia.id];
  const [title] = await sampleTitles(world, 'The Quiet Machine');
  for (const profileId of profileIds) await watchPartOf({ ...account, profileId }, title!);
  const watchedIn = async (profileId: string) =>
    (await account.request('GET', `/sync/snapshot?profileId=${profileId}`)).data.history.length;
  await signIn(page, account, 'Main');
  await openSettings(page, 'Account');
  await chooseSetting(page, 'When Kinzo opens', 'Ask');
  await page.reload();
  await press(page, /^Use Main/);
  await openSettings(page, 'Account');
  await chooseSetting(page, 'When Kinzo opens', 'Continue with the last profile');
  await backend.planResponse({ path: '/user/history', method: 'DELETE', status: 400 });
  await press(page, 'Clear watch history');
  await confirm(page, 'Clear watch history');
  await expect(page.getByRole('dialog', { name: 'Could not clear your history' })).toBeVisible();
  await press(page, 'OK');
  await press(page, 'Clear watch history');
  await confirm(page, 'Clear watch history');
  await expect(button(page, 'Watch history cleared')).toBeDisabled();
  expect(await Promise.all(profileIds.map(watchedIn))).toEqual([0, 1]);

  await row(page, 'Manage profiles').click();
  await press(page, 'Use Mia');
  await openSettings(page, 'Account');
  await expect(page.getByText('Only a grown-up profile can change this.')).toBeVisible();
  await expect(button(page, 'Clear watch history')).toBeEnabled();
  await expect(row(page, 'When Kinzo opens').or(row(page, 'Parental PIN'))).toHaveCount(0);
  await page.reload();
  await openSettings(page);
  await expect(page.getByText('Mia · Kids')).toBeVisible();
  await row(page, 'Social').click();
  await expect(page.getByText('Main profile only.')).toBeVisible();
});

test('choosing the profile that Kinzo starts with requires the PIN', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  await account.request('POST', '/profiles/pin', { pin: '1234' });
  await signIn(page, account);
  await openSettings(page, 'Account');
  await expect(row(page, 'Parental PIN, On')).toBeVisible();
  await row(page, 'When Kinzo opens').click();
  await expect(page.getByRole('dialog', { name: 'Enter parental PIN' })).toBeVisible();
  await expect(page.getByRole('radio')).toHaveCount(0);
  await page.keyboard.type('1234');
  await expect(page.getByRole('radio')).toHaveCount(2);
});

test('a failed update check can be retried, and offers the update it finds', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await backend.planResponse({ path: '/updates/check', status: 500, times: 100 });
  await enterAsGuest(page);
  await openSettings(page, 'About');
  await expect(row(page, 'Version')).toHaveAccessibleName(/Check failed, tap to retry$/);
  await backend.reset();
  await backend.setAppInfo({ update: { hasUpdate: true, latestVersion: '99.0.0' } });
  await row(page, 'Version').click();
  await expect(page.getByRole('dialog')).toContainText('99.0.0');
  await page.goBack();
  await expect(page.getByRole('dialog')).toBeHidden();
  await row(page, 'Update available').click();
  await expect(page.getByRole('dialog')).toContainText('99.0.0');
});

test("signing out everywhere reports if the backend didn't confirm it", async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await signIn(page, await backend.createAccount());
  await backend.planResponse({ path: '/auth/logout-all', status: 500, times: 5 });
  await openSettings(page, 'Account', 'Sign out all devices');
  await confirm(page, 'Sign out all devices');
  await expect(page.getByRole('dialog', { name: 'Other devices may still be signed in' })).toBeVisible();
  await press(page, 'OK');
  await expect(page.getByRole('textbox', { name: 'Email', exact: true })).toBeVisible();
});
