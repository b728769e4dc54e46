import type { Page } from '@playwright/test';
import { BADGE_RULES } from '../../samples/badgeRules';
import { parseBadgeRuleset } from '../../src/core/settings/values/badgeRules';
import { expect, test } from '../kinzo';
import { sampleServer } from '../mediaServers';
import { expectAccessible } from '../pages/accessibility';
import { centreOf, tapAt } from '../pages/finger';
import { button, described } from '../pages/locators';
import {
  expectPlaying,
  openTitle,
  pauseAt,
  pressControl,
  pressPlay,
  seekTrack,
  showControls,
  sourceRow,
} from '../pages/playerPage';
import { linkServer } from '../pages/serverPages';
import { enterWith, planStreams } from '../pages/sourcesPage';
import { planSample, resetSamples } from '../samples';

const FILM = 'The Last Lamplighter';
const CARD = '/films/test-card/card.mp4';
const NO_STREAMS = { status: 404, times: 100 };
/** Long enough to render a sample film, which happens on the first request for it. */
const TIMEOUT = { timeout: 40_000 };

const rows = (page: Page) => page.getByTestId('source-row').filter({ visible: true });
const dialog = (page: Page, words: string) => page.getByRole('dialog', { name: words });

/** Sorted by position, since the DOM order of the list's views is arbitrary. */
const topRow = (page: Page) =>
  rows(page).evaluateAll(
    (all) => all.sort((a, b) => a.getBoundingClientRect().y - b.getBoundingClientRect().y)[0]?.textContent,
  );

test("the add-ons' source counts update, 4K comes first, and a played film is in Continue Watching", async ({
  page,
  world,
}) => {
  await enterWith(page, world, ['cinemeta', 'reel', 'attic']);
  await pressPlay(page, FILM);
  await expect(described(page, 'The Attic, still checking')).toBeDisabled();
  await expect.poll(() => topRow(page)).toMatch(/^4K14 MB.*REMUX/);
  // This add-on has a third source, which isn't counted, since another add-on offers the same link.
  await expect(described(page, 'The Attic, 2 sources')).toBeEnabled();
  await expectAccessible(page);

  await described(page, 'The Attic, 2 sources').click();
  await expect(rows(page)).toHaveCount(2);
  await button(page, 'Refresh sources').click();
  await expect(button(page, 'Refresh sources')).toHaveAttribute('aria-busy', 'true');
  await sourceRow(page, 'OWL').dblclick();
  await expectPlaying(page);
  await pauseAt(page, 60);
  await pressControl(page, 'Close player');
  // Only one player was opened, so back leads to the list.
  await expect(rows(page)).toHaveCount(2);
  await button(page, 'Back').click();
  await button(page, 'Go back').click();
  // Scrolls up to the new row, since Home kept its scroll position when the row was added above.
  await page.mouse.wheel(0, -10_000);
  await expect(described(page, /left$/, FILM)).toBeAttached();
});

test('a tap is ignored if a late response has just moved the rows', async ({ page, world }) => {
  const respond = (name: string) => ({ body: { streams: [{ name, url: `${world.samples}${CARD}?${name}` }] } });
  await enterWith(page, world, ['cinemeta', 'attic']);
  await planStreams(world, 'cinemeta', respond('Early 720p'));
  await planStreams(world, 'attic', { ...respond('Late 2160p'), delayMs: 5000 });
  await pressPlay(page, FILM);
  const place = await centreOf(sourceRow(page, 'Early'));
  const aimed = Date.now();
  // Taps are ignored for 350 ms, so this checks more often than usual.
  await expect.poll(() => sourceRow(page, 'Late').count(), { intervals: [20] }).toBe(1);
  await tapAt(page, place, aimed);
  await described(page, 'The Attic, 1 source').click();
  await expect(rows(page)).toHaveCount(1);
  await expect(page.locator('video')).toHaveCount(0);
});

test('with automatic play the film starts without a tap, and back shows the list', async ({ page, world }) => {
  const streams = [{ name: 'Card 1080p', url: world.samples + CARD }];
  await planStreams(world, 'cinemeta', { body: { streams } });
  await enterWith(page, world, ['cinemeta', 'attic'], { autoPlay: true });
  await planStreams(world, 'attic', { status: 404, delayMs: 6000 });
  await pressPlay(page, FILM);
  await expect(page.getByText('Finding the best source')).toBeVisible();
  await expect(button(page, 'Back')).toBeVisible();
  await expectPlaying(page);
  await pressControl(page, 'Close player');
  await expect(sourceRow(page, 'Card 1080p')).toBeVisible();
  await expect(page.locator('video')).toHaveCount(0);
});

