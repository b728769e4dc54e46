import type { Page } from '@playwright/test';
import { expect, test } from './kinzo';

const openGallery = (page: Page, topic: string) => page.goto(`/dev.html?page=gallery&topic=${topic}`);
const focusIsIn = (page: Page, name: string) =>
  page.getByRole('dialog', { name }).evaluate((dialog) => dialog.contains(document.activeElement));

test('a dialog over a sheet: back closes the newest first, and the focus finds its way home', async ({ page }) => {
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
  await expect(dialog).toBeFocused();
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
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) =>
      touches.send('Input.dispatchTouchEvent', { type, touchPoints: y === undefined ? [] : [{ x: 200, y }] });
    await touch('touchStart', top);
    for (let way = 5; way <= distance; way += 5) await touch('touchMove', top + way);
    await expect.poll(atRest).toBe(top + distance);
    await touch('touchEnd');

    if (stays) await expect.poll(atRest).toBe(top);
    await expect(sheet).toHaveCount(stays ? 1 : 0);
  });
}

test('what a surface showed last stays until it has left', async ({ page }) => {
  await openGallery(page, 'overlays');
  await page.getByRole('button', { name: 'Dialog', exact: true }).click();
  const dialog = page.getByRole('dialog', { name: 'Dialog' });
  await expect(dialog).toHaveCSS('opacity', /^0\.99/);
  const seen = dialog.evaluate(
    (surface) =>
      new Promise<string[]>((resolve) => {
        const texts: string[] = [];
        const look = () => {
          if (!surface.isConnected) return resolve(texts);
          texts.push(`${surface.querySelector('h1')?.textContent} at ${getComputedStyle(surface).opacity}`);
          requestAnimationFrame(look);
        };
        look();
      }),
  );
  await dialog.getByRole('button', { name: 'Done' }).click();
  const texts = await seen;
  expect(texts.every((text) => text.startsWith('Content of Dialog at'))).toBe(true);
  expect(new Set(texts).size, 'it fades').toBeGreaterThan(1);
});

test('without a scrim to press, touches reach what lies beside the surface', async ({ page }) => {
  await openGallery(page, 'overlays');
  await page.getByRole('button', { name: 'Touches pass beside it' }).click();
  await page.getByRole('button', { name: 'Pressed 0 times' }).click();
  await expect(page.getByRole('button', { name: 'Pressed 1 times' })).toBeVisible();
  await expect(page.getByRole('dialog')).toBeVisible();
});

test('with reduced motion a surface is there and gone at once', async ({ page }) => {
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

test('a dropdown is chosen from with the keyboard, and closes when the window turns', async ({ page }) => {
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
});
