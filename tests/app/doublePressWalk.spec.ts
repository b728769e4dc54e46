import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { signIn } from '../pages/enter';
import { doubleTap } from '../pages/finger';
import { sampleTitles, saveTitles } from '../pages/libraryPage';

const SEEDS = process.env.KINZO_SEED ? [Number(process.env.KINZO_SEED)] : [1, 2];
const STEPS = 80;

declare global {
  var taken: Map<Element, string>;
  var controlsInReach: () => { x: number; y: number }[];
}

/** Records which controls are pressed. Presses that the app ignores don't reach the document, so they don't count. */
function watchPresses() {
  const controls = 'button, input, [role="radio"], [role="tab"], [role="combobox"], [role="slider"]';
  const nameOf = (control: Element) => control.getAttribute('aria-label') ?? control.textContent;
  globalThis.taken = new Map();
  for (const type of ['pointerdown', 'click']) {
    const note = ({ target }: Event) => {
      const control = (target as Element).closest(controls);
      if (control && !taken.has(control)) taken.set(control, nameOf(control) ?? '');
    };
    document.addEventListener(type, note, { capture: true });
  }
  // Excludes a row's arrows, which are for the mouse and disappear on touch.
  const isForMouse = (control: Element) => /^(Back in|More of) /.test(nameOf(control));
  globalThis.controlsInReach = () =>
    [...document.querySelectorAll(controls)].flatMap((control) => {
      if (isForMouse(control)) return [];
      const { left, top, width, height } = control.getBoundingClientRect();
      const [x, y] = [left + width / 2, top + height / 2];
      return control.contains(document.elementFromPoint(x, y)) ? [{ x, y }] : [];
    });
}

const drawn = (page: Page) =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestIdleCallback(resolve))));

for (const seed of SEEDS) {
  test(`only the control that received the first of two quick taps receives the second: walk ${seed}`, async ({
    page,
    world,
  }) => {
    test.slow();
    const account = await backendClient(world.backend).createAccount();
    await saveTitles(account, await sampleTitles(world, 'The Quiet Machine'));
    await page.addInitScript(watchPresses);
    await signIn(page, account);
    let random = seed;
    const walk: string[] = [];
    for (let step = 1; step <= STEPS; step++) {
      await drawn(page);
      const places = await page.evaluate(() => {
        taken.clear();
        return controlsInReach();
      });
      random = (random * 48271) % 2147483647;
      const place = places[random % places.length];
      if (!place || step % 10 === 0) {
        await page.goBack();
        continue;
      }
      await doubleTap(page, place, () => drawn(page));
      await drawn(page);
      const names = new Set(await page.evaluate(() => [...taken.values()]));
      walk.push([...names].join(' + '));
      expect(names.size, walk.join(' > ')).toBeLessThan(2);
    }
  });
}
