import type { Locator, Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test, type World } from '../kinzo';
import { enterAsGuest, signIn } from '../pages/enter';
import {
  centreOf,
  doubleClick,
  doubleTap,
  holdFinger,
  openTouchscreen,
  slowDown,
  swipeAndTap,
  tapAt,
} from '../pages/finger';
import { button, described, press } from '../pages/locators';
import {
  expectPlaying,
  openTitle,
  pressControl,
  pressPlay,
  seekTrack,
  showControls,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';

const FILM = 'The Last Lamplighter';

async function watchWithControls(page: Page): Promise<void> {
  await page.setViewportSize({ width: 915, height: 412 });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await showControls(page);
}

interface Uncovering {
  /** A control that disappears when it is pressed, so that another one takes its place. */
  pressed: Locator;
  expectPressed: () => Promise<unknown>;
  expectPressedOnce: () => Promise<unknown>;
}

const UNCOVERING: Record<string, (page: Page, world: World) => Promise<Uncovering>> = {
  'the film beneath a panel': async (page) => {
    await watchWithControls(page);
    const track = await centreOf(seekTrack(page));
    await pressControl(page, /^Playback Speed/);
    const speeds = page.getByRole('radio');
    await speeds.first().click({ trial: true });
    const distances = (await speeds.all()).map(async (speed) => Math.abs((await centreOf(speed)).y - track.y));
    const nearest = await Promise.all(distances);
    return {
      pressed: speeds.nth(nearest.indexOf(Math.min(...nearest))),
      expectPressed: () => expect(page.getByRole('dialog')).toBeHidden(),
      async expectPressedOnce() {
        await pressControl(page, 'Pause');
        expect((await videoState(page)).time).toBeLessThan(60);
      },
    };
  },
  'a page beneath a menu': async (page) => {
    await enterAsGuest(page);
    await openTitle(page, 'Static Bloom');
    const menu = page.getByRole('dialog');
    const open = () => press(page, 'More title actions');
    await open();
    return {
      pressed: button(menu, 'Cancel'),
      expectPressed: () => expect(menu).toBeHidden(),
      async expectPressedOnce() {
        await open();
        await expect(menu).toBeVisible();
      },
    };
  },
  'the next guest in the lobby': async (page, world) => {
    const [host, ...guests] = await createAccounts(world, 4);
    await signIn(page, host!);
    await openTitle(page, FILM);
    await press(page, 'Start a Watch Party');
    for (const rule of ['Anyone with the code', 'I approve each'])
      await page.getByRole('radio', { name: rule }).click();
    await press(page, 'Start party');
    const code = await page.getByTestId('room-code').innerText();
    await page.getByRole('tab', { name: /^Room/ }).click();
    const knock = async () => (await guests.pop()!.connect('party')).emitWithAck('room:join', { code });
    await knock();
    await knock();
    return oneOfTwo(button(page, 'Deny'), knock);
  },
  'the next friend request': async (page, world) => {
    const [anna, ...others] = await createAccounts(world, 4);
    const ask = () => others.pop()!.request('POST', '/friends/request', { username: anna!.user.username });
    await ask();
    await ask();
    await signIn(page, anna!);
    await press(page, 'Friends');
    return oneOfTwo(button(page, /^Decline /), ask);
  },
};

const createAccounts = (world: World, count: number) =>
  Promise.all(Array.from({ length: count }, () => backendClient(world.backend).createAccount()));

/** The first of two people's requests is declined. The second must still be listed when a third one arrives. */
async function oneOfTwo(results: Locator, addThird: () => Promise<unknown>): Promise<Uncovering> {
  await expect(results).toHaveCount(2);
  return {
    pressed: results.first(),
    expectPressed: () => expect(results).toHaveCount(1),
    async expectPressedOnce() {
      await addThird();
      await expect(results).toHaveCount(2);
    },
  };
}

for (const [control, open] of Object.entries(UNCOVERING)) {
  for (const [press, pressTwice] of Object.entries({ tap: doubleTap, click: doubleClick })) {
    test(`the second ${press} of two doesn't press ${control}`, async ({ page, world }) => {
      const { pressed, expectPressed, expectPressedOnce } = await open(page, world);
      await pressed.click({ trial: true });
      await pressTwice(page, await centreOf(pressed), expectPressed);
      await expectPressedOnce();
    });
  }
}

test('the second tap is ignored even if it starts before the first one takes effect', async ({ page, world }) => {
  const { pressed, expectPressed, expectPressedOnce } = await UNCOVERING['the next friend request']!(page, world);
  await pressed.click({ trial: true });
  const [finger, place, start] = [await openTouchscreen(page), await centreOf(pressed), Date.now()];
  await Promise.all([finger.down(place, start), finger.up(start + 30), finger.down(place, start + 200)]);
  await expectPressed();
  await finger.up(start + 230);
  await expectPressedOnce();
});

test('a double tap that opens a dialog presses no button in it', async ({ page, world }) => {
  await signIn(page, await backendClient(world.backend).createAccount());
  await openSettings(page, 'Account');
  const clear = button(page, 'Clear watch history');
  const question = page.getByRole('dialog', { name: /^Clear watch history/ });
  const confirm = question.getByRole('button', { name: 'Clear watch history' });
  await clear.scrollIntoViewIfNeeded();
  await clear.tap({ trial: true });
  await doubleTap(page, await centreOf(clear), () => question.waitFor());
  await confirm.tap();
  await expect(button(page, 'Watch history cleared')).toBeDisabled();
});

test("a double tap on a dialog's button doesn't press one in the next dialog", async ({ page }) => {
  await page.goto('/dev.html?page=gallery&topic=dialogs');
  await button(page, 'One after another').tap();
  const next = page.getByRole('dialog', { name: 'Where to go on?' });
  const result = button(page, 'Go on');
  await result.tap({ trial: true });
  await doubleTap(page, await centreOf(result), () => next.waitFor());
  await button(next, 'From the beginning').tap();
  await expect(page.getByText('Last chosen: From the beginning')).toBeVisible();
});

test('on a slow phone a delayed tap presses nothing on a page that opened meanwhile', async ({ page }) => {
  await enterAsGuest(page);
  const play = page.getByTestId('title-play-button');
  await button(page, new RegExp(`^${FILM}`))
    .first()
    .click();
  const place = await centreOf(play);
  await page.goBack();
  await expect(play).toBeHidden();
  await slowDown(page);
  await doubleTap(page, place, () => play.waitFor());
  await play.tap();
  await expect(sourceRow(page, 'KITE')).toBeVisible();
});

test('a long press clicks a control without a menu, and opens the browser’s menu only on text', async ({ page }) => {
  await enterAsGuest(page);
  await openTitle(page, 'Harbour Lights');
  const synopsis = page.getByText(/^After her brother disappears/);
  await synopsis.tap({ trial: true });
  expect(await holdFinger(page, await centreOf(synopsis))).toBe(true);
  const episode = button(page, /^S1 · E1 /);
  const mark = button(page, 'Mark as watched');
  await episode.tap({ trial: true });
  const opensBoth = await holdFinger(page, await centreOf(episode), () => mark.waitFor());
  expect(opensBoth, 'the browser’s menu covers that of the episode').toBe(false);
  await mark.tap({ trial: true });
  expect(await holdFinger(page, await centreOf(mark))).toBe(false);
  await expect(described(page, /^Watched\./, /^S1 · E1 /)).toBeVisible();
});

test('a tap counts right after a swipe, which moves a slider even if it is quick and slanted', async ({ page }) => {
  await enterAsGuest(page);
  const library = page.getByRole('tab', { name: 'Library' });
  await button(page, 'More info').waitFor();
  await swipeAndTap(page, { x: 320, y: 200 }, await centreOf(library));
  await expect(library).toHaveAttribute('aria-selected', 'true');

  await openSettings(page, 'Subtitles', 'Subtitle appearance');
  const size = page.getByRole('slider', { name: 'Size' });
  const yellow = page.getByRole('radio', { name: 'Yellow' }).first();
  await yellow.click({ trial: true });
  await swipeAndTap(page, await centreOf(size), await centreOf(yellow));
  await expect(size).toHaveAttribute('aria-valuetext', '50%');
  await expect(yellow).toBeChecked();

  // A mouse may first go down.
  const { x, y } = await centreOf(size);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 9, y + 11);
  await page.mouse.move(x + 200, y + 11);
  await page.mouse.up();
  await expect(size).toHaveAttribute('aria-valuetext', '200%');
});

