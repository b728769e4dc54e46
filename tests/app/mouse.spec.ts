import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { heading } from '../pages/locators';

// Without motion, since rows and results still move while they appear.
test.use({ viewport: { width: 1280, height: 800 }, hasTouch: false, contextOptions: { reducedMotion: 'reduce' } });

test('the wheel scrolls Home from the tab bar', async ({ page }) => {
  await enterAsGuest(page);
  const next = heading(page, 'Popular TV Shows');
  await expect(next).toBeVisible();
  const top = async () => Math.round((await next.boundingBox())!.y);
  const distance = (await top()) - 600;
  await page.getByRole('tab', { name: 'Home' }).hover();
  await page.mouse.wheel(0, distance);
  await expect.poll(async () => Math.abs((await top()) - 600)).toBeLessThan(5);
});
