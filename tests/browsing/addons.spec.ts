import type { Browser, Locator, Page, Request } from '@playwright/test';
import { CATALOG_TIMEOUT_MS, MANIFEST_TIMEOUT_MS } from '../../src/addons/protocol/requestLimits';
import { backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { type AddonHost, startAddonHost } from '../hosts/addonHost';
import { expect, test } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { accountWithAddons, addonCards } from '../pages/addonsPage';
import { enterAsGuest, signIn } from '../pages/enter';
import { centreOf, tapAt } from '../pages/finger';
import { card } from '../pages/libraryPage';
import { button, described, heading, openTab, press } from '../pages/locators';
import { pressPlay, sourceRow } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';
import { planStreams } from '../pages/sourcesPage';
import { planSample, resetSamples } from '../samples';

const FILM = 'The Last Lamplighter';

const namesOf = (page: Page) =>
  addonCards(page).evaluateAll((all) => all.map(({ ariaDescription }) => ariaDescription?.replace(/, position.*/, '')));

async function openAddons(page: Page): Promise<void> {
  await page.goto('/');
  await openSettings(page, 'Addons');
  await page.getByRole('textbox', { name: 'Addon link' }).waitFor();
}

async function add(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Addon link' }).fill(text);
  await page.keyboard.press('Enter');
}

async function chooseFromMenu(page: Page, name: string): Promise<void> {
  await press(page, 'More addon actions');
  await press(page, name);
}

const anotherDevice = (browser: Browser, baseURL: string) =>
  browser.newPage({ baseURL, viewport: { width: 1280, height: 800 } });

let host: AddonHost;
test.beforeAll(async () => {
  host = await startAddonHost(20, 4);
});
test.afterAll(() => host.stop());

test.afterEach(() => host.silence(() => false));

async function search(page: Page, words: string): Promise<void> {
  await openTab(page, 'Discover');
  await press(page, /^Search movies/);
  await page.getByRole('searchbox').fill(words);
}

/** Scrolls until a card is visible, since long lists render only what is near the viewport. */
const scrollDownTo = (page: Page, target: Locator) =>
  expect(async () => {
    await page.mouse.move(200, 500);
    await page.mouse.wheel(0, 30_000);
    await expect(target).toBeVisible({ timeout: 500 });
  }).toPass({ intervals: [0] });

test("if half of twenty add-ons don't respond, the others' rows and search results show at once", async ({
  page,
  world,
}) => {
  const account = await accountWithAddons(world.backend, host.manifestUrls);
  const responseCount = (pattern: RegExp) => new Set(host.responded.filter((url) => pattern.test(url))).size;
  // Silences the first ten, so that the others are queued behind them.
  host.silence((addon) => addon < 10);
  await disableTimeouts(page, CATALOG_TIMEOUT_MS);
  await signIn(page, account);
  await expect.poll(() => responseCount(/\/catalog\//)).toBe(40);
  await scrollDownTo(page, card(page, 'Film 19.3.0'));
  await search(page, 'film');
  await expect.poll(() => responseCount(/search=film/)).toBe(40);
  // The last of 400 results.
  await scrollDownTo(page, card(page, 'Film 19.3.9'));
});

test("a search lists the best match first and once, while one add-on doesn't respond", async ({ page, world }) => {
  await disableTimeouts(page, CATALOG_TIMEOUT_MS);
  await signIn(page, await accountWithAddons(world.backend, host.manifestUrls.slice(0, 3)));
  host.silence((addon) => addon === 0);
  await search(page, 'lighthouse');
  await expect(button(page, /Lighthouse/)).toHaveText([/The Lighthouse/, /Lighthouse Keepers/, /Lighthouse Keepers/]);
});

test('an add-on from a pasted link adds rows to Home, and sources until they are switched off', async ({
  page,
  world,
}) => {
  // The default add-on has no sources, so the list contains only the new add-on's.
  await planStreams(world, 'cinemeta', { body: { streams: [] }, times: 100 });
  await enterAsGuest(page);
  await openAddons(page);
  // As if the link had been pasted twice by accident.
  await add(page, `${host.manifestUrls[0]};\n${host.manifestUrls[0]}`);
  await expect(addonCards(page)).toHaveCount(3);
  await expect(page.getByRole('textbox', { name: 'Addon link' })).toHaveValue('');
  await press(page, 'Go back');
  await page.getByRole('tab', { name: 'Home' }).click();
  await expect(heading(page, 'Films 0')).toBeVisible();

  await pressPlay(page, FILM);
  await expect(page.getByTestId('source-row')).toHaveText([/Source 0/]);
  await expect(described(page, /^Addon 0, 1 source/)).toBeVisible();
  await openAddons(page);
  await addonCards(page).last().click();
  await page.getByRole('switch', { name: 'Use this addon for sources' }).click();
  await expectAccessible(page);
  // The list can't scroll here to keep the moved row under the finger. Further taps at the same place must still move
  // that row.
  const place = await centreOf(button(page, /Move Addon 0 up$/));
  const start = Date.now();
  // Once the row is on top, further taps must not move the row that is now under the finger.
  for (const [presses, position] of [2, 1, 1, 1].entries()) {
    await tapAt(page, place, start + 900 * presses);
    await expect(described(page, new RegExp(`^Addon 0, position ${position}`))).toBeVisible();
  }
  await expect(addonCards(page).first()).toHaveAccessibleDescription(/^Addon 0, position 1/);
  // The row stays under the finger, so that the second click doesn't press a switch in another row.
  await button(page, /Move Addon 0 down$/).dblclick();
  await expect(addonCards(page).nth(2)).toHaveAccessibleDescription('Addon 0, position 3. Catalog. Hides the options');
  await page.goto('/');
  await pressPlay(page, FILM);
  await expect(page.getByText('Nothing playable was found for this title.')).toBeVisible();
  await expect(page.getByTestId('source-row')).toHaveCount(0);
});

test('a guest without own add-ons finds sources for the films on Home', async ({ page }) => {
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await expect(sourceRow(page, 'Sample').first()).toHaveAccessibleName(/Cinemeta$/);
});

test('invalid links are refused with a fitting message, and stay in the field', async ({ page, world }) => {
  const link = `${world.samples}/lantern/manifest.json`;
  await enterAsGuest(page);
  await openAddons(page);
  for (const [result, words] of [
    [{ status: 404 }, 'No addon was found at this link.'],
    [{ status: 503 }, 'The addon could not be loaded right now.'],
    [{ body: '<h1>Welcome</h1>' }, "This link doesn't lead to an addon."],
    [{ status: 302, headers: { location: link }, times: 99 }, 'Could not connect.'],
  ] as const) {
    await planSample(world, { path: '/lantern', ...result });
    await add(page, link);
    await expect(page.getByRole('dialog', { name: 'Install failed' })).toContainText(words);
    await press(page, 'OK');
    await expect(page.getByRole('textbox', { name: 'Addon link' })).toHaveValue(link);
  }
  await add(page, `[Lantern](${link})`);
  await expect(page.getByRole('dialog', { name: 'Install failed' })).toContainText(
    "This link doesn't lead to an addon.",
  );
  await press(page, 'OK');
  await resetSamples(world);
  await expect(addonCards(page)).toHaveCount(2);
});

test('an add-on that needs configuration opens its settings page, and the configured link replaces it', async ({
  page,
  world,
}) => {
  const behaviorHints = { configurationRequired: true };
  const manifest = { id: 'test.key', name: 'Locked', resources: ['stream'] };
  await planSample(world, { path: '/lantern/manifest.json', body: { ...manifest, behaviorHints } });
  await planSample(world, { path: '/lantern/my-key/manifest.json', body: manifest });
  await enterAsGuest(page);
  await openAddons(page);
  await add(page, `${world.samples}/lantern/manifest.json`);
  const settings = page.waitForEvent('popup');
  await page
    .getByRole('dialog', { name: /^Installed/ })
    .getByRole('button', { name: 'Settings' })
    .click();
  await expect(await settings).toHaveURL(`${world.samples}/lantern/configure`);
  await expect(addonCards(page)).toHaveCount(3);
  await add(page, `${world.samples}/lantern/my-key/configure`);
  await expect(page.getByRole('textbox', { name: 'Addon link' })).toHaveValue('');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(addonCards(page)).toHaveCount(3);
});

test('an exported add-on list can be imported into another account, in the same order', async ({
  page,
  browser,
  world,
}) => {
  test.slow(true, 'two apps at once');
  const backend = backendClient(world.backend);
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await signIn(page, await backend.createAccount());
  await openAddons(page);
  const [, second, third, fourth] = host.manifestUrls;
  await add(page, `${third} ${second}\nhello ${fourth}`);
  const summary = page.getByRole('dialog', { name: 'Addons' });
  await expect(summary).toContainText('Added: Addon 2, Addon 1, Addon 3. Could not add: hello (not an addon link).');
  await press(page, 'OK');
  await chooseFromMenu(page, 'Export your list');
  await page.getByRole('radio', { name: 'Addon JSON' }).click();
  await press(page, 'Copy');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toContain('"transportUrl"');

  const other = await anotherDevice(browser, world.app);
  await signIn(other, await backend.createAccount());
  await openAddons(other);
  await chooseFromMenu(other, 'Import a list');
  await other.getByRole('textbox', { name: 'URLs' }).press('ControlOrMeta+V');
  await press(other, 'Import');
  await expect(other.getByText('Added: Addon 2, Addon 1, Addon 3.')).toBeVisible();
  await press(other, 'Close');
  expect(await namesOf(other)).toEqual(['Cinemeta', 'OpenSubtitles V3', 'Addon 2', 'Addon 1', 'Addon 3']);
  await other.close();
});

test("the account’s devices have the same add-ons, and a device that can't reach the account says so", async ({
  page,
  browser,
  world,
}) => {
  test.slow(true, 'several apps at once');
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await signIn(page, account);
  await openAddons(page);
  const other = await anotherDevice(browser, world.app);
  await signIn(other, account);
  await openAddons(other);
  await expect(addonCards(other)).toHaveCount(2);

  await add(page, host.manifestUrls[0]!);
  await expect(addonCards(other)).toHaveCount(3);

  const failureOn = (device: Page) =>
    device.getByText('Could not sync your addons. Showing what is saved on this device.');
  const failure = failureOn(page);
  await backend.planResponse({ path: '/sync/addons', method: 'GET', status: 503, times: 1000 });
  await page.getByRole('switch', { name: 'Turn Addon 0 off' }).click();
  await expect(failure).toBeVisible();
  await expect(addonCards(other).last()).toHaveAccessibleDescription(/^Addon 0, position 3\. Catalog, Sources\./);
  const newest = await anotherDevice(browser, world.app);
  await signIn(newest, account);
  await openAddons(newest);
  await expect(failureOn(newest)).toBeVisible();
  await expect(newest.getByText('Add your first addon')).toBeHidden();
  await backend.reset();
  await expect(addonCards(newest)).toHaveCount(3);
  await expect(addonCards(other).last()).toHaveAccessibleDescription(/^Addon 0, position 3\. Off\./);
  await expect(failure).toBeHidden();
  await Promise.all([other.close(), newest.close()]);
});

test('after signing out a guest has the default add-ons, and is told if none is enabled', async ({ page, world }) => {
  await disableTimeouts(page, MANIFEST_TIMEOUT_MS);
  await signIn(page, await backendClient(world.backend).createAccount());
  await openAddons(page);
  const [link = ''] = host.manifestUrls;
  let letThrough = () => {};
  const held = new Promise<void>((resolve) => {
    letThrough = resolve;
  });
  const isForLink = (request: Request) => request.postData()?.includes(link) ?? false;
  await page.route('**/http', async (route) => {
    if (isForLink(route.request())) await held;
    await route.continue();
  });
  await add(page, link);
  await press(page, 'Go back');
  await openSettings(page, 'Account');
  await press(page, 'Sign out');
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  await press(page, 'Continue without account');
  await expect(card(page, 'The Quiet Machine').first()).toBeVisible();
  // The link that the account was adding must not reach the guest.
  const responded = page.waitForResponse((response) => isForLink(response.request()));
  letThrough();
  await responded;
  await openSettings(page, 'Addons');
  for (const name of ['Cinemeta', 'OpenSubtitles V3'])
    await page.getByRole('switch', { name: `Turn ${name} off` }).click();
  await press(page, 'Go back');
  await openTab(page, 'Home');
  await expect(heading(page, 'No catalog is switched on')).toBeVisible();
  await openTab(page, 'Discover');
  await expect(heading(page, 'Nothing to browse')).toBeVisible();
  await press(page, 'Manage addons');
  await expect(page.getByRole('switch', { name: 'Turn Cinemeta on' })).toBeVisible();
});

test('an add-on that one of several profiles switched off can be switched on when that profile is the last', async ({
  page,
  world,
}) => {
  const account = await accountWithAddons(world.backend, host.manifestUrls.slice(0, 1));
  const { profileId } = account;
  const addonId = (await account.request('GET', '/sync/addons')).addons[0].id;
  await account.request('POST', '/sync/settings', { profileId, settings: { disabledAddonIds: [addonId] } });
  await signIn(page, account);
  await openSettings(page, 'Addons');
  const addon = addonCards(page).first();
  await expect(addon).toContainText('Off for this profile');
  await addon.click();
  await page.getByRole('switch', { name: / on for this profile$/ }).click();
  await expect(addon).not.toContainText('Off for this profile');
});

test('Home on a kid’s profile shows only titles for kids', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount({ profileName: 'Anna' });
  await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signIn(page, account, 'Tim');
  await expect(page.getByRole('button', { name: /^Pip and the Cloud Whale/ }).first()).toBeVisible();
  await expect(page.getByRole('button', { name: /^The Quiet Machine/ })).toHaveCount(0);
});
