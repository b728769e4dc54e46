import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { type FilmHost, LISTED_SERIES, LONG_FILM_S } from '../hosts/filmHost';
import { startCompanion } from '../hosts/ownCompanion';
import { test as base, expect, type World } from '../kinzo';
import { signIn } from '../pages/enter';
import { watchPartOf } from '../pages/libraryPage';
import { button, described } from '../pages/locators';
import { chooseEngine, expectPlaying, placeOnTrack, pressControl, showControls } from '../pages/playerPage';
import { planSample } from '../samples';

const FILM = { imdbId: 'tt9910001', title: 'The Last Lamplighter' };
const MP4 = 'Lamplighter.1080p.WEB-DL-FIRST.mp4';

const test = base.extend<{ host: FilmHost }>({
  host: async ({ filmHost, world }, use) => {
    filmHost.reset();
    const noStreams = { path: '/cinemeta/stream', body: { streams: [] }, times: 100 };
    await planSample(world, noStreams);
    await use(filmHost);
  },
});

/** Creates an account whose only sources are the film host's. */
async function createViewer(world: World, host: FilmHost, settings?: object): Promise<AccountDevice> {
  const account = await backendClient(world.backend).createAccount();
  await account.request('PUT', '/sync/addons', { addons: [host.addon], clientUpdatedAt: new Date().toISOString() });
  if (settings) await account.request('POST', '/sync/settings', { profileId: account.profileId, settings });
  return account;
}

const leaveElsewhereAt = (account: AccountDevice, currentTime: number) =>
  account.request('POST', '/user/history', {
    ...FILM,
    mediaType: 'movie',
    profileId: account.profileId,
    clientUpdatedAt: new Date().toISOString(),
    currentTime,
    progressSeconds: currentTime,
    durationSeconds: LONG_FILM_S,
  });

const continueCard = (page: Page) => described(page, /m left/, FILM.title);

/** Continues a film on Home that was left at ten minutes on another device. */
async function continueAtTenMinutes(page: Page, world: World, host: FilmHost): Promise<void> {
  host.state.files = [MP4];
  const account = await createViewer(world, host);
  await leaveElsewhereAt(account, 600);
  await signIn(page, account);
  await continueCard(page).click();
  await expectPlayingFrom(page, 600);
}

const openTitlePage = (page: Page) =>
  page
    .getByRole('button', { name: new RegExp(`^${FILM.title} \\d{4}`) })
    .first()
    .click();

async function pressPlayOnTitlePage(page: Page): Promise<void> {
  await openTitlePage(page);
  await page.getByTestId('title-play-button').click();
}

const position = (page: Page) => page.evaluate(() => document.querySelector('video')?.currentTime ?? 0);

/** Expects video and audio to play from that second, and from no other position before. */
async function expectPlayingFrom(page: Page, second: number): Promise<void> {
  await expect.poll(() => position(page)).toBeGreaterThan(second + 1);
  const { played, soundBytes } = await page.locator('video').evaluate((video: HTMLVideoElement) => ({
    played: video.played.start(0),
    soundBytes: (video as unknown as { webkitAudioDecodedByteCount: number }).webkitAudioDecodedByteCount,
  }));
  expect(Math.abs(played - second)).toBeLessThan(3);
  expect(soundBytes).toBeGreaterThan(0);
  await expect(page.getByRole('progressbar')).toBeHidden();
}

/** Pauses and closes the film. Returns its position in seconds. */
async function leavePlayer(page: Page): Promise<number> {
  await page.keyboard.press('Space');
  await expect(page.getByRole('button', { name: 'Play', exact: true })).toBeVisible();
  const second = await position(page);
  await page.getByRole('button', { name: 'Close player' }).click();
  await expect(page.locator('video')).toHaveCount(0);
  return second;
}

