import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { CATALOG_TIMEOUT_MS } from '../../src/addons/protocol/requestLimits';
import { DOUBLE_TAP_MS } from '../../src/platform/input/presses';
import { type AccountDevice, backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test, type World } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn } from '../pages/enter';
import { centreOf } from '../pages/finger';
import {
  card,
  removeByMenu,
  rowCards,
  sampleTitles,
  saveFromHome,
  saveTitles,
  watchPartOf,
} from '../pages/libraryPage';
import { button, described, heading, openTab } from '../pages/locators';
import { expectPlaying, pressPlay, sourceRow } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';
import { enterWith } from '../pages/sourcesPage';
import { translatePage } from '../pages/translation';
import { planSample, resetSamples } from '../samples';

const pick = (page: Page, name: string | RegExp) => page.getByRole('radio', { name, exact: true }).click();

async function choose(page: Page, shown: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: shown }).click();
  await pick(page, option);
}

async function linkSimkl(world: World, account: AccountDevice): Promise<void> {
  const { userCode } = (await account.request('POST', '/simkl/pin/start', {})).data;
  await fetch(`${world.backend}/sites/simkl/approve`, {
    method: 'POST',
    body: new URLSearchParams({ code: userCode }),
  });
  await account.request('POST', '/simkl/sync', {});
}

