import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { card } from '../pages/libraryPage';
import { button } from '../pages/locators';
import { planSample } from '../samples';

test.use({ viewport: { width: 834, height: 1112 }, isMobile: true });

test('a tablet keeps its layout when it is rotated and back with a sheet open', async ({ page }) => {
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

test('a catalogue keeps its scroll position when the window is resized', async ({ page, world }) => {
  await enterAsGuest(page);
  const path = '/cinemeta/catalog/movie/top/skip=';
  const first = await (await fetch(`${world.samples}${path}0.json`)).json();
  const metas = Array.from({ length: 100 }, (_, at) => ({ id: `more:${at}`, type: 'movie', name: `More ${at}` }));
  await planSample(world, { path: path + first.metas.length, body: { metas } });
  await button(page, 'View More, View all in Popular Movies').click();
  await page.mouse.move(200, 400);
  await expect(async () => {
    await page.mouse.wheel(0, 400);
    await expect(card(page, 'More 50')).toBeInViewport({ timeout: 300, ratio: 1 });
  }).toPass({ intervals: [100] });
  for (const size of [
    { width: 812, height: 1112 },
    { width: 1112, height: 834 },
    { width: 834, height: 1112 },
  ]) {
    await page.setViewportSize(size);
    await expect(card(page, 'More 50')).toBeInViewport();
  }
});
