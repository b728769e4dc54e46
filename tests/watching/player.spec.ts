import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { expect, test, type World } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn } from '../pages/enter';
import { button, described } from '../pages/locators';
import {
  expectPlaying,
  offerSources,
  pauseAt,
  placeOnTrack,
  pressControl,
  pressPlay,
  seekTrack,
  showControls,
  shownSeconds,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { planSample, resetSamples } from '../samples';

test.use({ viewport: { width: 915, height: 412 } });

declare global {
  /** Handlers of the media keys, which a test can't press. */
  var mediaKeys: Record<string, MediaSessionActionHandler | null>;
}

const FILM = 'The Quiet Machine';
const SERIES = 'Static Bloom';
const CARD = '/films/test-card/card.mp4';
const GONE = '/mishap-files/gone/';

const panel = (page: Page, name: string) => page.getByRole('dialog', { name, exact: true });
const continueCard = (page: Page) => described(page, /left$/, FILM);

async function playCard(page: Page, world: World): Promise<void> {
  await offerSources(world, { 'Test card': CARD });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await sourceRow(page, 'Test card').click();
  await expectPlaying(page);
}

async function signInWith(page: Page, world: World, settings: object) {
  const account = await backendClient(world.backend).createAccount();
  await account.request('POST', '/sync/settings', { profileId: account.profileId, settings });
  await signIn(page, account);
  return account;
}

/** Stores the position of an episode in season 1, as another device would. */
const leaveAt = (account: AccountDevice, episode: number, second: number) =>
  account.request('POST', '/user/history', {
    ...{ imdbId: 'tt9920013', mediaType: 'series', title: SERIES, season: 1, episode },
    ...{ currentTime: second, progressSeconds: second, durationSeconds: 180 },
  });

test('a guest plays a film from Home, and can resume it from Continue Watching', async ({ page, world }) => {
  await page.setViewportSize({ width: 412, height: 915 });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  // While a film loads, it can be cancelled, and the controls beneath the cover are disabled.
  const opening = page.getByRole('progressbar', { name: 'Opening stream' });
  await planSample(world, { path: '/films/', delayMs: 60_000, times: 100 });
  await sourceRow(page, 'KITE').click();
  await expect(opening).toBeVisible();
  await page.touchscreen.tap(206, 600);
  await expect(button(page, 'Pause')).toBeHidden();
  await button(page, 'Close player').click();
  await resetSamples(world);

  const films = '**/film/**';
  let letThrough = () => {};
  const isLetThrough = new Promise<void>((resolve) => {
    letThrough = resolve;
  });
  await page.route(films, (route) => isLetThrough.then(() => route.continue()));
  await sourceRow(page, 'KITE').click();
  await expect(opening).toBeVisible();
  await page.keyboard.press('Space');
  letThrough();
  await expectPlaying(page);
  await page.unroute(films);

  await expect(seekTrack(page)).toBeHidden();
  const isFull = () => page.evaluate(() => document.fullscreenElement !== null);
  await page.evaluate(() => document.exitFullscreen());
  await expect.poll(isFull).toBe(false);
  await page.touchscreen.tap(206, 300);
  await expect(page.getByRole('heading', { name: FILM })).toBeVisible();
  await expect.poll(isFull).toBe(true);
  await pauseAt(page, 70);
  await expectAccessible(page);
  await pressControl(page, 'Close player');
  await expect(page.getByText('Resumes at 1:10')).toBeVisible();
  await page.goBack();
  const resume = page.getByTestId('title-play-button');
  await expect(resume).toContainText('1:10');
  await resume.click();
  await expectPlaying(page);
  await pressControl(page, 'Close player');
  await expect(resume).toBeVisible();
  await page.goBack();

  await continueCard(page).click();
  await expectPlaying(page);
  expect((await videoState(page)).time).toBeGreaterThan(69);

  // An accidental seek to the end keeps the player open, with a button to undo it.
  const slipToEnd = async () => {
    await showControls(page);
    const track = (await seekTrack(page).boundingBox())!;
    await page.touchscreen.tap(track.x + track.width - 1, track.y + track.height / 2);
    await expect(button(page, 'Play again')).toBeVisible();
  };
  await slipToEnd();
  const place = await placeOnTrack(page, 72);
  await page.touchscreen.tap(place.x, place.y);
  await pressControl(page, 'Close player');

  // Closing the player near the film's end marks the film as watched, so it leaves Continue Watching.
  await continueCard(page).click();
  await expectPlaying(page);
  await slipToEnd();
  await pressControl(page, 'Close player');
  await expect(page.getByRole('tab', { name: 'Home' })).toBeVisible();
  await expect(continueCard(page)).toBeHidden();

  // If the film plays to its end, the player closes automatically.
  await pressPlay(page, FILM);
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await pauseAt(page, 166);
  await pressControl(page, 'Play');
  await expect(sourceRow(page, 'KITE')).toBeVisible({ timeout: 40_000 });
});

test('the controls stay visible while a film loads slowly, and while they have the keyboard focus', async ({
  page,
  world,
}) => {
  await offerSources(world, { 'Test card': CARD });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await sourceRow(page, 'Test card').waitFor();
  await planSample(world, { path: CARD, delayMs: 6000 });
  await sourceRow(page, 'Test card').click();
  await expectPlaying(page);
  await expect(button(page, 'Pause')).toBeVisible({ timeout: 1 });
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  const { time } = await videoState(page);
  await expect.poll(async () => (await videoState(page)).time).toBeGreaterThan(time + 6);
  await expect(page.locator(':focus')).toBeVisible();
});

test('touch seeks by dragging, jumps by double taps and holds for double speed', async ({ page, world }) => {
  await playCard(page, world);
  await pauseAt(page, 5);
  const finger = await page.context().newCDPSession(page);
  const touch = (
    type: 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel',
    ...touchPoints: { x: number; y: number }[]
  ) => finger.send('Input.dispatchTouchEvent', { type, touchPoints });

  // If the browser takes the long swipe for its own back gesture, it sends `touchCancel`. The film then keeps its
  // position.
  for (const [end, position] of [
    ['touchCancel', 5],
    ['touchEnd', 100],
  ] as const) {
    await touch('touchStart', await placeOnTrack(page, 10));
    for (const [time, shown] of [
      [40, '0:40'],
      [70, '1:10'],
      [100, '1:40'],
    ] as const) {
      await touch('touchMove', await placeOnTrack(page, time));
      await expect(page.getByRole('tooltip')).toHaveText(shown);
    }
    await expect(seekTrack(page)).toHaveAttribute('aria-valuenow', '5');
    await touch(end);
    await expect(page.getByRole('tooltip')).toBeHidden();
    await expect.poll(async () => Math.floor((await videoState(page)).time)).toBe(position);
  }

  await pressControl(page, 'Play');
  await expect(seekTrack(page)).toBeHidden();
  await touch('touchStart', { x: 700, y: 200 });
  await expect(page.getByRole('status', { name: 'Playing at 2 times speed' })).toHaveText('2x');
  await touch('touchMove', { x: 300, y: 100 });
  await expect.poll(async () => (await videoState(page)).rate).toBe(2);
  await touch('touchEnd');
  await expect.poll(async () => (await videoState(page)).rate).toBe(1);
  await expect(seekTrack(page)).toBeHidden();

  // The paused clock keeps two taps close together, even on a busy machine.
  await pauseAt(page, 40);
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
  for (const sum of ['+10 s', '+20 s']) {
    for (const y of [150, 230]) await page.touchscreen.tap(850, y);
    await expect(page.getByText(sum)).toBeVisible();
  }
  await expect.poll(async () => Math.floor((await videoState(page)).time)).toBe(60);
});

test.describe('at a computer', () => {
  test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false });

  test('mouse and keyboard control the player like touch, and a reload keeps the position', async ({ page, world }) => {
    await page.addInitScript(() => {
      globalThis.mediaKeys = {};
      navigator.mediaSession.setActionHandler = (name, handler) => {
        mediaKeys[name] = handler;
      };
    });
    await playCard(page, world);
    const picture = button(page, 'Show or hide the controls');
    await expect(picture).toHaveCSS('cursor', 'none');
    await showControls(page);
    await expect(seekTrack(page)).toBeVisible();
    await expect(picture).not.toHaveCSS('cursor', 'none');

    // Space pauses the film instead of pressing the last clicked button.
    await pressControl(page, /^Video size: Fit/);
    await page.keyboard.press('Space');
    await expect(button(page, 'Play')).toBeVisible();
    await expect(page.locator('video')).toHaveCSS('object-fit', 'cover');
    await pauseAt(page, 30);
    for (const key of ['ArrowRight', 'ArrowRight', 'ArrowLeft']) await page.keyboard.press(key);
    await expect.poll(() => shownSeconds(page)).toBe(40);
    await seekTrack(page).press('Home');
    await expect.poll(() => shownSeconds(page)).toBe(0);

    await page.keyboard.press('Space');
    await expect(seekTrack(page)).toBeHidden();
    const reached: (string | null)[] = [];
    while (!reached.at(-1)?.startsWith('Playback Speed') && reached.length < 12) {
      await page.keyboard.press('Tab');
      reached.push(await page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? null));
    }
    expect(reached).toEqual(expect.arrayContaining(['Close player', 'Position', 'Pause', 'Change source']));
    await page.keyboard.press('Space');
    await expect(page.getByRole('radio', { name: /^1x/ })).toBeFocused();
    for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
    await expect.poll(() => videoState(page)).toMatchObject({ rate: 1.25, paused: false });

    await pressControl(page, 'Subtitles');
    await expectAccessible(page);
    await page.keyboard.press('Escape');
    await expect(panel(page, 'Subtitles')).toBeHidden();

    // Pausing from outside, by a headset or the browser, works like the Pause button.
    await page.locator('video').evaluate((video: HTMLVideoElement) => video.pause());
    await expect(button(page, 'Play')).toBeVisible();
    for (const [key, paused] of [
      ['play', false],
      ['pause', true],
    ] as const) {
      await page.evaluate((name) => mediaKeys[name]?.({ action: name as MediaSessionAction }), key);
      await expect.poll(async () => (await videoState(page)).paused).toBe(paused);
    }
    await expect(button(page, 'Play')).toBeVisible();

    // Saving is delayed after a seek, but not when the page closes.
    await pauseAt(page, 70);
    await page.keyboard.press('Space');
    await page.waitForFunction(() => document.querySelector('video')!.currentTime > 73);
    await page.reload();
    await continueCard(page).click();
    const start = await page.waitForFunction(() => document.querySelector('video')?.currentTime);
    expect(await start.jsonValue()).toBeGreaterThan(72.4);
    await page.keyboard.press('Escape');
    await expect(continueCard(page)).toBeVisible();
  });

  test('a double click leaves full screen, also for the next episode, until the player closes', async ({ page }) => {
    const isFull = () => page.evaluate(() => document.fullscreenElement !== null);
    const picture = button(page, 'Show or hide the controls');
    await enterAsGuest(page);
    await pressPlay(page, SERIES);
    await sourceRow(page, 'KITE').click();
    await expectPlaying(page);
    await picture.dblclick();
    await expect.poll(isFull).toBe(false);

    await pressControl(page, 'Episodes');
    await button(panel(page, 'Episodes'), /S1 · E2 /).click();
    await sourceRow(page, 'S01E02').first().click();
    await expectPlaying(page);
    expect(await isFull()).toBe(false);
    await picture.dblclick();
    await expect.poll(isFull).toBe(true);
    await picture.dblclick();
    await expect.poll(isFull).toBe(false);

    await pressControl(page, 'Close player');
    await sourceRow(page, 'S01E02').first().click();
    await expect.poll(isFull).toBe(true);
  });
});