for (const [device, viewport] of Object.entries({
  phone: { width: 412, height: 915 },
  tablet: { width: 1280, height: 800 },
})) {
  test.describe(`on a ${device}`, () => {
    test.use({ viewport });

    test('results show before the slow catalogue responds, "Movies" filters them, and back restores the grid', async ({
      page,
      world,
    }) => {
      await disableTimeouts(page, CATALOG_TIMEOUT_MS);
      await enterWith(page, world, ['cinemeta', 'lantern']);
      await openTab(page, 'Discover');
      await choose(page, 'All genres', 'Animation');
      await expect(card(page, 'Bramble and Moss')).toBeVisible();
      await expect(card(page, 'Neon Harbor')).toBeHidden();
      await planSample(world, { path: '/lantern/catalog/tv/live/search=', delayMs: 60_000 });
      await button(page, /^Search movies/).click();
      await page.keyboard.type('harb');
      await expect(card(page, 'Harbour Lights')).toBeVisible();
      await expectAccessible(page);
      await pick(page, 'Movies');
      await expect(card(page, 'Harbour Lights')).toBeHidden();
      await expect(card(page, 'Neon Harbor')).toBeVisible();
      const word = 'q'.repeat(80);
      await page.getByRole('searchbox').fill(word);
      await expect(page.getByText(`Nothing matched “${word}”.`), 'a word that no line holds').toBeInViewport({
        ratio: 1,
      });
      await page.goBack();
      await expect(page.getByRole('combobox', { name: 'Animation' })).toBeVisible();
      await expect(card(page, 'Bramble and Moss')).toBeVisible();
    });

    test('a catalogue loads more pages on scroll, and a genre replaces its titles', async ({ page, world }) => {
      await enterAsGuest(page);
      const metas = Array.from({ length: 60 }, (_, at) => ({ id: `more:${at}`, type: 'movie', name: `More ${at}` }));
      const path = '/cinemeta/catalog/movie/top/skip=';
      const first = await (await fetch(`${world.samples}${path}0.json`)).json();
      await planSample(world, { path: path + first.metas.length, body: { metas } });
      await button(page, 'View More, View all in Popular Movies').click();
      await expect(card(page, 'The Quiet Machine')).toBeVisible();
      await page.mouse.move(200, 400);
      await expect(async () => {
        await page.mouse.wheel(0, 1500);
        await expect(card(page, 'More 59')).toBeVisible({ timeout: 300 });
      }).toPass();
      await choose(page, 'All genres', 'Animation');
      await expect(card(page, 'Bramble and Moss')).toBeInViewport();
      await expect(card(page, 'The Quiet Machine')).toBeHidden();
    });

    test('a title saved on its page is in the Library and its export, and its row disappears when it is removed', async ({
      page,
      world,
    }) => {
      const account = await backendClient(world.backend).createAccount();
      await signIn(page, account);
      await saveFromHome(page, 'The Quiet Machine');
      await openTab(page, 'Library');
      await expect(rowCards(page, 'Plan to watch')).toHaveText([/The Quiet Machine/]);

      const exported = async () => (await account.request('GET', '/user/history/export?format=csv')).text;
      await expect.poll(exported).toContain('The Quiet Machine');
      await button(page, 'Export library').click();
      const [file] = await Promise.all([page.waitForEvent('download'), button(page, /^CSV/).click()]);
      expect([file.suggestedFilename(), await readFile(await file.path(), 'utf8')]).toEqual([
        'kinzo-library.csv',
        await exported(),
      ]);

      await removeByMenu(page, /^The Quiet Machine/, 'Remove from Library');
      await expect(heading(page, 'No items here')).toBeVisible();
      await expect(heading(page, 'Plan to watch')).toBeHidden();
      await expect(button(page, 'Export library')).toBeVisible();
    });

    test('a tracker whose lists fail says so and still syncs; "View all" sorts a row; only web links open', async ({
      page,
      world,
    }) => {
      const backend = backendClient(world.backend);
      const account = await backend.createAccount();
      await linkSimkl(world, account);
      await backend.planResponse({
        path: '/simkl/library',
        status: 500,
        body: { message: 'Simkl is down' },
        times: 100,
      });
      await signIn(page, account);
      await openTab(page, 'Library');
      await pick(page, 'Simkl');
      await expect(page.getByRole('alert')).toBeVisible();
      const items = [...'HGFEDCBA'].map((letter, at) => ({
        title: `Film ${letter}`,
        type: 'movie',
        simklStatus: 'plantowatch',
        simklId: at,
        addedToWatchlistAt: `2025-01-0${9 - at}`,
        linkback: at === 7 ? 'javascript:opener.close()' : `${world.backend}/sites/simkl/`,
      }));
      await backend.planResponse({
        path: '/simkl/library',
        status: 200,
        body: { success: true, data: { connected: true, enabled: true, items } },
        times: 100,
      });
      await button(page, 'Sync Simkl').click();
      await expect(rowCards(page, 'Plan to watch').first()).toContainText('Film H');
      await backend.planResponse({ path: '/simkl/sync', status: 500, body: { message: 'The sync failed' } });
      await button(page, 'Sync Simkl').click();
      await expect(page.getByRole('alert')).toHaveText('The sync failed');
      await expectAccessible(page);
      await expect(page.getByRole('alert'), 'and it stays').toBeVisible();
      await button(page, 'View all Plan to watch').click();
      await choose(page, 'Default', 'Title');
      await expect(button(page, /^Film/).first()).toContainText('Film A');
      const opened = page.waitForEvent('popup');
      await card(page, 'Film A').click();
      await card(page, 'Film B').click();
      await expect(await opened).toHaveURL(`${world.backend}/sites/simkl/`);
    });

    test.describe(() => {
      // 30 seconds before the end of a day with 23 hours, in a time zone west and one east of UTC.
      const [timezoneId, eve, aired, next] =
        device === 'phone'
          ? ['America/New_York', '2026-03-09T03:59:30Z', '2026-03-09T01:00:00Z', '2026-03-12']
          : ['Pacific/Auckland', '2026-09-27T10:59:30Z', '2026-09-26T20:00:00Z', '2026-09-30'];
      test.use({ timezoneId });

      test('an episode is listed under its local day, moves on at midnight, shows in the month view and opens its season', async ({
        page,
        world,
      }) => {
        const account = await backendClient(world.backend).createAccount();
        const [show] = await sampleTitles(world, 'Small Hours');
        await saveTitles(account, [show!]);
        await page.clock.install({ time: Date.parse(eve) - 600_000 });
        const videos = [
          { id: 'a', season: 1, episode: 5, name: 'Tonight', released: aired },
          { id: 'b', season: 2, episode: 1, name: 'Later', released: `${next}T00:00:00.000Z` },
        ];
        await planSample(world, {
          path: '/cinemeta/meta/series',
          times: 100,
          body: { meta: { id: show!.imdbId, type: 'series', name: show!.title, videos } },
        });
        await signIn(page, account);
        await openTab(page, 'Releases');
        await expect(page.getByRole('group', { name: 'Today' })).toContainText(/S1 E5 · Tonight(21|0?9):00/);
        await page.clock.fastForward(660_000);
        await pick(page, 'Recently Released 1');
        await expect(page.getByRole('group', { name: 'Yesterday' })).toContainText('S1 E5');
        await button(page, 'Month view').click();
        await expect(described(page, `${next}, 1 show`).locator('img')).toBeVisible();
        await described(page, `${next}, 1 show`).click();
        await expectAccessible(page);
        await button(page, /S2 E1 · Later Season premiere/).click();
        await expect(button(page, /Later/)).toBeVisible();
        await expect(page.getByTestId('title-play-button')).toBeVisible();
      });
    });
  });
}

