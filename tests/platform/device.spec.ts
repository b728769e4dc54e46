import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from '@playwright/test';
import type { Device } from '../../src/dev/DevicePage';
import { expect, test } from '../kinzo';

declare const device: Device;

test.beforeEach(async ({ page }) => {
  await page.goto('/dev.html?page=device');
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
});

/** An image of noise, which hardly compresses. */
async function makePicture(page: Page, side: number): Promise<Buffer> {
  const address = await page.evaluate((size) => {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = size;
    const pen = canvas.getContext('2d')!;
    const image = pen.createImageData(size, size);
    for (let at = 0; at < image.data.length; at += 65_536) {
      crypto.getRandomValues(image.data.subarray(at, at + 65_536));
    }
    pen.putImageData(image, 0, 0);
    return canvas.toDataURL('image/jpeg', 0.9);
  }, side);
  return Buffer.from(address.slice(address.indexOf(',')), 'base64');
}

test('a picked image is scaled to the size limit of a report, and other files are refused', async ({ page }) => {
  const pick = async (name: string, buffer: Buffer) => {
    const choosing = page.waitForEvent('filechooser');
    const picked = page.evaluate(() => device.nativeModules.KinzoImagePicker?.pickImage());
    await (await choosing).setFiles({ name, mimeType: 'image/png', buffer });
    return picked;
  };
  const picture = await pick('large.jpg', await makePicture(page, 2000));
  expect(picture).toMatchObject({ mime: 'image/jpeg', width: 1600, height: 1600 });
  expect(picture?.bytes).toBeLessThanOrEqual(2_097_152);
  const bytes = Buffer.from(picture?.data ?? '', 'base64');
  expect([bytes.length, bytes.readUInt16BE(0)]).toEqual([picture?.bytes, 0xffd8]);
  await expect(pick('broken.png', Buffer.from('no picture'))).rejects.toThrow();
});

test('a file is downloaded if there is no share sheet', async ({ page }) => {
  const saving = page.waitForEvent('download');
  const result = page.evaluate(() =>
    device.shareFile({ name: 'library.csv', mime: 'text/csv', content: 'title\nAmélie' }, 'Export'),
  );
  const download = await saving;
  expect([await result, download.suggestedFilename()]).toEqual(['saved', 'library.csv']);
  const content = await download.createReadStream();
  expect(Buffer.concat(await content.toArray()).toString()).toBe('title\nAmélie');
});

const fullScreenOf = (page: Page) => ({
  isFull: () => page.evaluate(() => document.fullscreenElement !== null),
  play: (on: boolean) =>
    page.evaluate((isPlaying) => device.nativeModules.KinzoSystemUi?.setPlayerImmersive(isPlaying), on),
  /** Clicks, and waits long enough for any effect. */
  async click() {
    await page.mouse.click(200, 200);
    await page.waitForFunction(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  },
});

test('full screen left during a film is restored by the next press, but not after the film', async ({ page }) => {
  const { isFull, play, click } = fullScreenOf(page);
  await click();
  await play(true);
  await expect.poll(isFull).toBe(true);
  await page.evaluate(() => document.exitFullscreen());
  await expect.poll(isFull).toBe(false);
  const clickedAt = await page.evaluate(() => performance.now());
  await click();
  await expect.poll(isFull).toBe(true);
  // The second click of a double click doesn't undo that.
  await page.evaluate((at) => device.nativeModules.KinzoSystemUi?.toggleFullScreen?.(at), clickedAt);

  // Full screen that the user has left with the keyboard shortcut isn't restored.
  const toggle = () => page.evaluate(() => device.nativeModules.KinzoSystemUi?.toggleFullScreen?.());
  await toggle();
  await expect.poll(isFull).toBe(false);
  await click();
  expect(await isFull()).toBe(false);
  await toggle();
  await expect.poll(isFull).toBe(true);
  await play(false);
  await expect.poll(isFull).toBe(false);
  await click();
  expect(await isFull()).toBe(false);
});

test.describe('with a mouse', () => {
  test.use({ hasTouch: false });

  test("full screen left with Escape isn't restored until the player closes", async ({ page }) => {
    const { isFull, play, click } = fullScreenOf(page);
    await click();
    await play(true);
    await expect.poll(isFull).toBe(true);
    // Full screen that ended with the film is restored for the next one.
    await play(false);
    await expect.poll(isFull).toBe(false);
    await click();
    await play(true);
    await expect.poll(isFull).toBe(true);
    // Full screen that the browser left because the user switched tabs is restored, too.
    await page.evaluate(async () => {
      // The page receives each change with the next frame.
      const sent = () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
      await sent();
      const { hasFocus } = document;
      document.hasFocus = () => false;
      await document.exitFullscreen();
      await sent();
      document.hasFocus = hasFocus;
    });
    await expect.poll(isFull).toBe(false);
    await click();
    await expect.poll(isFull).toBe(true);
    await page.evaluate(() => document.exitFullscreen());
    await expect.poll(isFull).toBe(false);
    await click();
    expect(await isFull()).toBe(false);
    await play(false);
    await play(true);
    await expect.poll(isFull).toBe(true);
    // A tab switch may also end full screen before the tab loses its focus.
    await page.evaluate(() => {
      const hide = () => document.dispatchEvent(new Event('visibilitychange'));
      document.addEventListener('fullscreenchange', hide, { once: true });
      return document.exitFullscreen();
    });
    await expect.poll(isFull).toBe(false);
    await click();
    await expect.poll(isFull).toBe(true);
  });
});

test("reports the browser's decoders, and the target of a media server's redirect", async ({ page }) => {
  const location = 'https://elsewhere.example/System/Info/Public';
  const server = createServer((request, response) => {
    response.writeHead(request.url === '/moved' ? 302 : 200, { location }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { probes, decoders } = await page.evaluate(async (from) => {
    const { probe, decoders } = device.nativeModules.KinzoServerDiscovery!;
    return { probes: [await probe(`${from}/moved`), await probe(`${from}/there`)], decoders: await decoders() };
  }, address);
  server.close();
  expect(probes).toEqual([{ kind: 'redirect', location }, null]);
  expect(decoders.find(({ mime }) => mime === 'video/avc')?.maxWidth).toBeGreaterThanOrEqual(1280);
  expect(decoders.map(({ mime }) => mime)).not.toContain('video/mpeg2');
});