test('a film whose autoplay is blocked waits with its Play button', async ({ playwright, launchOptions, world }) => {
  const args = launchOptions.args!.filter((arg) => !arg.startsWith('--autoplay-policy'));
  const browser = await playwright.chromium.launch({
    ...launchOptions,
    args: [...args, '--autoplay-policy=document-user-activation-required'],
  });
  try {
    const context = await browser.newContext({ baseURL: world.app });
    const before = await context.newPage();
    await playCard(before, world);
    await pauseAt(before, 30);

    await before.reload();
    await expect(continueCard(before)).toBeVisible();
    await before.close();

    // Playwright's scripts count as user activation, which would allow autoplay. So this page is controlled by CDP
    // alone.
    const page = await context.newPage();
    const session = await context.newCDPSession(page);
    const run = async (expression: string) => (await session.send('Runtime.evaluate', { expression })).result.value;
    await page.goto('/');
    await expect
      .poll(() =>
        run(`document.querySelector('[aria-description$=" left"]')?.click() ?? !!document.querySelector('video')`),
      )
      .toBe(true);
    await expect
      .poll(() => run(`!!document.querySelector('[aria-label="Back 10 seconds"] + [aria-label=Play]')`))
      .toBe(true);

    await expect(page.getByRole('img', { name: 'Exo' })).toBeVisible();
    await expect(page.getByRole('progressbar')).toBeHidden();
    await button(page, 'Play').click();
    await expectPlaying(page);
    expect((await videoState(page)).time).toBeGreaterThan(29);
  } finally {
    await browser.close();
  }
});

