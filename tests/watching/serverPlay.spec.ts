import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test, type World } from '../kinzo';
import { type SampleServer, sampleServer } from '../mediaServers';
import { expectAccessible } from '../pages/accessibility';
import { comeBack, signIn } from '../pages/enter';
import { button, described, openTab } from '../pages/locators';
import {
  expectPlaying,
  offerSources,
  openTitle,
  pauseAt,
  placeOnTrack,
  pressControl,
  pressPlay,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { expectStatus, linkServer } from '../pages/serverPages';
import { openSettings } from '../pages/settingsPage';
import { planSample } from '../samples';

test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false });

// Each test links a server and plays several times.
test.slow();

const FILM = 'The Quiet Machine';
const TWO_VOICES = 'Neon Harbor';
const SECOND = 10_000_000;

const radio = (page: Page, name: string | RegExp) => page.getByRole('radio', { name });

async function cardServer(world: World, flavor: SampleServer['flavor']): Promise<SampleServer> {
  const server = await sampleServer(world, flavor);
  await server.set({ playsTestCard: true });
  return server;
}

async function enterLinked(page: Page, world: World, server: SampleServer): Promise<AccountDevice> {
  const account = await backendClient(world.backend).createAccount();
  await signIn(page, account);
  await linkServer(page, server);
  return account;
}

const expectPast = (page: Page, second: number) =>
  expect.poll(async () => (await videoState(page)).time).toBeGreaterThan(second);

/** Bodies of the successful requests whose path has this ending. */
const reports = async (server: SampleServer, ending: string) =>
  (await server.log()).filter(({ path, status }) => path.endsWith(ending) && status === 204).map(({ body }) => body);

async function playFromServer(page: Page, name: string): Promise<void> {
  await pressPlay(page, name);
  await expect(page.getByTestId('source-row').first()).toContainText('Direct play');
  await sourceRow(page, 'Direct play').click();
  await expectPlaying(page);
}

/** Drags the seek bar to a second without releasing, and waits for the thumbnail. */
async function expectThumbnail(page: Page, second: number): Promise<void> {
  const from = await placeOnTrack(page, 10);
  const to = await placeOnTrack(page, second);
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 4 });
  const picture = page.getByRole('tooltip').locator('..').locator('img[src^="data:image/jpeg"]');
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  await page.mouse.up();
}

/** Collects the server tokens that the page uses, and everything it sends to the backend or logs. */
function watchForLeaks(page: Page, world: World) {
  const tokens = new Set<string>();
  const sent: string[] = [];
  page.on('console', (message) => sent.push(`console ${message.text()}`));
  page.on('websocket', (socket) => socket.on('framesent', ({ payload }) => sent.push(`socket ${payload}`)));
  page.on('request', (request) => {
    const text = `${request.url()} ${request.postData() ?? ''}`;
    const token = /Token=\\"(\w+)/.exec(text)?.[1];
    if (token) tokens.add(token);
    if (text.includes(world.backend)) sent.push(text);
  });
  const stored = () =>
    page.evaluate(async () => {
      const done = <Value>(request: IDBRequest<Value>) =>
        new Promise<Value>((resolve) => request.addEventListener('success', () => resolve(request.result)));
      const values = (await done(indexedDB.open('kinzo-store-1'))).transaction('values').objectStore('values');
      const [keys, texts] = await Promise.all([done(values.getAllKeys()), done(values.getAll())]);
      return keys.map((key, index) => `${key} ${JSON.stringify(texts[index])}`);
    });

  return async (server: SampleServer, afterCall = '/user/history') => {
    await expect.poll(() => sent.some((text) => text.includes(afterCall))).toBe(true);
    const all = [...sent, ...(await stored())];
    const hosts = [server.address, server.learnedAddress ?? []].flat().map((address) => new URL(address).host);
    const holdsEntry = (text: string) => text.includes('serverId') || text.startsWith('media_server_alternates');
    expect(tokens.size).toBe(1);
    expect(all.filter((text) => [...tokens].some((token) => text.includes(token)))).toEqual([]);
    expect(all.filter((text) => !holdsEntry(text) && hosts.some((host) => text.includes(host)))).toEqual([]);
  };
}

