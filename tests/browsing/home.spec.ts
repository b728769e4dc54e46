import type { Page } from '@playwright/test';
import { DOUBLE_TAP_MS } from '../../src/platform/input/presses';
import { type AccountDevice, backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test, type World } from '../kinzo';
import { sampleServer } from '../mediaServers';
import { enterAsGuest, signIn } from '../pages/enter';
import { centreOf } from '../pages/finger';
import { card, sampleTitles, watchPartOf } from '../pages/libraryPage';
import { button, openTab, press } from '../pages/locators';
import { expectPlaying, offerSources, sourceRow, videoState } from '../pages/playerPage';
import { linkServer } from '../pages/serverPages';
import { openSettings } from '../pages/settingsPage';
import { planSample, resetSamples } from '../samples';

const row = (page: Page, name: string) => page.getByRole('heading', { name, level: 2, exact: true });
const rows = (page: Page) => page.getByRole('heading', { level: 2 });

const fail = (world: World, path: string) => planSample(world, { path, status: 500, times: 100 });

/** Signs in with a series and a film started on another device. Ends on Home. */
async function enterHavingWatched(page: Page, world: World): Promise<AccountDevice> {
  const account = await backendClient(world.backend).createAccount();
  for (const title of await sampleTitles(world, 'Neon Harbor', 'Harbour Lights')) await watchPartOf(account, title);
  await signIn(page, account);
  return account;
}

test('Home shows a film in the hero, Continue Watching, and rows in the chosen order', async ({ page, world }) => {
  const account = await enterHavingWatched(page, world);
  await expect(page.getByRole('heading', { level: 1 })).toBeVisible();
  await expect(rows(page).first()).toHaveText('Continue Watching');
  await expect(rows(page).nth(1)).toHaveText('Popular Movies');

  const watched = page.getByRole('button', { description: /S1 E1 · \d+m left$/ });
  const title = /"(.+?)"/.exec(await watched.ariaSnapshot())![1]!;
  const settings = { homeRowOrder: ['popularSeries', 'continue'] };
  await account.request('POST', '/sync/settings', { profileId: account.profileId, settings });
  await expect(rows(page).first()).toHaveText('Popular TV Shows');
  await expect(rows(page).nth(1)).toHaveText('Continue Watching');

  await watched.scrollIntoViewIfNeeded();
  // Waits until the list stops scrolling, since a scroll event after the touch would cancel the long press.
  await (await watched.elementHandle())!.waitForElementState('stable');
  const { x, y } = (await watched.boundingBox())!;
  const finger = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    finger.send('Input.dispatchTouchEvent', { type, touchPoints });
  await touch('touchStart', [{ x: x + 60, y: y + 60 }]);
  await expect(page.getByRole('heading', { name: title })).toBeVisible();
  await touch('touchEnd', []);
  await press(page, 'Remove from Continue Watching');
  await press(page, 'Remove');
  await expect(watched).toHaveCount(0);
  await expect(row(page, 'Continue Watching')).toBeVisible();
});

test('the title just watched is visible, however far its row was scrolled', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const names = ['Neon Harbor', 'Kingdom of Embers', 'Static Bloom', 'The Quiet Machine', 'Harbour Lights'];
  const titles = await sampleTitles(world, ...names);
  for (const title of titles) await watchPartOf(account, title);
  await signIn(page, account);
  // The title watched first is the last one in the row.
  const card = page.getByRole('button', { name: names[0]!, exact: true });
  const row = page.getByRole('button', { description: /left$/ });
  await row.first().focus();
  for (const _ of names.slice(1)) await page.keyboard.press('ArrowRight');
  await expect(card).toBeFocused();
  await expect(row.first()).not.toBeInViewport();
  await watchPartOf(account, titles[0]!, 900);
  await expect(row.first()).toHaveAccessibleName(names[0]!);
  await expect(card).toBeInViewport({ ratio: 0.9 });
});