/** Collects the page's error texts from now on, however briefly they are shown. */
const watchForErrorTexts = (page: Page) =>
  page.evaluateHandle(() => {
    const seen = new Set<string>();
    new MutationObserver(() => {
      // biome-ignore lint/performance/useDomNodeTextContent: needs only visible text, with its line breaks
      const text = /.*(?:another source|could not|no longer works).*/i.exec(document.body.innerText)?.[0];
      if (text) seen.add(text);
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
    return seen;
  });

const playbackReports = async (world: World) =>
  (await backendClient(world.backend).telemetry()).flatMap(({ kind, body }) =>
    kind === 'playback-error' ? [body] : [],
  );

test('a film resumes at ten minutes without a request to the add-on, or with a new link if the old one has expired', async ({
  page,
  world,
  host,
}) => {
  await continueAtTenMinutes(page, world, host);
  let leftAt = await leavePlayer(page);

  await page.reload();
  host.state.streamRequests = 0;
  await continueCard(page).click();
  await expectPlayingFrom(page, leftAt);
  expect(host.state.streamRequests).toBe(0);
  leftAt = await leavePlayer(page);

  const errorTexts = await watchForErrorTexts(page);
  host.state.ticket += 1;
  await continueCard(page).click();
  await expectPlayingFrom(page, leftAt);
  leftAt = await leavePlayer(page);

  // The title page plays the cached link. When it fails, the player requests a new one from the add-on without closing.
  host.state.ticket += 1;
  await pressPlayOnTitlePage(page);
  await expectPlayingFrom(page, leftAt);
  await expect
    .poll(async () => (await playbackReports(world)).at(-1))
    .toMatchObject({ errorType: 'recovered', context: expect.stringContaining('recover=link_refresh') });
  expect(await errorTexts.evaluate((seen) => [...seen])).toEqual([]);
});

test('a film loads in a hidden tab that has played nothing before', async ({ browser, world }) => {
  // Playwright keeps its own pages visible, so it doesn't get to see these two tabs.
  const devtools = await browser.newBrowserCDPSession();
  const { browserContextId } = await devtools.send('Target.createBrowserContext');
  const openTab = (url: string) => devtools.send('Target.createTarget', { url, browserContextId });
  const { sessionId } = await devtools.send('Target.attachToTarget', await openTab(world.app));
  const evaluate = async (expression: string) => {
    const params = { expression, awaitPromise: true, returnByValue: true };
    const reply = new Promise<{ message: string }>((resolve) =>
      devtools.once('Target.receivedMessageFromTarget', resolve),
    );
    const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params });
    await devtools.send('Target.sendMessageToTarget', { sessionId, message });
    // There is no result while the page loads.
    return JSON.parse((await reply).message).result?.result.value;
  };
  await expect.poll(() => evaluate('document.body.innerText')).toContain('Continue without account');
  await openTab('about:blank');
  await expect.poll(() => evaluate('document.visibilityState')).toBe('hidden');
  const load = `new Promise((resolve) => {
    const video = document.createElement('video');
    video.onloadeddata = () => resolve(document.visibilityState);
    setTimeout(resolve, 3000, 'not loaded');
    video.src = '${world.samples}/films/test-card/card.mp4';
  })`;
  await expect.poll(() => evaluate(load)).toBe('hidden');
  await devtools.send('Target.disposeBrowserContext', { browserContextId });
});

test('a film resumes at ten minutes from a newly chosen source', async ({ page, world, host }) => {
  host.state.files = [MP4];
  const account = await createViewer(world, host);
  await leaveElsewhereAt(account, 600);
  await signIn(page, account);
  await openTitlePage(page);
  await page.getByRole('button', { name: 'More title actions' }).click();
  await page.getByRole('button', { name: 'Choose source' }).click();
  await page.getByTestId('source-row').click();
  await expectPlayingFrom(page, 600);
});

const THREE = [
  'Lamplighter.2160p.WEB-DL-ONE.mp4',
  'Lamplighter.1080p.WEB-DL-TWO.mp4',
  'Lamplighter.720p.WEB-DL-THREE.mp4',
];
const BY_ITSELF = { autoPlay: true, autoSwitchSource: true };

test('if the first two sources fail, the third one plays automatically', async ({ page, world, host }) => {
  Object.assign(host.state, { files: THREE, gone: THREE.slice(0, 2) });
  await signIn(page, await createViewer(world, host, BY_ITSELF));
  await pressPlayOnTitlePage(page);
  await expectPlayingFrom(page, 0);
  expect([...new Set(host.state.fileRequests)]).toEqual(THREE);
  await expect
    .poll(async () => (await playbackReports(world)).map(({ errorType }) => errorType))
    .toEqual(['source_gone', 'source_gone', 'recovered']);
});

test('if all three sources fail, the list says so', async ({ page, world, host }) => {
  Object.assign(host.state, { files: THREE, gone: THREE });
  await signIn(page, await createViewer(world, host, BY_ITSELF));
  await pressPlayOnTitlePage(page);
  await expect(page.getByText('Could not play', { exact: true })).toBeVisible();
  await expect(page.getByTestId('source-row').filter({ visible: true })).toHaveCount(3);
  expect([...new Set(host.state.fileRequests)]).toEqual(THREE);
});