test('the recap counts the watched time of the month and the year', async ({ page, world }) => {
  test.slow();
  const account = await backendClient(world.backend).createAccount();
  await page.clock.install();
  await signIn(page, account);
  await pressPlay(page, 'The Quiet Machine');
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  // Fast-forwards the page's clock, by which the player measures the watched time.
  for (let turn = 0; turn < 3; turn++) {
    await page.clock.fastForward(60_000);
    await expectPlaying(page);
  }
  await expect(async () => {
    await page.goBack();
    await expect(page.getByTestId('title-play-button')).toBeVisible({ timeout: 2000 });
  }).toPass();
  await expect
    .poll(async () => (await account.request('GET', '/insights')).data.totalActiveSeconds)
    .toBeGreaterThanOrEqual(180);
  const minutes = Math.round((await account.request('GET', '/insights')).data.totalActiveSeconds / 60);
  // Three minutes by the page's clock, and some seconds for the test itself.
  expect(minutes).toBeLessThanOrEqual(4);
  await page.goto('/');
  await openSettings(page, 'Analytics');
  const summary = page.getByRole('group', { name: 'Summary' });
  await expect(summary).toContainText(`This month you watched${minutes}m`);
  await expect(described(page, `Number 1, The Quiet Machine, ${minutes}m`)).toBeVisible();
  await expectAccessible(page);
  await translatePage(page);
  const days = page.getByRole('group', { name: 'Your days' });
  const today = days.getByRole('button').last();
  const label = (await today.getAttribute('aria-label'))!;
  await today.click();
  await expect(days, 'after a translation by the browser').toContainText(label);
  await pick(page, 'This year');
  await expect(summary).toContainText(`This year you watched${minutes}m`);
});

test('when a slow catalogue changes the order of the results, only cards that replace others ignore presses', async ({
  page,
}) => {
  let respond = () => {};
  const responded = new Promise<void>((resolve) => {
    respond = resolve;
  });
  await page.route('**/http', async (route) => {
    if (route.request().postData()?.includes('/series/top/search=')) await responded;
    await route.continue();
  });
  // Presses are ignored until the end of the test, since a busy machine may send them late.
  await disableTimeouts(page, DOUBLE_TAP_MS);
  await enterAsGuest(page);
  await openTab(page, 'Discover');
  await button(page, /^Search movies/).click();
  await page.getByRole('searchbox').fill('per');
  await expect(card(page, 'The Quiet Machine'), 'which is in the catalogue only').toBeHidden();
  const first = await centreOf(card(page, 'Café Perpetua'));
  const second = await centreOf(card(page, 'Paper Moons'));
  respond();
  await expect(card(page, 'Blade of the Paper Crane')).toBeVisible();
  for (const { x, y } of [second, first]) await page.mouse.click(x, y);
  await expect(heading(page, 'Café Perpetua')).toBeVisible();
  await page.goBack();
  await expect(card(page, 'Blade of the Paper Crane'), 'its page was not opened').toBeVisible();
});