test('a double tap on a title’s Library button saves it without removing it again', async ({ page }) => {
  await enterAsGuest(page);
  await openTitle(page, FILM);
  const save = await centreOf(button(page, /Add to Library/));
  await doubleTap(page, save, () => button(page, /Remove from Library/).waitFor());
  await page.goBack();
  await page.getByRole('tab', { name: 'Library' }).tap();
  await expect(button(page, new RegExp(`^${FILM}`))).toBeVisible();
});

test('a double tap on Download starts it once, and shows its result', async ({ page }) => {
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await expect(sourceRow(page, 'KITE')).toBeVisible();
  await button(page, 'Download').first().dblclick();
  await expect(page.getByRole('heading', { name: 'Saving offline' })).toBeVisible();
  await button(page, 'OK').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(button(page, /Open Downloads$/)).toBeVisible();
});

test('a quick tap on Pause after a tap on the video pauses the film', async ({ page }) => {
  await watchWithControls(page);
  // Measured in parallel, since the controls hide after four seconds, which is short on a busy machine.
  const boxes = [button(page, 'Pause'), seekTrack(page)].map((control) => control.boundingBox());
  const [box, track] = await Promise.all(boxes);
  expect(box!.y, 'a finger above it does not seek').toBeGreaterThan(track!.y + track!.height + 8);
  const pause = { x: box!.x + box!.width / 2, y: box!.y + box!.height / 2 };
  await expect(seekTrack(page)).toBeHidden();
  // The taps' timestamps are in the future, so that the controls are rendered by then, even on a busy machine.
  const start = Date.now() + 2000;
  await tapAt(page, { x: 100, y: 150 }, start);
  await button(page, 'Pause').waitFor();
  for (const _frame of [1, 2, 3]) await page.evaluate(() => new Promise(requestAnimationFrame));
  await tapAt(page, pause, start + 250);
  await expect(button(page, 'Play')).toBeVisible();
  await doubleTap(page, pause, () => button(page, 'Pause').waitFor());
  await expect(button(page, 'Play')).toBeVisible();
});

test('a double tap at the side of a film seeks, also where the controls appear', async ({ page }) => {
  await watchWithControls(page);
  const { x, y, width, height } = (await seekTrack(page).boundingBox())!;
  const places = [{ x: x + width - 10, y: y + height / 2 }, await centreOf(button(page, 'Close player'))];
  await slowDown(page);
  for (const place of places) {
    // Retried, since a busy machine may send the second tap too late for a double tap.
    await expect(async () => {
      await expect(seekTrack(page)).toBeHidden();
      const before = (await videoState(page)).time;
      await doubleTap(page, place, async () => {});
      await expect(seekTrack(page)).toBeVisible();
      const jump = (await videoState(page)).time - before;
      expect(Math.abs(jump)).toBeGreaterThan(5);
      expect(Math.abs(jump)).toBeLessThan(20);
    }).toPass({ timeout: 90_000 });
  }
});
