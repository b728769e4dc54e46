import type { Locator, Page } from '@playwright/test';

interface Place {
  x: number;
  y: number;
}

export async function centreOf(target: Locator): Promise<Place> {
  const { x, y, width, height } = (await target.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

/** A tap that the page hears of now, while the finger came down at `time`: on a busy phone it had to wait. */
export async function tapAt(page: Page, { x, y }: Place, time: number): Promise<void> {
  const finger = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchEnd', touchPoints: Place[], at: number) =>
    finger.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: at / 1000 });
  await Promise.all([touch('touchStart', [{ x, y }], time), touch('touchEnd', [], time + 30)]);
}

/** Two taps a fifth of a second apart. The page hears of the second one after `meanwhile`. */
export async function doubleTap(page: Page, place: Place, meanwhile: () => Promise<unknown>): Promise<void> {
  const start = Date.now();
  await tapAt(page, place, start);
  await meanwhile();
  await tapAt(page, place, start + 200);
}

/** As on a cheap phone. */
export async function slowDown(page: Page): Promise<void> {
  const processor = await page.context().newCDPSession(page);
  await processor.send('Emulation.setCPUThrottlingRate', { rate: 6 });
}

/** With a mouse, by a slow hand. The browser counts two clicks that belong together, as it does not for `click()`. */
export async function doubleClick(page: Page, { x, y }: Place, meanwhile: () => Promise<unknown>): Promise<void> {
  const mouse = await page.context().newCDPSession(page);
  const click = async (clickCount: number, at: number) => {
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await mouse.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount, timestamp: at / 1000 });
  };
  const start = Date.now();
  await page.mouse.move(x, y);
  await click(1, start);
  await meanwhile();
  await click(2, start + 400);
}
