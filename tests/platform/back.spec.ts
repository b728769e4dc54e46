import type { Page } from '@playwright/test';
import type { Device } from '../../src/dev/DevicePage';
import { expect, test } from '../kinzo';

declare const device: Device;
declare const called: string[];

/** Adds back listeners in this order. Each returns whether it handles the press. */
async function listen(page: Page, listeners: [string, boolean][]): Promise<void> {
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  await page.evaluate((listeners) => {
    Object.assign(globalThis, { called: [] });
    for (const [name, handles] of listeners) {
      device.onBackPress(() => {
        called.push(name);
        return handles;
      });
    }
  }, listeners);
}

const presses = {
  'the back button': (page: Page) => page.goBack(),
  Escape: (page: Page) => page.keyboard.press('Escape'),
};

for (const [name, press] of Object.entries(presses)) {
  test(`${name} asks the newest listener first and stays on the page`, async ({ page }) => {
    await page.goto('/dev.html?page=device');
    await listen(page, [
      ['screen', true],
      ['overlay', true],
      ['hint', false],
    ]);
    const address = page.url();
    for (let n = 1; n <= 4; n++) {
      await press(page);
      await expect.poll(() => page.evaluate(() => called.length)).toBe(n * 2);
    }
    expect(await page.evaluate(() => called.slice(0, 4))).toEqual(['hint', 'overlay', 'hint', 'overlay']);
    expect(page.url()).toBe(address);
  });
}

test('two presses while the page is busy count as two', async ({ page }) => {
  await page.goto('/dev.html?page=device');
  await listen(page, [['screen', true]]);
  await page.evaluate(() => history.go(-2));
  await expect.poll(() => page.evaluate(() => called)).toEqual(['screen', 'screen']);
  await page.goBack();
  await expect.poll(() => page.evaluate(() => called.length)).toBe(3);
});

// Firefox would skip such an entry together with the one before, so that one press would be two.
test('keys that Firefox doesn’t count as interaction add no history entry', async ({ page }) => {
  await page.goto('/dev.html?page=device');
  await listen(page, []);
  const entries = () => page.evaluate(() => history.length);
  const before = await entries();
  for (const key of ['Escape', 'Shift', 'CapsLock', 'NumLock', 'ScrollLock']) await page.keyboard.press(key);
  expect(await entries()).toBe(before);
  await page.keyboard.press('F2');
  expect(await entries()).toBe(before + 1);
});

test('an unhandled press leaves the page, except with Escape', async ({ page }) => {
  await page.goto('/no-such-picture.png');
  await page.goto('/dev.html?page=device');
  await page.reload();
  await listen(page, [['screen', false]]);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.evaluate(() => called)).toEqual(['screen']);
  await page.goBack();
  await expect(page).toHaveURL(/no-such-picture/);
});