test("Jellyfin: a film resumes from Home at the server's position, is reported, and is marked as watched at its end", async ({
  page,
  world,
}) => {
  const expectNoLeak = watchForLeaks(page, world);
  const server = await cardServer(world, 'jellyfin');
  await server.watch(FILM, 40);
  await enterLinked(page, world, server);
  await expect(page.getByText('Continue watching on your servers')).toBeVisible();

  await described(page, /left$/, FILM).click();
  await expectPlaying(page);
  await expectPast(page, 39);
  expect(await reports(server, '/Playing')).toMatchObject([{ PlayMethod: 'DirectPlay', PositionTicks: 40 * SECOND }]);

  await pauseAt(page, 60);
  await expect.poll(async () => (await reports(server, '/Progress')).at(-1)).toMatchObject({ EventName: 'pause' });
  await expectThumbnail(page, 95);
  expect(await server.item(FILM)).toMatchObject({ isPlayed: false });
  await pauseAt(page, 116);
  await expect.poll(() => server.item(FILM)).toMatchObject({ isPlayed: true });
  await pressControl(page, 'Close player');
  await expect.poll(() => reports(server, '/Stopped')).toHaveLength(1);
  await expectNoLeak(server);
  await expect(page.getByRole('tab', { name: 'Home', selected: true })).toBeVisible();
  await expect(page.getByText('Continue watching on your servers')).toBeHidden();
});

test('"Start from beginning" ignores the position on the server', async ({ page, world }) => {
  const server = await cardServer(world, 'jellyfin');
  await enterLinked(page, world, server);
  await playFromServer(page, FILM);
  await pauseAt(page, 30);
  await pressControl(page, 'Close player');
  await expect.poll(() => reports(server, '/Stopped')).toHaveLength(1);
  await server.watch(FILM, 80);
  await button(page, 'Back').click();
  await button(page, 'More title actions').click();
  await button(page, 'Start from beginning').click();
  await sourceRow(page, 'Direct play').click();
  await expectPlaying(page);
  expect((await videoState(page)).time).toBeLessThan(30);
});

test('Home shows what was played elsewhere, and keeps it while the server restarts, except removed titles', async ({
  page,
  world,
}) => {
  const server = await cardServer(world, 'emby');
  await server.watch(FILM, 40);
  await enterLinked(page, world, server);
  await expect(described(page, /left$/, FILM)).toBeVisible();
  await server.watch('Small Hours 1x2', 40);
  await comeBack(page);
  await expect(described(page, /left$/, 'Small Hours')).toBeVisible();
  await described(page, /left$/, FILM).click();
  await expectPlaying(page);
  await pauseAt(page, 60);
  await server.set({ condition: 'starting' });
  await pressControl(page, 'Close player');
  const asked = async () => (await server.log()).filter(({ path, status }) => /Resume$/i.test(path) && status === 503);
  await expect.poll(async () => (await asked()).length).toBeGreaterThan(1);
  await expect(described(page, /left$/, 'Small Hours')).toBeVisible();
  await described(page, /left$/, FILM).click({ button: 'right' });
  await button(page, 'Remove from Continue Watching').click();
  await button(page, 'Remove').click();
  await expect(described(page, /left$/, FILM)).toBeHidden();
});

test('an episode that is left at "Up Next" counts as watched on the server', async ({ page, world }) => {
  const server = await cardServer(world, 'jellyfin');
  // Without marked credits, the episode isn't over yet when "Up Next" appears.
  await server.next({ path: '/MediaSegments', status: 404, times: 100 });
  await planSample(world, { path: '/introdb', status: 404, times: 100 });
  await enterLinked(page, world, server);
  await playFromServer(page, 'Small Hours');
  await pauseAt(page, 62);
  await pressControl(page, 'Play');
  await button(page, 'Play Now').click();
  await expect.poll(() => server.item('Small Hours 1x1')).toMatchObject({ isPlayed: true });
});

