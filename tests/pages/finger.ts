import type { Locator, Page } from '@playwright/test';

interface Place {
  x: number;
  y: number;
}

export async function centreOf(target: Locator): Promise<Place> {
  const { x, y, width, height } = (await target.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

export async function openTouchscreen(page: Page) {
  const finger = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchEnd', touchPoints: Place[], time: number) =>
    finger.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: time / 1000 });
  return {
    down: ({ x, y }: Place, time: number) => touch('touchStart', [{ x, y }], time),
    up: (time: number) => touch('touchEnd', [], time),
  };
}

/**
 * Holds a finger on `place` until the browser would open its menu and `meanwhile` has finished. Returns whether that menu
 * opens. Raw touches never open it. Afterwards, the page accepts taps, but no mouse clicks.
 */
export async function holdFinger(page: Page, { x, y }: Place, meanwhile = async () => {}): Promise<boolean> {
  const opensMenu = page.evaluate(
    () =>
      new Promise<boolean>((resolve) => {
        const onMenu = ({ defaultPrevented }: Event) => resolve(!defaultPrevented);
        addEventListener('contextmenu', onMenu, { capture: true, once: true });
      }),
  );
  const finger = await page.context().newCDPSession(page);
  await finger.send('Emulation.setEmitTouchEventsForMouse', { enabled: true });
  // Chromium doesn't respond to these commands while the mouse emulates touches.
  const send = (type: 'mousePressed' | 'mouseReleased') =>
    void finger.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 }).catch(() => {});
  send('mousePressed');
  await Promise.all([opensMenu, meanwhile()]);
  send('mouseReleased');
  return opensMenu;
}

/** A quick, slanted swipe to the left, followed by a tap. Sent together, so that a busy machine doesn't delay the tap. */
export async function swipeAndTap(page: Page, { x, y }: Place, target: Place): Promise<void> {
  const finger = await page.context().newCDPSession(page);
  const start = Date.now();
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ms: number, ...touchPoints: Place[]) =>
    finger.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: (start + ms) / 1000 });
  await Promise.all([
    touch('touchStart', 0, { x, y }),
    ...[20, 40, 60, 80, 100].map((ms) => touch('touchMove', ms, { x: x - 2 * ms, y: y + ms })),
    touch('touchEnd', 105),
    touch('touchStart', 300, target),
    touch('touchEnd', 350),
  ]);
}

/** Sends a tap that happened at `time`, as if a busy phone had delayed the event. */
export async function tapAt(page: Page, place: Place, time: number): Promise<void> {
  const finger = await openTouchscreen(page);
  await Promise.all([finger.down(place, time), finger.up(time + 30)]);
}

/** Two taps 200 ms apart by their timestamps. The second one is sent once `meanwhile` has finished. */
export async function doubleTap(page: Page, place: Place, meanwhile: () => Promise<unknown>): Promise<void> {
  const start = Date.now();
  await tapAt(page, place, start);
  await meanwhile();
  await tapAt(page, place, start + 200);
  // A tap that follows sooner would count as part of this double tap.
  await page.waitForTimeout(start + 600 - Date.now());
}

/** Slows the CPU down to that of a cheap phone. */
export async function slowDown(page: Page): Promise<void> {
  const processor = await page.context().newCDPSession(page);
  await processor.send('Emulation.setCPUThrottlingRate', { rate: 6 });
}

/** A slow double click with the mouse. Unlike two `click()` calls, it has a click count of 2. */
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
