import { expect, test } from './kinzo';

test('the first screen greets in the app font, and a shared link leaves the address', async ({ page, baseURL }) => {
  await page.goto('/party/ABC123');
  await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
  await expect(page.getByRole('img', { name: 'Kinzo' }).first()).toBeVisible();
  const loaded = await page.evaluate(() => [...document.fonts].map(({ family, status }) => `${family} ${status}`));
  expect(loaded).toContain('Figtree loaded');
  await expect(page).toHaveURL(`${baseURL}/`);
});
