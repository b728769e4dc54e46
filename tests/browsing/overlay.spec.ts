import type { Page } from '@playwright/test';
import { expect, test } from '../kinzo';

const openGallery = (page: Page, topic: string) => page.goto(`/dev.html?page=gallery&topic=${topic}`);
const focusIsIn = (page: Page, name: string) =>
  page.getByRole('dialog', { name }).evaluate((dialog) => dialog.contains(document.activeElement));

test('a dialog over a sheet: back closes the newest first, and the focus returns', async ({ page }) => {
  await openGallery(page, 'overlays');
  const opener = page.getByRole('button', { name: 'Sheet', exact: true });
  await opener.focus();
  await page.keyboard.press('Enter');
  const sheet = page.getByRole('dialog', { name: 'Sheet', exact: true });
  await expect(sheet).toBeFocused();
  await page.keyboard.press('Shift+Tab');
  await expect(sheet.getByRole('button', { name: 'Done' })).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(sheet.getByRole('textbox')).toBeFocused();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');

  const dialog = page.getByRole('dialog', { name: 'Above everything' });
  await expect(dialog.getByRole('button')).toBeFocused();
  for (const key of ['Tab', 'Tab', 'Shift+Tab', 'Shift+Tab']) {
    await page.keyboard.press(key);
    expect(await focusIsIn(page, 'Above everything'), key).toBe(true);
  }
  await page.keyboard.press('Escape');
  await expect(dialog).toBeHidden();
  await expect(sheet.getByRole('button', { name: 'Ask' })).toBeFocused();

  await page.goBack();
  await expect(sheet).toBeHidden();
  await expect(opener).toBeFocused();
});

for (const [distance, stays] of [
  [90, true],
  [100, false],
] as const) {
  test(`a sheet pulled down by ${distance} units ${stays ? 'springs back' : 'closes'}`, async ({ page }) => {
    await openGallery(page, 'dialogs');
    await page.getByRole('button', { name: 'Actions' }).click();
    const sheet = page.getByRole('dialog');
    const title = sheet.getByRole('heading');
    const atRest = () => title.evaluate((node) => node.getBoundingClientRect().top);
    await expect(sheet).toHaveCSS('opacity', /^0\.99/);
    const top = await atRest();

    const touches = await page.context().newCDPSession(page);
    // Uses its own slow timestamps, so that a fast machine doesn't turn the drag into a fling.
    let timestamp = Date.now() / 1000;
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) => {
      timestamp += 0.05;
      const touchPoints = y === undefined ? [] : [{ x: 200, y }];
      return touches.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp });
    };
    // Sent together, since a pause between them on a busy machine would be a long press.
    await Promise.all([touch('touchStart', top), touch('touchMove', top + 20)]);
    for (let way = 25; way <= distance; way += 5) await touch('touchMove', top + way);
    await expect.poll(atRest).toBe(top + distance);
    await touch('touchEnd');

    if (stays) await expect.poll(atRest).toBe(top);
    await expect(sheet).toHaveCount(stays ? 1 : 0);
  });
}

test("dragging a sheet down by a button doesn't press it, but a small slip does", async ({ page }) => {
  await openGallery(page, 'dialogs');
  const sheet = page.getByRole('dialog');
  for (const [distance, chosen] of [
    [140, 'nothing yet'],
    [15, 'Share'],
  ] as const) {
    await page.getByRole('button', { name: 'Actions' }).click();
    const share = sheet.getByRole('button', { name: 'Share' });
    // Waits until the sheet accepts input, which is later than it is visible.
    await share.hover({ position: { x: 20, y: 20 } });
    const { x, y } = (await share.boundingBox())!;
    await page.mouse.down();
    await page.mouse.move(x + 20, y + 20 + distance, { steps: 10 });
    await page.mouse.up();
    await expect(sheet).toBeHidden();
    await expect(page.getByText('Last chosen:')).toHaveText(`Last chosen: ${chosen}`);
  }
});

