import { expect, test } from './kinzo';

test('the first screen shows the name in the app font', async ({ page }) => {
  await page.goto('/');
  const name = page.getByRole('heading', { name: 'Kinzo' });
  await expect(name).toBeVisible();
  expect(await page.evaluate(() => document.fonts.check('900 40px Figtree'))).toBe(true);
});