for (const engine of ['exo', 'mpv']) {
  test(`${engine}: a film opens and seeks on a host that allows one connection and redirects to new addresses`, async ({
    page,
    world,
    host,
  }) => {
    Object.assign(host.state, { files: [MP4], allowsOne: true, redirects: true });
    const account = await createViewer(world, host);
    await signIn(page, account);
    await chooseEngine(page, engine, account.profileId);
    await pressPlayOnTitlePage(page);
    await page.getByTestId('source-row').click();
    await expectPlaying(page);
    await showControls(page);
    const { x, y } = await placeOnTrack(page, 600);
    await page.mouse.click(x, y);
    await expect.poll(() => position(page)).toBeGreaterThan(595);
    await expectPlaying(page);
  });
}

test('a film keeps its position if its link leads to a short clip after a seek', async ({ page, world, host }) => {
  await continueAtTenMinutes(page, world, host);
  Object.assign(host.state, { ticket: 2, sendsClip: true });
  // The browser hasn't loaded what precedes the start position.
  await page.keyboard.press('ArrowLeft');
  await expect.poll(() => page.locator('video').evaluate((video: HTMLVideoElement) => video.duration)).toBeLessThan(5);
  await pressControl(page, 'Close player');

  host.state.sendsClip = false;
  await continueCard(page).click();
  await expectPlaying(page);
  expect(Math.abs((await position(page)) - 600)).toBeLessThan(20);
});

test('a film has sources, though 40 series were watched whose add-on answers 30 requests a minute', async ({
  page,
  world,
  host,
}) => {
  Object.assign(host.state, { files: [MP4], maxPerMinute: 30 });
  const account = await createViewer(world, host);
  const series = Array.from({ length: 40 }, (_, at) => `${LISTED_SERIES}${10_000 + at}`);
  for (const imdbId of series) await watchPartOf(account, { imdbId, type: 'series', title: imdbId }, 2700);
  await signIn(page, account);
  // Shows once the first lists have loaded, since its next episode is out.
  await expect(button(page, series.at(-1)!)).toBeVisible();
  await pressPlayOnTitlePage(page);
  await expect(page.getByTestId('source-row')).toBeVisible();
});

test('a film shows a spinner while its host stops sending for a minute, and continues at the same position', async ({
  page,
  world,
  host,
}) => {
  // The host sends only the file's index and the first seconds.
  Object.assign(host.state, { files: [MP4], silentFrom: 0.02 });
  await page.clock.install();
  await signIn(page, await createViewer(world, host));
  await pressPlayOnTitlePage(page);
  await page.getByTestId('source-row').click();
  await expect.poll(() => position(page)).toBeGreaterThan(1);
  const errorTexts = await watchForErrorTexts(page);
  await expect(page.getByRole('progressbar')).toBeVisible();
  const stoppedAt = await position(page);

  const requests = host.state.fileRequests.length;
  for (let second = 0; second < 60; second += 5) await page.clock.fastForward(5000);
  await expect.poll(() => host.state.fileRequests.length).toBeGreaterThan(requests);
  await expect(page.getByRole('progressbar')).toBeVisible();

  host.state.silentFrom = Number.POSITIVE_INFINITY;
  await expect(async () => {
    await page.clock.fastForward(10_000);
    await expect(page.getByRole('progressbar')).toBeHidden({ timeout: 1500 });
  }).toPass();
  await expectPlayingFrom(page, stoppedAt);
  expect(await errorTexts.evaluate((seen) => [...seen])).toEqual([]);
});

test('a film whose host is down says so, and continues automatically once the host is back', async ({
  page,
  world,
  host,
}) => {
  // The host stops sending early, before the browser has buffered the whole file.
  Object.assign(host.state, { files: [MP4], silentFrom: 0.02 });
  await signIn(page, await createViewer(world, host));
  await pressPlayOnTitlePage(page);
  await page.getByTestId('source-row').click();
  await expect.poll(() => position(page)).toBeGreaterThan(1);
  host.state.isDown = true;
  host.closeConnections();
  const tryNow = page.getByRole('button', { name: 'Try now' });
  await expect(page.getByText('Waiting for the source to answer')).toBeVisible();
  await tryNow.click();
  // The user can choose another source if the host doesn't return.
  await page.getByRole('status').getByRole('button', { name: 'Change source' }).click();
  await expect(page.getByRole('dialog', { name: 'Change source' })).toBeVisible();
  await page.keyboard.press('Escape');
  const stoppedAt = await position(page);
  Object.assign(host.state, { isDown: false, silentFrom: Number.POSITIVE_INFINITY });
  await expectPlayingFrom(page, stoppedAt);
  await expect(tryNow).toBeHidden();
});