test('another source continues at the same position, and is marked as playing', async ({ page, world }) => {
  await offerSources(world, { 'Test card 1080p': CARD, 'Other card 720p': '/films/test-card/index.m3u8' });
  // Adds an intro, which must not be skipped when the new source briefly shows its start.
  const intro = { path: '/introdb/', body: { intro: { start_sec: 0, end_sec: 9 } } };
  await planSample(world, intro);
  const account = await signInWith(page, world, { skipIntro: true });
  await leaveAt(account, 1, 65);
  await described(page, /S1 E1 · .* left$/).click();
  await expectPlaying(page);
  await pressControl(page, 'Change source');
  const row = (words: string) => panel(page, 'Change source').getByTestId('source-row').filter({ hasText: words });
  await expect(row('Test card')).toContainText('Playing');
  await resetSamples(world);
  // Otherwise, a fast player loads the whole film from its start, and can't be made to stand still below.
  await planSample(world, { path: '/films/test-card/00', delayMs: 2000, times: 100 });
  await row('Other card').click();
  await expect(panel(page, 'Change source')).toBeHidden();
  await expectPlaying(page);
  await expect.poll(() => shownSeconds(page)).toBeGreaterThan(63);

  await pressControl(page, 'Change source');
  await expect(row('Other card')).toContainText('Playing');
  await expect(row('Test card')).not.toContainText('Playing');
  const requestedPaths: string[] = await (await page.request.get(`${world.samples}/test/requests`)).json();
  expect(requestedPaths).toContain('/films/test-card/index.m3u8');
  expect(requestedPaths.filter((path) => path.includes('/stream/'))).toEqual([]);

  // As if paused overnight: the listed links have expired, and the add-on returns new ones.
  await page.keyboard.press('Escape');
  await expect(panel(page, 'Change source')).toBeHidden();
  const moved = '/films/tt9910025/film.mkv';
  const renewed = '/films/test-card/renewed.mp4';
  await resetSamples(world);
  await offerSources(world, { 'Test card 1080p': moved, 'Other card 720p': renewed, 'New card 480p': CARD });
  await page.evaluate((night) => {
    const now = Date.now;
    Date.now = () => now() + night;
  }, 8 * 3_600_000);
  await pressControl(page, 'Change source');
  await expect(row('New card')).toBeVisible();
  await expect(row('Other card')).toContainText('Playing');
  const requests = async () => (await page.request.get(`${world.samples}/test/requests`)).json();
  await row('Other card').click();
  await expect(panel(page, 'Change source')).toBeHidden();
  await expectPlaying(page);
  expect(await requests(), 'while it plays well').not.toContain(renewed);

  await planSample(world, { path: '/films/test-card/0', delayMs: 60_000, times: 100 });
  await showControls(page);
  const { x, y } = await placeOnTrack(page, 50);
  await page.mouse.click(x, y);
  await expect(page.getByRole('progressbar')).toBeVisible();
  await pressControl(page, 'Change source');
  await row('Other card').click();
  await expect.poll(requests, 'once it stands still').toContain(renewed);
  await expectPlaying(page);
  await pressControl(page, 'Change source');
  await row('Test card').click();
  await expect.poll(requests).toContain(moved);
});

