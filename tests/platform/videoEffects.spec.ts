import type { Page } from '@playwright/test';
import { expect, test } from '../kinzo';

type Clip = { x: number; y: number; width: number; height: number };

/** The red channel of each pixel in the clip's middle column. */
async function redsDown(page: Page, clip: Clip): Promise<number[]> {
  const picture = (await page.screenshot({ clip })).toString('base64');
  return page.evaluate(async (data) => {
    const image = new Image();
    image.src = `data:image/png;base64,${data}`;
    await image.decode();
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
    canvas.drawImage(image, 0, 0);
    const column = canvas.getImageData(Math.floor(image.width / 2), 0, 1, image.height).data;
    return [...column].filter((_, index) => index % 4 === 0);
  }, picture);
}

const contrast = (reds: number[]) => Math.max(...reds) - Math.min(...reds);

test('a semi-transparent layer blurs what is beneath it, but only inside its edges', async ({ page }) => {
  await page.goto('/dev.html?page=effects');
  await page.getByRole('button', { name: 'Open' }).click();
  const box = (await page.getByRole('dialog').boundingBox())!;
  const inside = { x: box.x + 20, y: box.y + 20, width: 30, height: box.height - 40 };
  await expect(async () => expect(contrast(await redsDown(page, inside))).toBeLessThan(40)).toPass();
  expect(contrast(await redsDown(page, { ...inside, y: box.y - 60, height: 50 }))).toBe(255);

  await page.getByRole('button', { name: 'Close' }).click();
  await expect(async () => expect(contrast(await redsDown(page, inside))).toBe(255)).toPass();
});

test('the fading mask keeps the top, and fades out the rest gradually', async ({ page }) => {
  await page.goto('/dev.html?page=effects');
  const art = page.getByLabel('Fading');
  const box = (await art.boundingBox())!;
  await expect(art).toBeVisible();
  // Checks only rows in front of the background's black stripes, where all red comes from the image.
  const reds = await redsDown(page, { ...box, x: box.x + 10, width: 20 });
  const dark = reds.filter((_, row) => Math.floor((row + 20) / 8) % 2 === 1);
  expect(dark[0]).toBe(255);
  expect(dark.at(-1)).toBeLessThan(10);
  expect(dark.every((red, row) => row === 0 || red <= dark[row - 1]!)).toBe(true);
});
