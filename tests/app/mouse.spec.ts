import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { button, heading, openTab, press } from '../pages/locators';
import { openTitle } from '../pages/playerPage';

// Without motion, since rows and results still move while they appear.
test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false, contextOptions: { reducedMotion: 'reduce' } });

test('the wheel scrolls Home from the tab bar, and Escape returns to the same place', async ({ page }) => {
  await enterAsGuest(page);
  const next = heading(page, 'Popular TV Shows');
  await expect(next).toBeVisible();
  const top = async () => Math.round((await next.boundingBox())!.y);
  const distance = (await top()) - 600;
  await page.getByRole('tab', { name: 'Home' }).hover();
  await page.mouse.wheel(0, distance);
  await expect.poll(async () => Math.abs((await top()) - 600)).toBeLessThan(5);
  const scrolledTo = await top();
  // A card that is only partly visible.
  await page.mouse.click(100, 700);
  await expect(page.getByTestId('title-play-button')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(page.getByTestId('title-play-button')).toBeHidden();
  expect(await top()).toBe(scrolledTo);
});

test('after Enter, a search can be scrolled and replaced, and a click elsewhere ends the selection', async ({
  page,
}) => {
  await enterAsGuest(page);
  await openTab(page, 'Discover');
  await press(page, 'Search movies & shows...');
  await page.keyboard.type('the');
  const results = page.getByRole('button', { description: /^rated/ }).filter({ visible: true });
  await page.keyboard.press('Enter');
  await expect(results.nth(12)).toBeVisible();
  const top = async () => (await results.first().boundingBox())?.y ?? -1;
  for (const key of ['ArrowDown', 'PageDown']) {
    // The results may still be loading.
    await expect(async () => {
      const start = await top();
      await page.keyboard.press(key);
      await expect.poll(top, { timeout: 2000 }).toBeLessThan(start);
    }).toPass();
  }
  await page.keyboard.press('ControlOrMeta+A');
  await page.keyboard.type('static');
  await expect(page.getByRole('searchbox')).toHaveValue('static');
  await page.keyboard.press('ControlOrMeta+A');
  await heading(page, 'Discover').click();
  expect(await page.evaluate(() => String(getSelection()))).toBe('');
});

test('a press on a sheet is taken back by releasing the mouse elsewhere', async ({ page }) => {
  await enterAsGuest(page);
  await openTitle(page, 'Static Bloom');
  await press(page, 'More title actions');
  const row = button(page, 'Mark as watched');
  await row.hover();
  await page.mouse.down();
  await page.mouse.move(100, 400, { steps: 3 });
  await page.mouse.up();
  await row.click();
  await press(page, 'More title actions');
  await expect(button(page, 'Mark as unwatched')).toBeVisible();
});
