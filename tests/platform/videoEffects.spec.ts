import { mkdir } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { hostFilms, runFfmpeg } from '../hosts/films';
import { expect, test } from '../kinzo';
import { addPictureClock } from '../pages/pictureClock';
import { expectPlayingAfter, open } from '../pages/videoPage';

declare global {
  /** Receives what the film sends to the speakers. */
  var heard: AnalyserNode;
}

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

test('night mode raises quiet voices, keeps ordinary ones and lowers loud ones, also in a 7.1 film', async ({
  page,
}, info) => {
  // Only the centre channel, the third one, has sound.
  const sound = 'aevalsrc=0|0|sin(2764*t)|0|0|0|0|0:c=7.1:s=48000:d=30';
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=12:d=30', '-c:v', 'libx264', '-pix_fmt', 'yuv420p'];
  await mkdir(info.outputDir, { recursive: true });
  await runFfmpeg(info.outputDir, ['-f', 'lavfi', '-i', sound, ...picture, '-c:a', 'aac', 'voice.mp4']);
  await addPictureClock(page);
  await page.addInitScript(() => {
    const { connect } = AudioNode.prototype;
    AudioNode.prototype.connect = function (this: AudioNode, next: AudioNode) {
      if (next instanceof AudioDestinationNode) {
        window.heard = new AnalyserNode(this.context);
        Reflect.apply(connect, this, [window.heard]);
      }
      return Reflect.apply(connect, this, [next]);
    } as AudioNode['connect'];
  });
  await hostFilms(info.outputDir, async (host) => {
    await open(page, host, 'exo', 'films/voice.mp4', { nightMode: true });
    await expectPlayingAfter(page, 0.2);
    const gains = await page.locator('video').evaluate(async (video: HTMLVideoElement) => {
      const gainAt = async (volume: number) => {
        video.volume = volume;
        const start = video.currentTime;
        while (video.currentTime < start + 1) await new Promise(requestAnimationFrame);
        const samples = new Float32Array(window.heard.fftSize);
        window.heard.getFloatTimeDomainData(samples);
        // Web Audio mixes the centre channel into the left and the right one at this part of its level.
        return Math.max(...samples) / (volume * Math.SQRT1_2);
      };
      return { quiet: await gainAt(0.01), ordinary: await gainAt(0.15), loud: await gainAt(1) };
    });
    expect(gains.quiet).toBeGreaterThan(2);
    expect(Math.abs(Math.log2(gains.ordinary))).toBeLessThan(0.5);
    expect(gains.loud).toBeLessThan(0.4);
  });
});

test('a loading bar stops while its screen is hidden, even if it appeared there, and then continues', async ({
  page,
}) => {
  await page.goto('/dev.html?page=screens');
  await page.getByRole('button', { name: 'Title 1', exact: true }).click();
  const list = page.getByLabel('Titles');
  await expect(list).not.toBeVisible();
  const msMoved = await list.evaluateHandle((element) => {
    const frames = new CSSStyleSheet();
    frames.replaceSync('@keyframes turning { to { rotate: 1turn } }');
    document.adoptedStyleSheets.push(frames);
    element.style.animation = 'turning 1s infinite';
    return async () => {
      // Makes the browser compute the hidden screen's styles, as measuring a view does.
      element.getBoundingClientRect();
      const [turning] = element.getAnimations();
      const start = Number(turning!.currentTime);
      await new Promise((resolve) => setTimeout(resolve, 300));
      return Number(turning!.currentTime) - start;
    };
  });
  const moved = () => msMoved.evaluate((measure) => measure());
  expect(await moved()).toBe(0);
  await page.getByRole('button', { name: 'Back' }).click();
  await expect.poll(moved).toBeGreaterThan(0);
});
