import type { Locator, Page } from '@playwright/test';
import { disableTimeouts } from '../disableTimeouts';
import { expect, test } from '../kinzo';

const openTopic = async (page: Page, topic: string) => {
  await page.goto(`/dev.html?page=gallery&topic=${topic}`);
  await expect(page.getByRole('heading').first()).toBeVisible();
  // Waits for the font, since loading it changes the layout that these tests measure.
  await page.evaluate(() => document.fonts.load('1em Figtree').then(() => {}));
};
const SLIDE_MS = 260;
const pills = (page: Page, first: string) => page.getByRole('radiogroup', { name: first });
const adopted = (group: Locator) => group.locator('xpath=following-sibling::*[1]');

test.describe('segmented pills', () => {
  test.beforeEach(({ page }) => openTopic(page, 'controls'));

  test('a selection is reported when the indicator has arrived, and only the last one', async ({ page }) => {
    const group = pills(page, 'None');
    const received = await group.evaluateHandle((element) => {
      const texts: string[] = [];
      const owner = element.nextElementSibling as Element;
      new MutationObserver(() => texts.push(owner.textContent ?? '')).observe(owner, {
        subtree: true,
        characterData: true,
        childList: true,
      });
      return texts;
    });
    await group.evaluate((element) => {
      for (const index of [1, 2]) (element.querySelectorAll('[role=radio]')[index] as HTMLElement).click();
    });
    await expect(group.getByRole('radio', { name: 'Outline' })).toBeChecked();
    await expect(adopted(group)).toHaveText('Adopted: Outline');
    expect(await received.jsonValue()).toEqual(['Adopted: Outline']);
  });

  test('a selection is reported at once if it has no animation, or if that is interrupted', async ({ page }) => {
    await disableTimeouts(page, SLIDE_MS);
    await openTopic(page, 'controls');
    const early = pills(page, 'Kinzo');
    const sent = await early.evaluate(async (element) => {
      (element.querySelectorAll('[role=radio]')[2] as HTMLElement).click();
      await new Promise(requestAnimationFrame);
      return element.nextElementSibling?.textContent;
    });
    expect(sent).toBe('Adopted: Simkl');

    const cutShort = pills(page, 'Upcoming');
    const recent = cutShort.getByRole('radio', { name: 'Recent' });
    await recent.click();
    await expect(recent).toBeChecked();
    await expect(adopted(cutShort), 'while it slides').toHaveText('Adopted: Upcoming');
    await page.setViewportSize({ width: 360, height: 915 });
    await expect(adopted(cutShort)).toHaveText('Adopted: Recent');
  });

  test('the indicator is under the selected pill, also after a resize', async ({ page }) => {
    const group = pills(page, 'None');
    const chosen = group.getByRole('radio', { name: 'Outline' });
    // Taps slightly outside the pill, which must still count.
    await chosen.scrollIntoViewIfNeeded();
    const place = await chosen.boundingBox();
    await page.mouse.click((place?.x ?? 0) + 20, (place?.y ?? 0) - 5);
    await expect(adopted(group)).toHaveText('Adopted: Outline');
    const distance = () =>
      group.evaluate((element) => {
        const pill = element.querySelector('[aria-checked=true]')?.getBoundingClientRect();
        const indicator = element.querySelector(':scope > :not([role]) > *')?.getBoundingClientRect();
        return pill && indicator && Math.abs(pill.left - indicator.left) + Math.abs(pill.width - indicator.width);
      });
    await expect.poll(distance).toBeLessThan(1);
    await page.setViewportSize({ width: 700, height: 900 });
    await expect.poll(distance).toBeLessThan(1);

    await page.evaluate(() => document.documentElement.setAttribute('dir', 'rtl'));
    await group.getByRole('radio', { name: 'Shadow' }).click();
    await expect.poll(distance, 'from right to left').toBeLessThan(1);
    await page.keyboard.press('ArrowLeft');
    await expect(chosen).toBeChecked();
  });

  test("pills that don't fit can scroll, with the selected one centred", async ({ page }) => {
    const group = pills(page, 'My library');
    await group.getByRole('radio', { name: 'AniList' }).click();
    const offCentre = () =>
      group.evaluate((element) => {
        const track = element.getBoundingClientRect();
        const pill = (element.querySelector('[aria-checked=true]') as Element).getBoundingClientRect();
        return Math.abs(track.left + track.width / 2 - (pill.left + pill.width / 2));
      });
    await expect.poll(offCentre).toBeLessThan(2);
  });

  test('the pills are one tab stop, with arrow keys between them', async ({ page }) => {
    const group = pills(page, 'Upcoming');
    await group.getByRole('radio', { name: 'Upcoming' }).focus();
    await page.keyboard.press('ArrowRight');
    const recent = group.getByRole('radio', { name: 'Recent' });
    await expect(recent).toBeFocused();
    await expect(recent).toBeChecked();
    await expect(recent).toHaveCSS('outline-style', 'solid');
    await page.keyboard.press('Tab');
    await expect(pills(page, 'Kinzo').getByRole('radio', { name: 'Kinzo' })).toBeFocused();
  });
});

