import type { Locator, Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn } from '../pages/enter';
import { button } from '../pages/locators';
import { expectPlaying, offerSources, seekTrack, sourceRow, videoState } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';

test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false, isMobile: false });

const tab = (page: Page, name: string) => page.getByRole('tab', { name });
const heading = (page: Page, name: string) => page.getByRole('heading', { name, level: 2, exact: true });
const cardsOf = (page: Page, name: string) =>
  heading(page, name)
    .locator('../..')
    .getByRole('button', { description: /^rated/ });

test('keys scroll a new screen, and a row and the tab bar have one tab stop each', async ({ page }) => {
  await enterAsGuest(page);
  const first = heading(page, 'Popular Movies');
  await expect(first).toBeVisible();
  await expectAccessible(page);
  const top = async () => Math.round((await first.boundingBox())!.y);
  const start = await top();
  await page.keyboard.press('ArrowDown');
  await expect.poll(top).toBe(start - 48);
  await page.keyboard.press('Home');
  await expect.poll(top).toBe(start);
  for (const [down, up] of [
    ['PageDown', 'PageUp'],
    ['Space', 'Shift+Space'],
  ] as const) {
    await page.keyboard.press(down);
    await expect.poll(top).toBe(start - 640);
    await page.keyboard.press(up);
    await expect.poll(top).toBe(start);
  }

  await page.keyboard.press('Shift+Tab');
  await expect(tab(page, 'Home')).toBeFocused();
  await page.keyboard.press('ArrowLeft');
  await expect(tab(page, 'Settings')).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(tab(page, 'Settings')).toHaveAttribute('aria-selected', 'true');
  await expect(tab(page, 'Settings'), 'the new screen has the focus').not.toBeFocused();
  await page.keyboard.press('Shift+Tab');
  await expect(tab(page, 'Settings')).toBeFocused();
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');

  const cards = cardsOf(page, 'Popular Movies');
  await page.getByRole('button', { name: 'View all in Popular Movies' }).focus();
  await page.keyboard.press('Tab');
  await expect(cards.first()).toBeFocused();
  for (const key of ['ArrowLeft', 'ArrowRight', 'ArrowRight']) await page.keyboard.press(key);
  await expect(cards.nth(2)).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(page.getByRole('button', { name: 'View all in Popular TV Shows' })).toBeFocused();
  await page.keyboard.press('Shift+Tab');
  await expect(cards.nth(2), 'the row remembers its card').toBeFocused();
});

/** Presses Tab until `target` has the focus. Every control on the way must be visible and show its focus. */
async function tabTo(page: Page, target: Locator): Promise<void> {
  await expect(target).toBeVisible();
  const isFocused = () => target.evaluate((node) => node === document.activeElement);
  for (let presses = 0; presses < 60 && !(await isFocused()); presses++) {
    await page.keyboard.press('Tab');
    await expect(page.locator(':focus')).toBeInViewport();
    const control = page.locator(':focus:not(input)');
    // Text fields show a caret instead of an outline.
    if (await control.count()) await expect(control).toHaveCSS('outline-style', /^(auto|solid)$/);
  }
  await expect(target).toBeFocused();
}

test('a new screen has its name when it gets the focus', async ({ page }) => {
  await enterAsGuest(page);
  const card = cardsOf(page, 'Popular Movies').nth(1);
  await expect(card).toBeVisible();
  // Screen readers ignore a name that the focused element gets later.
  await page.evaluate(() => {
    document.addEventListener('focusin', ({ target }) => {
      const heading = document.getElementById((target as Element).getAttribute('aria-labelledby') ?? '');
      document.title = heading?.ariaLabel ?? '';
    });
  });
  await card.press('Enter');
  await expect(page).toHaveTitle('Kingdom of Embers');
});

test('a screen that loads behind another browser tab takes the focus only once', async ({ page, context }) => {
  await enterAsGuest(page);
  const card = cardsOf(page, 'Popular Movies').nth(1);
  await expect(card).toBeVisible();
  const client = await context.newCDPSession(page);
  await client.send('Emulation.setFocusEmulationEnabled', { enabled: false });
  const other = await context.newPage();
  await other.bringToFront();
  await card.evaluate((node: HTMLElement) => node.click());
  await expect(page.getByTestId('title-play-button')).toBeVisible();
  await page.bringToFront();
  const save = button(page, /library/i);
  await save.press('Enter');
  await expect(save).toHaveAccessibleName(/Remove/);
  await expect(save).toBeFocused();
});

test('a film can be opened and closed with the keyboard alone', async ({ page, world }) => {
  await offerSources(world, { Release: '/films/test-card/card.mp4' });
  await page.goto('/');
  for (const next of [
    button(page, 'Continue without account'),
    cardsOf(page, 'Popular Movies').first(),
    page.getByTestId('title-play-button'),
    sourceRow(page, 'Release'),
  ]) {
    await tabTo(page, next);
    await page.keyboard.press('Enter');
  }
  await expectPlaying(page);
  await page.keyboard.press('Tab');
  await expect(seekTrack(page)).toBeVisible();
  for (let times = 0; times < 4; times++) await page.keyboard.press('ArrowRight');
  await expect.poll(async () => (await videoState(page)).time).toBeGreaterThan(32);
  for (const shown of [sourceRow(page, 'Release'), page.getByTestId('title-play-button'), tab(page, 'Home')]) {
    await page.keyboard.press('Escape');
    await expect(shown).toBeVisible();
  }
  const card = cardsOf(page, 'Popular Movies').first();
  await expect(card).toBeFocused();
  await expect(heading(page, 'Continue Watching'), 'the film has put a row above the card').toBeVisible();
  const endOfCard = async () => {
    const { y, height } = (await card.boundingBox())!;
    return y + height;
  };
  await expect.poll(endOfCard).toBeLessThan((await page.getByRole('tablist').boundingBox())!.y);
});