test("a kid's profile shows no grown-up title in its library, calendar or search, whoever added it", async ({
  page,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount();
  const { profile } = await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  const titles = await sampleTitles(world, 'Harbour Lights', 'Static Bloom', 'Mochi and the Moon Rabbits');
  account.profileId = profile.id;
  await saveTitles(account, titles);
  await watchPartOf(account, titles[1]!);
  await signIn(page, account, 'Tim');
  await openTab(page, 'Library');
  await expect(rowCards(page, 'Plan to watch')).toHaveText([/Mochi/]);
  await expect(heading(page, 'In progress')).toBeHidden();
  await openTab(page, 'Releases');
  await expect(page.getByRole('progressbar')).toBeHidden();
  await expect(button(page, /Harbour Lights|Static Bloom/)).toHaveCount(0);
  await openTab(page, 'Discover');
  await button(page, /^Search movies/).click();
  await page.keyboard.type('Static Bloom');
  await expect(heading(page, 'No results')).toBeVisible();
  await button(page, 'Clear search').press('Enter');
  await expect(button(page, /^Search movies/)).toBeFocused();
});

test("a kid's library and calendar don't look empty while their titles are checked", async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  account.profileId = (await account.request('POST', '/profiles', { name: 'Tim', isKid: true })).profile.id;
  await saveTitles(account, await sampleTitles(world, 'Mochi and the Moon Rabbits'));
  await planSample(world, { path: '/cinemeta/meta/series', delayMs: 60_000, times: 100 });
  await signIn(page, account, 'Tim');
  await openTab(page, 'Releases');
  await expect(page.getByRole('progressbar', { name: 'Loading the calendar' })).toBeVisible();
  await openTab(page, 'Library');
  await expect(page.getByRole('progressbar', { name: 'Loading', exact: true })).toBeVisible();
  await expect(heading(page, 'No items here')).toBeHidden();
});

test('a calendar that stays open for days shows episodes that were announced meanwhile', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const [series] = await sampleTitles(world, 'Small Hours');
  await saveTitles(account, [series!]);
  const announce = async (name: string, days: number) => {
    const released = new Date(Date.now() + days * 24 * 3_600_000).toISOString();
    const meta = {
      id: series!.imdbId,
      name: series!.title,
      videos: [{ id: name, season: 1, episode: 1, name, released }],
    };
    await resetSamples(world);
    await planSample(world, { path: `/cinemeta/meta/series/${meta.id}`, times: 100, body: { meta } });
  };
  await announce('The Lamp', 1);
  await page.clock.install();
  await signIn(page, account);
  await openTab(page, 'Releases');
  await expect(page.getByText('The Lamp')).toBeVisible();
  await announce('The Ladder', 12);
  await page.clock.fastForward(8 * 24 * 3_600_000);
  await expect(page.getByText('The Ladder')).toBeVisible();
});

test('a tab is visible again after another one was open', async ({ page }) => {
  await enterAsGuest(page);
  await openTab(page, 'Library');
  const picture = () => heading(page, 'No items here').screenshot({ animations: 'disabled' });
  const before = await picture();
  await openTab(page, 'Releases');
  await expect(heading(page, 'Calendar')).toBeVisible();
  await openTab(page, 'Library');
  // Checks that the text is drawn: a screenshot without it is much smaller.
  await expect.poll(async () => (await picture()).length).toBeGreaterThan(before.length / 2);
});

test("on a new device that can't load its add-on list, Discover says so and recovers", async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await backend.planResponse({ path: '/sync/addons', status: 503, times: 100 });
  await signIn(page, await backend.createAccount());
  await openTab(page, 'Discover');
  await expect(heading(page, "Couldn't reach your addons")).toBeVisible();
  await button(page, /^Search/).click();
  await page.keyboard.type('embers');
  await expect(heading(page, "Couldn't reach your addons")).toHaveCount(1);
  await backend.planResponse({ path: '/sync/addons', times: 0 });
  // The app also retries automatically, so the button may already be gone.
  await button(page, 'Try again')
    .click({ timeout: 5000 })
    .catch(() => {});
  await expect(card(page, 'Kingdom of Embers')).toBeVisible();
});