test('a silent server delays no source of an add-on, and "none" only shows after its timeout', async ({
  page,
  world,
}) => {
  const server = await cardServer(world, 'jellyfin');
  // The timeouts of the search and of its requests, after which the sources would show in any case.
  for (const ms of [5000, 6000, 30_000]) await disableTimeouts(page, ms);
  await enterLinked(page, world, server);
  await server.set({ condition: 'silent' });
  await pressPlay(page, FILM);
  await expect(page.getByTestId('source-row').first()).toBeVisible();

  await server.set({ condition: 'up' });
  await offerSources(world, {});
  // The server has another name for the film.
  const { id } = await server.item('Mitternacht im Planetarium');
  await server.next({ path: `/Items/${id}/PlaybackInfo`, delayMs: 3000 });
  await page.goto('/');
  await pressPlay(page, 'Midnight at the Orrery');
  const result = sourceRow(page, 'Direct play').or(button(page, 'Retry'));
  await result.waitFor();
  // Read only once, since "Retry" would soon be replaced by the source.
  expect(await result.innerText()).toContain('Direct play');

  for (const [condition, reason] of [
    ['off', 'Server offline'],
    ['starting', 'Server starting, try again in a moment.'],
  ] as const) {
    await server.set({ condition });
    await page.goto('/');
    await pressPlay(page, TWO_VOICES);
    await expect(page.getByText(reason)).toBeVisible();
    await server.set({ condition: 'up' });
    await button(page, 'Try again').click();
    await expect(sourceRow(page, 'Direct play')).toBeVisible();
  }
});

test('Emby at its reported address: direct play and conversion, with thumbnails, and a stop report when the page closes', async ({
  page,
  world,
}) => {
  const expectNoLeak = watchForLeaks(page, world);
  const server = await cardServer(world, 'emby');
  await enterLinked(page, world, server);
  await server.set({ closedPorts: [Number(new URL(server.address).port)] });
  await page.reload();
  await playFromServer(page, FILM);
  await pauseAt(page, 30);
  await expectThumbnail(page, 50);
  await pressControl(page, 'Close player');
  await expect.poll(() => reports(server, '/Stopped')).toHaveLength(1);

  await server.set({ canPlayDirectly: false });
  await page.goto('/');
  await pressPlay(page, TWO_VOICES);
  await sourceRow(page, 'Converted by your server').click();
  await expectPlaying(page);
  await pauseAt(page, 70);
  await expectNoLeak(server);

  await page.close({ runBeforeUnload: true });
  await expect
    .poll(() => reports(server, '/Stopped'))
    .toMatchObject([{ PlayMethod: 'DirectPlay' }, { PlayMethod: 'Transcode' }]);
});

test('a file that fails is converted at the same position, and keeps the audio track chosen in the panel', async ({
  page,
  world,
}) => {
  const expectNoLeak = watchForLeaks(page, world);
  const server = await sampleServer(world, 'jellyfin');
  await server.watch(TWO_VOICES, 40);
  const { id } = await server.item(TWO_VOICES);
  // Starts the conversion early, since it may take longer than the player's timeout on a busy machine.
  await fetch(`${server.address}/videos/${id}/main.m3u8?ApiKey=${(await server.signIn('test')).token}`);
  await server.next({ path: `/Videos/${id}/stream`, status: 200, body: 'no film', times: 100 });
  await enterLinked(page, world, server);
  await described(page, /left$/, TWO_VOICES).click();
  await expectPlaying(page);
  await expectPast(page, 39);
  expect(await reports(server, '/Stopped')).toMatchObject([{ Failed: true, PlayMethod: 'DirectPlay' }]);

  await pauseAt(page, 70);
  await pressControl(page, 'Subtitles');
  await radio(page, /Living Room/)
    .first()
    .click();
  await pressControl(page, 'Subtitles');
  const chosen = await page.getByRole('radio', { name: /Living Room/, checked: true }).innerText();
  await page.keyboard.press('Escape');
  await pressControl(page, 'Audio');
  await page.getByRole('dialog').getByRole('radio', { checked: false }).click();
  await expect.poll(async () => (await reports(server, '/Playing')).at(-1)).toMatchObject({ AudioStreamIndex: 2 });
  await pressControl(page, 'Play');
  await expectPlaying(page);
  await expectPast(page, 69);
  expect(await reports(server, '/ActiveEncodings')).toHaveLength(1);
  await pressControl(page, 'Subtitles');
  await expect(radio(page, chosen.replace('\n', ' ')).first()).toBeChecked();
  await page.keyboard.press('Escape');
  await pauseAt(page, 80);
  await pressControl(page, 'Close player');
  const seen = await reports(server, '/Playing');
  await described(page, /left$/, TWO_VOICES).click();
  await expect
    .poll(async () => (await reports(server, '/Playing')).slice(seen.length))
    .toContainEqual(expect.objectContaining({ PlayMethod: 'Transcode', AudioStreamIndex: 2 }));
  await expectNoLeak(server);
});