test('in a wide window Play resumes the first film', async ({ page, world }) => {
  await page.setViewportSize({ width: 1280, height: 800 });
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const account = await backendClient(world.backend).createAccount();
  for (const title of await sampleTitles(world, 'The Quiet Machine')) await watchPartOf(account, title, 70);
  await signIn(page, account);
  await expect(row(page, 'Continue Watching')).toBeVisible();
  await press(page, 'Play');
  await expectPlaying(page);
  expect((await videoState(page)).time).toBeGreaterThan(69);
});

test('in a wide window Play finds sources for a film whose catalogue has ids of its own', async ({ page, world }) => {
  await page.setViewportSize({ width: 1280, height: 800 });
  const [known] = await sampleTitles(world, 'The Quiet Machine');
  const film = { id: 'tmdb:7', type: 'movie', name: 'Number Seven' };
  const meta = { ...film, behaviorHints: { defaultVideoId: known!.imdbId } };
  await planSample(world, { path: '/cinemeta/catalog/movie/top', body: { metas: [film] } });
  await planSample(world, { path: '/cinemeta/meta/movie/tmdb:7', body: { meta }, times: 100 });
  const details = page.waitForResponse((response) => !!response.request().postData()?.includes('/meta/movie/tmdb:7'));
  await enterAsGuest(page);
  await (await details).finished();
  await press(page, 'Play');
  await expect(sourceRow(page, 'Quiet').first()).toBeVisible();
});

test('every row adapts to the width after a rotation', async ({ page, world }) => {
  await enterHavingWatched(page, world);
  await expect(row(page, 'Popular Movies')).toBeVisible();
  await expect(row(page, 'Continue Watching')).toBeVisible();
  await page.setViewportSize({ width: 915, height: 412 });
  for (const name of ['Continue Watching', 'Popular Movies']) {
    await expect.poll(async () => (await row(page, name).locator('..').boundingBox())?.width, name).toBe(915);
  }
});

test('a description with space for only one line fits on the screen', async ({ page }) => {
  await page.setViewportSize({ width: 360, height: 500 });
  await enterAsGuest(page);
  await expect(page.getByText(/^Under the desert lies a machine/)).toBeInViewport({ ratio: 1 });
});

test('a catalogue that fails has no row until it responds, and the others have theirs', async ({ page, world }) => {
  // Presses that are ignored for a moment stay ignored.
  await disableTimeouts(page, DOUBLE_TAP_MS);
  await fail(world, '/cinemeta/catalog/series/top');
  await enterAsGuest(page);
  await expect(row(page, 'Popular Movies')).toBeVisible();
  await expect(row(page, 'Featured Movies')).toBeVisible();
  await expect(row(page, 'Popular TV Shows')).toHaveCount(0);
  await resetSamples(world);
  await expect(row(page, 'Popular TV Shows')).toBeVisible();
  // The late row has moved the others, so a press may be meant for another title.
  const { x, y } = await centreOf(card(page, 'The Quiet Machine').first());
  await page.mouse.click(x, y);
  await expect(row(page, 'Popular Movies')).toBeVisible();
  await openTab(page, 'Discover');
  await expect(button(page, /^Search movies/)).toBeVisible();
});

test('if no add-on can be reached Home says so, and shows its rows once they are back', async ({ page, world }) => {
  for (const addon of ['cinemeta', 'lantern']) await fail(world, `/${addon}/catalog`);
  await enterAsGuest(page);
  await expect(page.getByRole('heading', { name: "Couldn't reach your addons" })).toBeVisible();
  await resetSamples(world);
  await expect(row(page, 'Popular Movies')).toBeVisible();
});

test('Continue Watching stays next to the error while no add-on can be reached', async ({ page, world }) => {
  for (const addon of ['cinemeta', 'lantern']) await fail(world, `/${addon}/catalog`);
  await enterHavingWatched(page, world);
  await expect(row(page, 'Continue Watching')).toBeVisible();
  const notice = page.getByRole('heading', { name: "Couldn't reach your addons" });
  await press(page, 'Try again');
  await expect(notice).toBeVisible();
  await expect(row(page, 'Continue Watching')).toBeVisible();
  await resetSamples(world);
  await expect(row(page, 'Popular Movies')).toBeVisible();
  await expect(notice).toHaveCount(0);
});