test('an expired link returns to the list, and other failures give their reason', async ({ page, world }) => {
  await offerSources(world, {
    'Gone one': `${GONE}1.mp4`,
    'Gone two': `${GONE}2.mp4`,
    'Broken one': '/films/broken.mp4',
  });
  await planSample(world, { path: '/films/broken', status: 500, times: 100 });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await sourceRow(page, 'Gone one').click();
  await expect(sourceRow(page, 'Gone one')).toContainText('Link no longer works');
  await sourceRow(page, 'Gone two').click();
  await expect(sourceRow(page, 'Gone two')).toContainText('Link no longer works');
  await expect(sourceRow(page, 'Gone one')).toContainText('Link no longer works');

  await sourceRow(page, 'Broken one').click();
  await expect(page.getByRole('alertdialog')).toBeVisible({ timeout: 40_000 });
  await expectAccessible(page);
  await button(page, 'Choose another source').click();
  await expect(sourceRow(page, 'Broken one')).toBeVisible();
});

test('if the automatically chosen source fails, the next one plays', async ({ page, world }) => {
  await offerSources(world, { 'Gone 1080p': `${GONE}1.mp4`, 'Card 720p': CARD });
  await signInWith(page, world, { autoPlay: true, autoSwitchSource: true });
  await pressPlay(page, FILM);
  await expectPlaying(page);
  expect(await (await page.request.get(`${world.samples}/test/requests`)).json()).toContain(`${GONE}1.mp4`);

  await page.waitForFunction(() => document.querySelector('video')!.currentTime > 1.5);
  await page.goBack();
  await expect
    .poll(backendClient(world.backend).requests, 'the account hears how long was watched')
    .toContainEqual(expect.objectContaining({ method: 'POST', path: '/insights/sessions', status: 200 }));
});

