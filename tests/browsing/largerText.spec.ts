import type { Locator } from '@playwright/test';
import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { button } from '../pages/locators';
import { pressPlay, sourceRow } from '../pages/playerPage';

test.use({ viewport: { width: 360, height: 640 }, isMobile: true });

/** How many pixels of a text its clipping container cuts off. */
const cutOff = (text: Locator) =>
  text.evaluate((element) => {
    let frame = element.parentElement!;
    while (getComputedStyle(frame).overflowY === 'visible') frame = frame.parentElement!;
    return element.getBoundingClientRect().bottom - frame.getBoundingClientRect().bottom;
  });

test("text enlarged by the browser isn't cut off below posters or in the source list", async ({ page }) => {
  await enterAsGuest(page);
  const card = button(page, /^The Last Lamplighter/).first();
  const year = card.getByText(/^\d{4}$/);
  await expect(year).toHaveCSS('font-size', '12px');
  await page.addStyleTag({ content: 'html { text-size-adjust: 130% }' });
  await expect(year).toHaveCSS('font-size', '15.6px');
  await expect.poll(() => cutOff(year)).toBeLessThanOrEqual(0);

  await pressPlay(page, 'The Last Lamplighter');
  const lastTag = sourceRow(page, 'KITE').getByText('2.0', { exact: true });
  await expect.poll(() => cutOff(lastTag)).toBeLessThanOrEqual(0);
});
