import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { button } from '../pages/locators';

test.use({ viewport: { width: 834, height: 1112 }, isMobile: true });

test('a tablet that is turned and turned back with a sheet open keeps its layout', async ({ page }) => {
  await enterAsGuest(page);
  await button(page, 'More info').click();
  const cast = page.getByRole('heading', { name: 'Cast' });
  await expect(cast).toBeVisible();
  const edge = async () => (await cast.boundingBox())?.x;
  const upright = await edge();
  await button(page, 'More title actions').click();
  const sheet = page.getByRole('dialog');
  const cancel = button(page, 'Cancel');
  await expect(cancel).toBeInViewport({ ratio: 1 });

  await page.setViewportSize({ width: 1112, height: 834 });
  await expect.poll(edge).not.toBe(upright);
  await expect(cancel).toBeInViewport({ ratio: 1 });
  await page.setViewportSize({ width: 834, height: 1112 });
  await cancel.click();
  await expect(sheet).toBeHidden();
  await expect.poll(edge).toBe(upright);
});