test('Home says that no catalogue is switched on, with and without Continue Watching', async ({ page, world }) => {
  const account = await enterHavingWatched(page, world);
  await openSettings(page, 'Addons');
  await page.getByRole('switch', { name: 'Turn Cinemeta off' }).click();
  await press(page, 'Go back');
  // A new server's rows are hidden.
  const server = await sampleServer(world, 'jellyfin');
  await server.watch('Neon Harbor', 60);
  await linkServer(page, server);
  const notice = page.getByRole('heading', { name: 'No catalog is switched on' });
  await page.setViewportSize({ width: 1093, height: 486 });
  await expect(row(page, 'Continue Watching')).toBeVisible();
  await expect(notice).toBeInViewport({ ratio: 1 });
  const onServers = row(page, 'Continue watching on your servers');
  await expect(onServers, 'its only film is in Continue Watching').toHaveCount(0);

  const { profileId } = account;
  const hiddenRows = async () =>
    (await account.request('GET', `/sync/snapshot?profileId=${profileId}`)).data.settings.values?.hiddenHomeRows;
  await expect.poll(hiddenRows).toHaveLength(2);
  const serverRows = await hiddenRows();
  const hide = (hiddenHomeRows: string[]) =>
    account.request('POST', '/sync/settings', { profileId, settings: { hiddenHomeRows } });
  await hide(['continue', ...serverRows]);
  await expect(row(page, 'Continue Watching')).toHaveCount(0);
  await expect(onServers).toBeVisible();
  await expect(notice).toBeVisible();
  await expect(page.getByRole('heading', { name: 'Nothing found yet' })).toHaveCount(0);
  await hide(['continue']);
  await expect(row(page, `${server.name}: Movies`)).toBeVisible();
  await expect(notice).toHaveCount(0);
});

test("a row that loads late doesn't move what is visible further down", async ({ page, world }) => {
  // Otherwise, rows still move while they appear.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await fail(world, '/cinemeta/catalog/movie/top');
  await enterAsGuest(page);
  await row(page, 'Featured TV Shows').waitFor();
  await page.mouse.move(200, 500);
  // Wheel scrolling is animated, and can pause on a busy machine.
  const scrolled = page.evaluate(
    () => new Promise((resolve) => document.addEventListener('scrollend', () => resolve(null), { capture: true })),
  );
  await page.mouse.wheel(0, 700);
  await scrolled;
  const top = async () => Math.round((await row(page, 'Featured Movies').boundingBox())!.y);
  const before = await top();
  expect(before).toBeLessThan(500);
  await resetSamples(world);
  await page.context().setOffline(true);
  await page.context().setOffline(false);
  await row(page, 'Popular Movies').waitFor();
  // Retried, since the list corrects its position after it has drawn the row.
  await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThan(3);
});

test('a series returns to Continue Watching when its next episode is released while Home is open', async ({
  page,
  world,
}) => {
  const read = async (path: string) => (await fetch(world.samples + path)).json();
  // A series with an episode this week.
  const { id, name } = (await read('/lantern/catalog/series/next.json')).metas[0];
  const { videos } = (await read(`/cinemeta/meta/series/${id}.json`)).meta;
  const next = videos.findIndex(({ released }: { released: string }) => Date.parse(released) > Date.now());
  const { season, episode } = videos[next - 1];
  const account = await backendClient(world.backend).createAccount();
  const [begun] = await sampleTitles(world, 'Harbour Lights');
  await watchPartOf(account, begun!);
  await watchPartOf(account, { imdbId: id, type: 'series', title: name, season, episode }, 2700);
  await page.clock.install({ time: Date.parse(videos[next].released) - 600_000 });
  await signIn(page, account);
  const card = (title: string) =>
    row(page, 'Continue Watching').locator('../..').getByRole('button', { name: title, exact: true });
  await expect(card('Harbour Lights')).toBeVisible();
  await expect(card(name)).toHaveCount(0);
  await page.clock.fastForward(660_000);
  await expect(card(name)).toBeVisible();
});