test('Skip seeks to the end of the intro, and the next episode uses the same release group', async ({
  page,
  world,
}) => {
  test.slow();
  const account = await signInWith(page, world, { autoPlay: true });
  // The next episode was last left in its credits. It must still start from the beginning.
  await leaveAt(account, 2, 150);
  await page.reload();
  // Not the card in Continue Watching, which opens the player.
  await described(page, /^rated/, new RegExp(`^${SERIES}`))
    .first()
    .click();
  await button(page, /^S1 · E1 /).click();
  await expectPlaying(page);
  // Picks a release group that isn't the highest ranked.
  await pressControl(page, 'Change source');
  await panel(page, 'Change source').getByTestId('source-row').filter({ hasText: 'Adaptive' }).click();
  await expectPlaying(page);

  await pauseAt(page, 2);
  await button(page, 'Close player').focus();
  await page.keyboard.press('Shift+Tab');
  await expect(button(page, 'Skip Intro'), 'Tab comes by it first').toBeFocused();
  await button(page, 'Skip Intro').click();
  await expect.poll(() => shownSeconds(page)).toBe(9);
  await expect(button(page, 'Skip Intro')).toBeHidden();

  await pressControl(page, /^Playback Speed/);
  await page.getByRole('radio', { name: /^2x/ }).click();
  await pauseAt(page, 168);
  const upNext = page.getByRole('status').filter({ hasText: 'S01E02: Test Pattern' });
  await expect(upNext.getByText('Up Next in 10s'), 'is not spoken each second').toHaveAttribute('aria-live', 'off');
  await pressControl(page, 'Play');
  await expect(page.getByText(/^Up Next in [1-8]s$/)).toBeVisible();
  const isFull = () => page.evaluate(() => document.fullscreenElement !== null);
  expect(await isFull()).toBe(true);
  await expect(page.getByText('S01E02: Test Pattern')).toBeHidden();
  await expectPlaying(page);
  expect((await videoState(page)).time).toBeLessThan(60);
  expect(await isFull()).toBe(true);

  await pressControl(page, 'Change source');
  await expect(page.getByTestId('source-row').filter({ hasText: 'Playing' })).toContainText(/S01E02.*Adaptive/);
  await page.goBack();
  await pressControl(page, 'Episodes');
  await expect(button(page, /S1 · E1 /).getByRole('img', { name: 'Watched' })).toBeVisible();
  await expect(button(page, /^S1 · E2 · Now Playing/)).toBeVisible();
  await expectAccessible(page);

  // Back leaves the player instead of returning to earlier episodes.
  await panel(page, 'Episodes')
    .getByRole('button', { name: /S1 · E1 / })
    .click();
  await expectPlaying(page);
  await showControls(page);
  await expect(page.getByText('S1 E1 · Snow')).toBeVisible();
  await pressControl(page, 'Close player');
  await expect(sourceRow(page, 'S01E01').first()).toBeVisible();
  await expect.poll(isFull).toBe(false);
  await page.goBack();
  await expect(page.getByTestId('title-play-button')).toBeVisible();
});
