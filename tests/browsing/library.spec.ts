import type { Locator, Page } from '@playwright/test';
import { BACKEND_FIRST_DELAY_MS, CHANGES_POLL_MS } from '../../src/core/requests/retryDelays';
import { backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test } from '../kinzo';
import { setAddons } from '../pages/addonsPage';
import { enterAsGuest, signIn } from '../pages/enter';
import {
  card,
  removeByMenu,
  restartInLibrary,
  rowCards,
  sampleTitles,
  saveFromHome,
  saveTitles,
  watchPartOf,
} from '../pages/libraryPage';
import { button, described, openTab } from '../pages/locators';
import { expectPlaying, pauseAt, pressPlay, sourceRow } from '../pages/playerPage';
import { accountCard, openSettings } from '../pages/settingsPage';
import { planSample } from '../samples';

/** These tests take a while: a device pulls changes at most every ten seconds, and sends an edit after two. */

const SAVED = 'Kingdom of Embers';
const BEGUN = 'The Quiet Machine';
const emptyLibrary = (page: Page) => page.getByRole('heading', { name: 'No items here' });

test('saved and watched titles reach the other device in seconds, and titles removed offline stay removed', async ({
  page: phone,
  browser,
  baseURL,
  world,
}) => {
  test.slow();
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const tablet = await (await browser.newContext({ baseURL })).newPage();
  // Otherwise, polling would also bring the changes.
  await disableTimeouts(tablet, CHANGES_POLL_MS);
  await Promise.all([signIn(phone, account), signIn(tablet, account)]);
  await openTab(tablet, 'Library');
  await saveFromHome(phone, SAVED);
  await watchPartOf(account, (await sampleTitles(world, BEGUN))[0]!);
  await expect(rowCards(tablet, 'Plan to watch')).toHaveText([new RegExp(SAVED)]);
  await expect(card(tablet, BEGUN)).toHaveAccessibleDescription(/35m left/);

  await openTab(phone, 'Library');
  await expect(card(phone, BEGUN)).toBeVisible();
  await backend.planResponse({ path: '/*', status: 503, times: 1000 });
  await removeByMenu(phone, new RegExp(`^${SAVED}`), 'Remove from Library');
  await removeByMenu(phone, new RegExp(`^${BEGUN}`), 'Remove from Continue Watching');
  await expect(emptyLibrary(phone)).toBeVisible();
  await restartInLibrary(phone);
  await expect(emptyLibrary(phone)).toBeVisible();
  await backend.reset();
  await restartInLibrary(phone);
  await expect(emptyLibrary(tablet)).toBeVisible();
  await expect(emptyLibrary(phone)).toBeVisible();
  await tablet.context().close();
});

test("a new device shows that the account's titles are unreachable or loading, and not that there are none", async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await saveTitles(account, await sampleTitles(world, 'Neon Harbor'));
  await backend.planResponse({ path: '/sync/snapshot', status: 503, times: 1000 });
  // Otherwise, the app would try again by itself.
  await disableTimeouts(page, BACKEND_FIRST_DELAY_MS);
  await signIn(page, account);
  const expectUnreachable = async () => {
    for (const tab of ['Library', 'Releases']) {
      await openTab(page, tab);
      await expect(page.getByText("Couldn't reach Kinzo").filter({ visible: true })).toBeVisible();
    }
  };
  await expectUnreachable();
  await backend.planResponse({ path: '/*', status: 503, times: 1000 });
  await page.reload();
  await expectUnreachable();

  await backend.reset();
  await backend.planResponse({ path: '/sync/snapshot', delayMs: 12_000, times: 1 });
  await button(page, 'Try again').filter({ visible: true }).click();
  await expect(page.getByRole('progressbar', { name: 'Loading the calendar' })).toBeVisible();
  await openTab(page, 'Library');
  await expect(page.getByRole('progressbar', { name: 'Loading' })).toBeVisible();
  const titles = card(page, 'Neon Harbor');
  const seen = (what: Locator) =>
    what.waitFor({ timeout: 60_000 }).then(
      () => what,
      () => null,
    );
  expect(await Promise.race([seen(titles), seen(emptyLibrary(page))])).toBe(titles);
});