test('a closing dialog keeps its content and accepts no input', async ({ page }) => {
  await openGallery(page, 'overlays');
  await page.getByRole('button', { name: 'Dialog', exact: true }).click();
  const dialog = page.getByRole('dialog', { name: 'Dialog' });
  await expect(dialog).toHaveCSS('opacity', /^0\.99/);
  // Observes DOM changes rather than frames, since a busy machine may skip frames in such a short time.
  const leaving = await dialog.evaluate(async (surface) => {
    const texts = new Set<string | null | undefined>();
    const moved = new Set<string>();
    let takesTouches = false;
    const gone = new Promise<void>((resolve) => {
      new MutationObserver(() => {
        if (!surface.isConnected) return resolve();
        const beside = document.elementFromPoint(2, 2);
        if ((surface as HTMLElement).inert) takesTouches ||= !!surface.closest('[id]')?.contains(beside);
        texts.add(surface.querySelector('h1')?.textContent);
        for (const movement of surface.getAnimations()) moved.add((movement as CSSTransition).transitionProperty);
      }).observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
    });
    // Waits until the entrance animation has ended, so that all later ones belong to the exit.
    await Promise.all(surface.getAnimations().map((movement) => movement.finished));
    moved.clear();
    [...surface.querySelectorAll('button')].find((button) => button.textContent === 'Done')?.click();
    await gone;
    return { texts: [...texts], moved: [...moved], takesTouches };
  });
  expect(leaving).toEqual({
    texts: ['Content of Dialog'],
    moved: expect.arrayContaining(['opacity']),
    takesTouches: false,
  });
});

for (const [direction, side] of [
  ['ltr', 1],
  ['rtl', -1],
] as const) {
  test(`a panel enters from the edge where it is placed: ${direction}`, async ({ page }) => {
    await openGallery(page, 'overlays');
    const start = await page.getByRole('button', { name: 'Panel' }).evaluate(async (button, dir) => {
      document.documentElement.dir = dir;
      (button as HTMLElement).click();
      await Promise.resolve();
      const { left, right } = document.querySelector('[role=dialog]')!.getBoundingClientRect();
      return Math.max(0, right - innerWidth) + Math.min(0, left);
    }, direction);
    expect(start, 'how far it stands out of the window').toBe(side * 40);
  });
}

test('without a scrim, touches reach the content beside the surface', async ({ page }) => {
  await openGallery(page, 'overlays');
  await page.getByRole('button', { name: 'Touches pass beside it' }).click();
  await page.getByRole('button', { name: 'Pressed 0 times' }).click();
  await expect(page.getByRole('button', { name: 'Pressed 1 times' })).toBeVisible();
  await expect(page.getByRole('dialog')).toBeVisible();
});

test('with reduced motion a surface appears and disappears at once', async ({ page }) => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await openGallery(page, 'overlays');
  const count = await page.getByRole('button', { name: 'Menu' }).evaluate(async (button) => {
    const frames = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    const surfaces = () =>
      [...document.querySelectorAll('[role=dialog]')].map((node) => getComputedStyle(node).opacity);
    (button as HTMLElement).click();
    await frames();
    const open = surfaces();
    history.back();
    await new Promise((resolve) => addEventListener('popstate', resolve, { once: true }));
    await frames();
    return { open, after: surfaces() };
  });
  expect(count).toEqual({ open: [expect.stringMatching(/^0\.99/)], after: [] });
});

test('a dropdown supports the keyboard, closes when the screen rotates, and opens at its selected option', async ({
  page,
}) => {
  await openGallery(page, 'dialogs');
  const pill = page.getByRole('combobox').first();
  await pill.focus();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('radio', { name: 'Comedy' })).toBeChecked();
  await page.keyboard.press('Tab');
  await expect(page.getByRole('radio', { name: 'Comedy' })).toBeFocused();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Tab');
  await expect(page.getByRole('radio', { name: 'Comedy' }), 'the one place where Tab stops').toBeFocused();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowUp');
  await expect(page.getByRole('radio', { name: 'Reality' })).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(pill).toHaveAccessibleName('Reality');
  await expect(page.getByRole('radio')).toHaveCount(0);
  await expect(pill).toBeFocused();

  await pill.click();
  await expect(page.getByRole('radio')).toHaveCount(7);
  await page.setViewportSize({ width: 915, height: 412 });
  await expect(page.getByRole('radio')).toHaveCount(0);
  await pill.click();
  await expect(page.getByRole('radio', { name: 'Reality' }), 'the last option').toBeInViewport({ ratio: 1 });
});