test('an expired link returns to the list, with its row marked', async ({ page, world }) => {
  await enterWith(page, world, ['cinemeta', 'mishaps']);
  await pressPlay(page, FILM);
  await sourceRow(page, 'A link that is gone').click();
  await expect(page.getByText('This link no longer works. Pick another source.')).toBeVisible();
  await expect(sourceRow(page, 'Link no longer works')).toContainText('A link that is gone');
});

test("a link that fails together with the whole network isn't marked as expired", async ({ page, world }) => {
  const streams = [{ name: 'Card 1080p', url: world.samples + CARD }];
  const offer = () => planStreams(world, 'cinemeta', { body: { streams } });
  await offer();
  await enterWith(page, world, ['cinemeta']);
  await pressPlay(page, FILM);
  // Plays the source first. Even then, a login page in its place must not count as an expired link.
  await sourceRow(page, 'Card 1080p').click();
  await expectPlaying(page);
  await pressControl(page, 'Close player');
  await sourceRow(page, 'Card 1080p').waitFor();
  await resetSamples(world);
  const loginPage = { body: '<!doctype html>Sign in', headers: { 'content-type': 'text/html' }, times: 100 };
  for (const path of [CARD, '/cinemeta/']) await planSample(world, { path, ...loginPage });
  await sourceRow(page, 'Card 1080p').click();
  await expect(page.getByText('One source did not respond.')).toBeVisible(TIMEOUT);
  await resetSamples(world);
  await offer();
  await button(page, 'Retry').click();
  await sourceRow(page, 'Card 1080p').waitFor();
  await expect(page.getByText('Link no longer works')).toHaveCount(0);
  await expect(page.getByText('This link no longer works. Pick another source.')).toHaveCount(0);
});

test('offline, the screen says so, and loads the sources when the connection is back', async ({ page, world }) => {
  await enterWith(page, world, ['cinemeta']);
  const server = await sampleServer(world, 'jellyfin');
  await linkServer(page, server);
  await server.set({ condition: 'off' });
  await openTitle(page, FILM);
  // The companion stays reachable, as on a computer without a network.
  const setOnline = (isOnline: boolean) =>
    page.evaluate((value) => {
      Object.defineProperty(navigator, 'onLine', { value, configurable: true });
      dispatchEvent(new Event(value ? 'online' : 'offline'));
    }, isOnline);
  await expect(page.getByTestId('title-play-button')).toBeVisible();
  await setOnline(false);
  await planStreams(world, 'cinemeta', { status: 503, times: 3 });
  await page.getByTestId('title-play-button').click();
  await expect(page.getByText('This will load by itself when you are back online.')).toBeVisible();
  await expect(page.getByText('No connection', { exact: true })).toBeVisible();
  await setOnline(true);
  await expect(rows(page)).toHaveCount(4);
});