test('a film waits while a login page replaces it, and then continues', async ({ page, world, host }) => {
  Object.assign(host.state, { files: [MP4], silentFrom: 0.02 });
  await signIn(page, await createViewer(world, host));
  await pressPlayOnTitlePage(page);
  await page.getByTestId('source-row').click();
  await expect.poll(() => position(page)).toBeGreaterThan(1);
  host.state.wantsLogin = true;
  host.closeConnections();
  // If the browser reports no error, the player reopens a stalled film after 20 seconds.
  await expect(page.getByText('Waiting for the source to answer')).toBeVisible({ timeout: 60_000 });
  const stoppedAt = await position(page);
  Object.assign(host.state, { wantsLogin: false, silentFrom: Number.POSITIVE_INFINITY });
  await expectPlayingFrom(page, stoppedAt);
});

test('a film waits for a stopped companion, and opens no other source', async ({ browser, world, host }, info) => {
  Object.assign(host.state, { files: THREE, silentFrom: 0 });
  const env = { KINZO_HOME: info.outputPath('home'), KINZO_LAUNCH_SETTINGS: world.launchSettings };
  const first = await startCompanion({ ...env, KINZO_PORT: '0' });
  const page = await browser.newPage({ baseURL: first.address });
  await signIn(page, await createViewer(world, host, BY_ITSELF));
  await pressPlayOnTitlePage(page);
  await expect.poll(() => host.state.fileRequests.length).toBeGreaterThan(0);
  // If the companion were back within two seconds, the failure could still count as the source's.
  const waits = page.waitForEvent('console', (message) => message.text().includes('wait_offline'));
  first.child.kill('SIGKILL');
  await expect(page.getByRole('progressbar', { name: "Kinzo isn't running on this computer" })).toBeVisible();
  await waits;

  host.state.silentFrom = Number.POSITIVE_INFINITY;
  const second = await startCompanion({ ...env, KINZO_PORT: new URL(first.address).port });
  await expectPlayingFrom(page, 0);
  expect([...new Set(host.state.fileRequests)]).toEqual(THREE.slice(0, 1));
  await page.close();
  second.child.kill();
});

test('the second engine takes over a Matroska film with AC-3 audio at the same position', async ({
  page,
  world,
  host,
}) => {
  host.state.files = ['Lamplighter.1080p.BluRay.AC3.x264-OWL.mkv'];
  const account = await createViewer(world, host);
  await leaveElsewhereAt(account, 600);
  await signIn(page, account);
  const errorTexts = await watchForErrorTexts(page);
  await continueCard(page).click();
  await expectPlayingFrom(page, 600);
  expect(await errorTexts.evaluate((seen) => [...seen])).toEqual([]);
  await expect
    .poll(() => playbackReports(world))
    .toMatchObject([{ errorType: 'recovered', engine: 'mpv', message: 'codec', codec: 'ac3' }]);
});

test('a favourite that is played to its end is marked as watched on the account, with its history entry', async ({
  page,
  world,
  host,
}) => {
  host.state.files = [MP4];
  const account = await createViewer(world, host);
  const favourite = { ...FILM, type: 'movie', isFavorite: true, isInLibrary: false, addedAt: new Date().toISOString() };
  await account.request('POST', '/sync/library', { profileId: account.profileId, library: [favourite] });
  await leaveElsewhereAt(account, 840);
  const backend = backendClient(world.backend);
  await signIn(page, account);
  await continueCard(page).click();
  await expectPlayingFrom(page, 840);
  await page.keyboard.press('ArrowRight');

  await expect
    .poll(async () => (await account.request('GET', '/sync/snapshot')).data)
    .toMatchObject({
      library: [{ imdbId: FILM.imdbId, watched: true, isFavorite: true }],
      history: [{ imdbId: FILM.imdbId, progress: 100 }],
    });
  expect((await backend.requests()).filter(({ path }) => path.includes('watchlist'))).toEqual([]);
});

test('closing the tab still sends the position and the watched time to the account', async ({ page, world, host }) => {
  host.state.files = [MP4];
  await signIn(page, await createViewer(world, host));
  await pressPlayOnTitlePage(page);
  await page.getByTestId('source-row').click();
  await expect.poll(() => position(page)).toBeGreaterThan(2);
  const { requests } = backendClient(world.backend);
  const before = (await requests()).length;
  await page.goto('about:blank');
  await expect
    .poll(async () => (await requests()).slice(before).map(({ path, status }) => `${path} ${status}`))
    .toEqual(expect.arrayContaining(['/user/history 200', '/insights/sessions 200']));
});