test('switching the source stops playback on the server, and a failed conversion is reported', async ({
  page,
  world,
}) => {
  const server = await cardServer(world, 'jellyfin');
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  await enterLinked(page, world, server);
  await playFromServer(page, FILM);
  await pauseAt(page, 30);
  await pressControl(page, 'Change source');
  await sourceRow(page, 'Test card').click();
  await pressControl(page, 'Play');
  await expectPlaying(page);
  await pauseAt(page, 60);
  await pressControl(page, 'Close player');
  await expect(sourceRow(page, 'Direct play')).toBeVisible();
  expect(await reports(server, '/Stopped')).toHaveLength(1);
  expect(Math.floor((await server.item(FILM)).positionTicks! / SECOND)).toBe(30);

  const { id } = await server.item(FILM);
  await server.next({ path: `/Videos/${id}/stream`, status: 404, times: 100 });
  await server.next({ path: `/videos/${id}/master`, status: 404, times: 100 });
  await sourceRow(page, 'Direct play').click();
  const failure = page.getByRole('alertdialog', {
    name: 'Your server cannot send this in a format this device can play.',
  });
  await expect(failure).toBeVisible();
  await expectAccessible(page);
  expect(Math.floor((await server.item(FILM)).positionTicks! / SECOND)).toBe(30);
});

test('a title marked while the server is off is synced when it is back, and new films show on Home', async ({
  page,
  world,
}) => {
  const server = await cardServer(world, 'emby');
  const account = await enterLinked(page, world, server);
  const rowsOf = async () =>
    JSON.stringify(await account.request('GET', '/sync/snapshot')).match(/mediaserver:[\w-]+:movies/g);
  await expect.poll(rowsOf).not.toBeNull();
  const { settings } = (await account.request('GET', '/sync/snapshot')).data;
  const shown = { ...settings, homeRowOrder: await rowsOf(), hiddenHomeRows: [] };
  await account.request('POST', '/sync/settings', { profileId: account.profileId, settings: shown });
  await expect(page.getByText(`${server.name}: Movies`)).toBeVisible();

  await server.set({ condition: 'off' });
  await openTitle(page, FILM);
  await button(page, 'More title actions').click();
  await button(page, 'Mark as watched').click();
  await button(page, 'Go back').click();
  expect(await server.item(FILM)).toMatchObject({ isPlayed: false });
  await server.set({ condition: 'up' });
  await button(page, 'Refresh').click();
  await expect.poll(() => server.item(FILM)).toMatchObject({ isPlayed: true });
});

for (const flavor of ['jellyfin', 'emby'] as const) {
  test(`${flavor}: the first device signs in a second one, and the backend sees no token`, async ({
    page,
    browser,
    world,
  }) => {
    const expectNoLeak = watchForLeaks(page, world);
    const server = await cardServer(world, flavor);
    const account = await enterLinked(page, world, server);
    await expect
      .poll(async () => JSON.stringify(await account.request('GET', '/sync/snapshot')))
      .toContain(server.name);

    const second = await (await browser.newContext({ baseURL: world.app })).newPage();
    await signIn(second, account);
    await openSettings(second, 'Connections');
    await button(second, new RegExp(`^${server.name}.*Sign in on this device`)).click();
    await button(second, 'Sign in').click();
    const prompt = page.getByRole('heading', { name: `wants to sign in to ${server.name}.` });
    const ask = async () => {
      await expect(prompt).toBeHidden();
      await button(second, 'Sign in with my other device').click();
      await expect(prompt).toBeVisible();
    };
    await ask();
    if (flavor === 'jellyfin') {
      await button(second, 'Cancel').click();
      await ask();
    } else {
      await button(page, 'Deny').click();
      await expect(second.getByText('Not approved.')).toBeVisible();
      await ask();
      // A dismissed request is still listed on the server's page.
      await page.keyboard.press('Escape');
      await openTab(page, 'Settings');
      await expect(prompt).toBeHidden();
    }
    await button(page, 'Approve').click();
    await expectStatus(second, 'Online');
    await expectNoLeak(server, '/approve');
    await second.context().close();
  });
}