test('a right click and the Menu key work like a long press', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const watched = { imdbId: 'tt9910001', mediaType: 'movie', title: 'Begun', durationSeconds: 6000 };
  await account.request('POST', '/user/history', { ...watched, progressSeconds: 3000 });
  await signIn(page, account);
  const card = page.getByRole('button', { description: /50m left$/ });
  const remove = page.getByRole('button', { name: 'Remove from Continue Watching' });
  await card.click({ button: 'right' });
  await expect(remove).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(card).toBeFocused();
  await expect(remove).toBeHidden();
  await page.keyboard.press('ContextMenu');
  await expect(remove).toBeVisible();
  await expectAccessible(page);
});

test('every control shows its focus, and an opened menu or message gets the focus at once', async ({ page }) => {
  await enterAsGuest(page);
  await tab(page, 'Settings').click();
  const row = page.getByRole('button', { name: /^General/ });
  await row.focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await expect(row, 'the line is inside: the card would cut it').toHaveCSS('outline', /2px$/);
  await expect(row).toHaveCSS('outline-offset', '-2px');
  await page.keyboard.press('Enter');
  await page.getByRole('switch').first().focus();
  await expect(page.getByRole('switch').first()).toHaveCSS('outline-style', 'solid');

  await tab(page, 'Discover').click();
  const menu = page.getByRole('combobox', { name: 'Movies' });
  await menu.focus();
  for (const key of ['Space', 'ArrowUp', 'ArrowDown']) {
    await page.keyboard.press(key);
    await expect(page.getByRole('radio', { name: 'Movies' }), key).toBeFocused();
    await page.keyboard.press('Escape');
    await expect(menu).toBeFocused();
  }
  await page.keyboard.press('Enter');
  await expect(page.getByRole('radio', { name: 'Movies' })).toBeFocused();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('combobox', { name: 'Series' })).toBeFocused();
});

test('a nested Settings page gets the focus, and returns it to its row', async ({ page }) => {
  await enterAsGuest(page);
  await openSettings(page, 'Connections');
  const row = button(page, /^Simkl/);
  await row.press('Enter');
  await expect(page.getByRole('heading', { name: 'Simkl' }).first()).toBeVisible();
  await page.keyboard.press('Tab');
  await expect(button(page, 'Back to Connections')).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(row).toBeFocused();
});

test("the subtitle preview doesn't cover controls focused with Shift+Tab", async ({ page }) => {
  await page.setViewportSize({ width: 915, height: 412 });
  await enterAsGuest(page);
  await openSettings(page, 'Subtitles', 'Subtitle appearance');
  const preview = page.getByRole('img', { name: 'Preview' });
  await page.getByRole('button', { name: /Reset/ }).last().focus();
  for (let presses = 0; presses < 12; presses++) {
    await page.keyboard.press('Shift+Tab');
    const { y } = (await page.locator(':focus').boundingBox())!;
    const { y: top, height } = (await preview.boundingBox())!;
    if (await page.locator(':focus').evaluate((node) => node.getAttribute('aria-label') === 'Back')) break;
    expect(y).toBeGreaterThanOrEqual(top + height);
  }
});

test('Tab continues from a button that its own press has disabled', async ({ page }) => {
  await enterAsGuest(page);
  await openSettings(page, 'General', 'Rows on Home');
  const up = button(page, 'Move Popular Movies up');
  await up.press('Enter');
  await expect(up).toBeDisabled();
  await page.keyboard.press('Tab');
  await expect(button(page, 'Move Popular Movies down')).toBeFocused();
});

test('dragging the mouse selects only copyable text', async ({ page }) => {
  await enterAsGuest(page);
  const drag = async (from: Locator) => {
    const box = (await from.boundingBox())!;
    await page.mouse.move(box.x + 4, box.y + box.height / 2);
    await page.mouse.down();
    await page.mouse.move(box.x + 300, box.y + box.height / 2 + 40, { steps: 4 });
    await page.mouse.up();
    return page.evaluate(() => String(getSelection()));
  };
  expect(await drag(heading(page, 'Popular Movies'))).toBe('');
  await tab(page, 'Library').hover();
  await expect(tab(page, 'Library'), 'an icon has a tooltip').toHaveAttribute('title', 'Library');
  await cardsOf(page, 'Popular Movies').first().click();
  const description = page.getByText('Under the desert lies a machine').last();
  await expect(description).toBeVisible();
  // Retried, since the page may still be animating.
  await expect.poll(() => drag(description)).toContain('desert');
});

test('a row that appears beneath a resting mouse shows its arrows', async ({ page }) => {
  // Leaves the mouse on the last pressed button, where the row will appear.
  await enterAsGuest(page);
  await cardsOf(page, 'Popular Movies').first().hover();
  await expect(page.getByRole('button', { name: 'More of Popular Movies' })).toBeVisible();
});