test("a busy button says so and can't be pressed", async ({ page }) => {
  await openTopic(page, 'controls');
  const busy = page.getByRole('button', { name: 'Busy' }).first();
  await expect(busy).toBeDisabled();
  await expect(busy).toHaveAttribute('aria-busy', 'true');
  await expect(busy).not.toHaveText('Busy');
});

for (const reducedMotion of ['no-preference', 'reduce'] as const) {
  test(`a pressed button vibrates, and shrinks unless motion is reduced: ${reducedMotion}`, async ({ page }) => {
    await page.emulateMedia({ reducedMotion });
    await page.addInitScript(() => {
      navigator.vibrate = (pattern) =>
        document.documentElement.setAttribute('data-felt', String(pattern)) === undefined;
    });
    await openTopic(page, 'controls');
    const button = page.getByRole('button', { name: 'Play' }).first();
    const width = () => button.evaluate((element) => element.getBoundingClientRect().width);
    const atRest = await width();
    await button.hover();
    await page.mouse.down();
    await expect(page.locator('html[data-felt]')).toHaveCount(1);
    await expect.poll(async () => (await width()) / atRest).toBeCloseTo(reducedMotion === 'reduce' ? 1 : 0.965, 3);
    await page.mouse.up();
    await expect.poll(width).toBe(atRest);
  });
}

test.describe('loading and entrance animations', () => {
  const runningSweeps = (page: Page) =>
    page.evaluate(() =>
      document
        .getAnimations()
        .filter((one) => one.effect?.getTiming().iterations === Number.POSITIVE_INFINITY)
        // Rounded, since the browser's start times differ in the last digits.
        .map((one) => Math.round(Number(one.startTime))),
    );

  test('visible skeletons animate in sync', async ({ page }) => {
    await openTopic(page, 'motion');
    await expect.poll(() => runningSweeps(page)).toHaveLength(1);
    await page.getByRole('progressbar').first().scrollIntoViewIfNeeded();
    await expect.poll(async () => (await runningSweeps(page)).length).toBeGreaterThan(4);
    expect(new Set(await runningSweeps(page)).size).toBe(1);
    await page.getByRole('tab', { name: 'themes' }).click();
    await expect.poll(() => runningSweeps(page)).toEqual([]);
  });

  test('replaced content is animated without being mounted again', async ({ page }) => {
    await openTopic(page, 'motion');
    const pane = page.getByText(/^Pane/);
    const movements = () => pane.evaluate((text) => text.parentElement?.getAnimations().length);
    expect(await movements()).toBe(0);
    const before = await pane.elementHandle();
    const during = await page.getByRole('button', { name: 'Again' }).evaluate(async (button) => {
      const swap = button.previousElementSibling as Element;
      (button as HTMLElement).click();
      await new Promise(requestAnimationFrame);
      return swap.getAnimations().length;
    });
    expect(during).toBe(1);
    await expect(pane).toHaveText('Pane 1');
    expect(await pane.evaluate((now, then) => now === then, before)).toBe(true);
  });

  test('nothing is animated with reduced motion', async ({ page }) => {
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await openTopic(page, 'motion');
    await expect(page.getByRole('progressbar').first()).toBeVisible();
    await page.getByRole('button', { name: 'Again' }).click();
    await expect(page.getByText('Pane 1')).toBeVisible();
    expect(await page.evaluate(() => document.getAnimations().length)).toBe(0);
  });
});

test('labels shrink their font rather than break words', async ({ page }) => {
  await openTopic(page, 'text');
  const size = (label: string) =>
    page.getByText(label, { exact: true }).evaluate((element) => Number.parseFloat(getComputedStyle(element).fontSize));
  await expect.poll(() => size('Continue watching')).toBe(15);
  await expect.poll(() => size('Sous-titres automatiques')).toBeLessThan(15);
  await expect.poll(() => size('Bildschirmorientierung')).toBeCloseTo(10.5);
  await page.getByRole('radio', { name: '140' }).click();
  await expect.poll(() => size('Bildschirmorientierung')).toBeGreaterThan(11);
});

test('a screen knows how much of it the on-screen keyboard covers, and keeps its size', async ({ page }) => {
  await page.setViewportSize({ width: 1280, height: 800 });
  await openTopic(page, 'text');
  const field = await page.getByRole('textbox', { name: 'Field' }).boundingBox();
  const keyboardTop = Math.floor((field?.y ?? 0) + 10);
  const setKeyboard = (top: number) =>
    page.evaluate((height) => {
      Object.defineProperty(visualViewport, 'height', { configurable: true, value: height });
      visualViewport?.dispatchEvent(new Event('resize'));
    }, top);
  const pillsWidth = () => page.getByRole('radiogroup').evaluate((element) => element.getBoundingClientRect().width);
  const tabletWidth = await pillsWidth();

  await setKeyboard(keyboardTop);
  const covered = Math.round((field?.y ?? 0) + (field?.height ?? 0) - keyboardTop);
  await expect(page.getByText(/^Covered/)).toHaveText(`Covered: ${covered}`);
  expect(await pillsWidth()).toBe(tabletWidth);
  await setKeyboard(800);
  await expect(page.getByText(/^Covered/)).toHaveText('Covered: 0');
});