test("a new account takes over the guest's data, for this profile only", async ({ page, world }) => {
  test.slow();
  const backend = backendClient(world.backend);
  await enterAsGuest(page);
  await saveFromHome(page, SAVED);
  await pressPlay(page, BEGUN);
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await pauseAt(page, 30);
  await restartInLibrary(page);
  await expect(card(page, BEGUN)).toBeVisible();

  const name = `guest${Date.now()}`;
  const email = `${name}@example.org`;
  await openSettings(page, 'Analytics');
  await button(page, 'Create free account').click();
  const fields = { Username: name, 'Main profile name': 'Anna', Email: email, Password: 'Password1' };
  for (const [label, text] of Object.entries(fields))
    await page.getByRole('textbox', { name: label, exact: true }).fill(text);
  await button(page, 'Create Account').click();
  const code = page.getByRole('textbox', { name: 'Enter your sign-in code' });
  await code.waitFor();
  await code.fill(await backend.lastCode(email));
  await page.keyboard.press('Enter');
  await expect(page.getByRole('tab', { name: 'Home', selected: true })).toBeVisible();

  const elsewhere = await backend.signIn(email, 'Password1');
  const snapshot = async () => (await elsewhere.request('GET', `/sync/snapshot?profileId=${elsewhere.profileId}`)).data;
  await expect
    .poll(async () => {
      const { library, history } = await snapshot();
      return [...library, ...history].map(({ title }) => title);
    })
    .toEqual([SAVED, BEGUN]);

  await elsewhere.request('POST', '/profiles', { name: 'Ben', avatarImage: '', avatarColor: '', avatarIcon: '' });
  for (const [profile, shown] of [
    ['Ben', emptyLibrary(page)],
    ['Anna', card(page, SAVED)],
  ] as const) {
    await openSettings(page);
    await accountCard(page, name).click();
    await button(page, new RegExp(`^Use ${profile}`)).click();
    await openTab(page, 'Library');
    await expect(shown).toBeVisible();
  }
});

test('when an episode is finished on any device, Home offers the next one', async ({ page, world }) => {
  test.slow();
  const tablet = await backendClient(world.backend).createAccount();
  const { metas } = await (await fetch(`${world.samples}/cinemeta/catalog/series/top.json`)).json();
  const [{ id: imdbId, name: title }] = metas;
  const durationSeconds = 2700;
  const watchUntil = (currentTime: number) =>
    tablet.request('POST', '/user/history', {
      imdbId,
      title,
      mediaType: 'series',
      profileId: tablet.profileId,
      season: 1,
      episode: 1,
      currentTime,
      progressSeconds: currentTime,
      durationSeconds,
      clientUpdatedAt: new Date().toISOString(),
    });
  await watchUntil(900);
  await signIn(page, tablet);
  const card = page.getByRole('button', { name: title, description: /^S1 E/ });
  await expect(card).toHaveAccessibleDescription(/S1 E1 · 30m left/);
  await watchUntil(durationSeconds);
  await expect(card).toHaveAccessibleDescription(/S1 E2 · Ready to watch/);
});

test('an unknown series gets its next episode and calendar entry once an add-on provides it', async ({
  page,
  world,
}) => {
  test.slow();
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const [series] = await sampleTitles(world, 'Wild Latitudes');
  const { imdbId, title } = series!;
  await account.request('POST', '/user/history/mark', {
    imdbId,
    title,
    watched: true,
    poster: '',
    episodes: [{ season: 1, episode: 1 }],
  });
  await planSample(world, { path: '/cinemeta/meta/', status: 404, times: 1000 });
  await backend.planResponse({ path: '/sync/addons', status: 503, times: 1000 });
  await signIn(page, account);
  await openTab(page, 'Releases');
  await expect(page.getByRole('heading', { name: "Couldn't load the calendar" })).toBeVisible();
  await backend.planResponse({ path: '/sync/addons', times: 0 });
  const nothing = page.getByText(/^Nothing new in the next/);
  await expect(nothing).toBeVisible();
  await setAddons(account, [`${world.samples}/lantern/manifest.json`]);
  await expect(nothing).toBeHidden();
  await openTab(page, 'Home');
  await expect(described(page, /S1 E2 · Ready to watch/, title)).toBeVisible();
});

test('with more titles than the history holds, all are in the Library, and series keep their position and calendar entry', async ({
  page,
  world,
}) => {
  test.slow();
  const account = await backendClient(world.backend).createAccount();
  const [series] = await sampleTitles(world, 'Wild Latitudes');
  const { imdbId, title } = series!;
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  await account.request('POST', '/user/history/mark', {
    imdbId,
    title,
    watched: true,
    poster: '',
    clientUpdatedAt: daysAgo(1000),
    episodes: [1, 2, 3].map((episode) => ({ season: 1, episode })),
  });
  for (let film = 1; film <= 520; film++) {
    await account.request('POST', '/user/history', {
      profileId: account.profileId,
      imdbId: `tt${8_000_000 + film}`,
      mediaType: 'movie',
      title: `Film ${film}`,
      progressSeconds: 6000,
      durationSeconds: 6000,
      clientUpdatedAt: daysAgo(600 - film),
    });
  }
  await signIn(page, account);
  await openTab(page, 'Library');
  await button(page, 'View all Watched').click();
  await expect(page.getByRole('status')).toHaveText('520');
  await page.goBack();
  await openTab(page, 'Releases');
  await expect(card(page, title).filter({ visible: true }).first()).toBeVisible();
  await openTab(page, 'Library');
  await card(page, title).click();
  await button(page, 'Play').click();
  await expect(
    page
      .getByText(/^S1 E4/)
      .filter({ visible: true })
      .first(),
  ).toBeVisible();
});