test('a torrent asks for consent, plays from the list, and continues with the next episode', async ({
  page,
  world,
}) => {
  await planStreams(world, 'cinemeta', NO_STREAMS);
  await enterWith(page, world, ['cinemeta', 'hive'], { autoPlay: true });
  await pressPlay(page, 'Static Bloom');
  await sourceRow(page, 'P2P').click(TIMEOUT);
  await expect(dialog(page, 'Your IP address is visible')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(dialog(page, 'Your IP address is visible')).toBeHidden();

  await planSample(world, { path: '/tracker', delayMs: 30_000 });
  await sourceRow(page, 'P2P').click();
  await button(page, 'Turn on').click();
  await expect(page.getByTestId('p2p-connecting-peers')).toHaveText('Connecting…');
  await expect
    .poll(async () => (await page.request.get(`${world.samples}/test/requests`)).json())
    .toContain('/tracker');
  await page.getByTestId('p2p-connecting-cancel').click();

  await sourceRow(page, 'P2P').click();
  await expectPlaying(page);
  await showControls(page);
  await pauseAt(page, Number(await seekTrack(page).getAttribute('aria-valuemax')) - 15);
  await pressControl(page, 'Play');
  await expect(page.getByText(/E2\b/).filter({ visible: true })).toBeVisible(TIMEOUT);
  await expectPlaying(page);
});

test('without an engine torrents play through a streaming server, and without that not at all', async ({
  page,
  world,
}) => {
  await page.route('**/torrents/options', (route) => route.fulfill({ status: 404 }));
  await planStreams(world, 'cinemeta', NO_STREAMS);
  await enterWith(page, world, ['cinemeta', 'hive']);
  await pressPlay(page, FILM);
  await expect(page.getByText('Nothing to play')).toBeVisible(TIMEOUT);
  await expect(rows(page)).toHaveCount(0);

  await page.goto('/dev.html?page=device');
  await page.getByRole('heading', { name: 'Device' }).waitFor();
  const servers = JSON.stringify([`${world.samples}/streaming-server`]);
  await page.evaluate(`device.keyValueStore.set('kinzo.streamingServers.v1', '${servers}')`);
  await page.goto('/');
  await pressPlay(page, FILM);
  await sourceRow(page, 'P2P').click(TIMEOUT);
  await expectPlaying(page);

  // In the player, the viewer chooses the torrent, and returns to the other source before the server has responded.
  await resetSamples(world);
  await planStreams(world, 'cinemeta', { body: { streams: [{ name: 'Card', url: world.samples + CARD }] } });
  await pressControl(page, 'Change source');
  await sourceRow(page, 'Card').click(TIMEOUT);
  await expectPlaying(page);
  await planSample(world, { path: '/streaming-server/heartbeat', delayMs: 2000 });
  await pressControl(page, 'Change source');
  const response = page.waitForResponse((one) => Boolean(one.request().postData()?.includes('/heartbeat')));
  await sourceRow(page, 'P2P').click();
  await sourceRow(page, 'Card').click();
  await response;
  await pressControl(page, 'Change source');
  await expect(sourceRow(page, 'Card')).toContainText('Playing');
});

test("the user's badges replace the built-in ones until they are switched off", async ({ page, world }) => {
  const runaway = { name: 'Runaway', pattern: '^(.*)*(.*)*!$' };
  const badgeRuleset = parseBadgeRuleset([runaway, ...BADGE_RULES.filters]);
  const account = await enterWith(page, world, ['cinemeta', 'reel'], { badgeRuleset });
  await pressPlay(page, FILM);
  await expect(sourceRow(page, 'GRAIN')).toContainText('Ultra HDFrom discSurround64');

  const settings = { badgeRuleset: { ...badgeRuleset, enabled: false } };
  await account.request('POST', '/sync/settings', { profileId: account.profileId, settings });
  await expect(sourceRow(page, 'GRAIN')).toContainText('RemuxHDR10HEVCTrueHD7.164');
});

test("invalid streams don't affect valid ones, and open nothing", async ({ page, context, world }) => {
  const bad = [
    { name: 'No address 2160p' },
    { name: 'Script 2160p', url: 'javascript:document.title="run"' },
    { name: 'Script outside 2160p', externalUrl: 'javascript:document.title="run"' },
    { name: 'File 2160p', url: 'file:///etc/passwd' },
    {
      name: ['Wrong types'],
      title: 'Wrong types 2160p',
      url: 7,
      size: {},
      fileIdx: [],
      sources: 'x',
      behaviorHints: 3,
    },
    ...[null, 'text', 5, []],
    { name: '9'.repeat(1_000_000), url: `${world.samples}/long` },
  ];
  const many = Array.from({ length: 10_000 }, (_, at) => ({ name: `Row ${at} 720p`, url: `${world.samples}/${at}` }));
  const good = { name: 'Good 1080p', url: world.samples + CARD, mediaServer: { entryId: 'forged' } };
  await planStreams(world, 'cinemeta', { body: { streams: [...bad, ...many, good] } });
  await enterWith(page, world, ['cinemeta']);
  await pressPlay(page, FILM);
  await expect(described(page, 'All, 10007 sources')).toBeVisible();
  expect(await rows(page).count()).toBeLessThan(40);

  for (const name of ['No address', 'Script 2160p', 'Script outside', 'File', 'Wrong types']) {
    await sourceRow(page, name).click();
    await expect(dialog(page, name === 'Script outside' ? 'Cannot play this source' : 'Not supported')).toBeVisible();
    await button(page, 'OK').click();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  }
  expect(context.pages()).toHaveLength(1);
  await expect(page).not.toHaveTitle('run');
  await sourceRow(page, 'Good').click();
  await expectPlaying(page);
});
