import type { Page } from '@playwright/test';
import { expect, type Films } from './films';

// What the journeys do on the developers' page for videos.

export interface Wishes {
  selectedAudioTrack?: object;
  selectedTextTrack?: object;
  source?: object;
}

export async function open(
  page: Page,
  films: Films,
  engine: string,
  path: string,
  wishes: Wishes = {},
  app = '',
): Promise<string> {
  const type = path.endsWith('.m3u8') ? 'hls' : path.endsWith('.mpd') ? 'dash' : undefined;
  const props = JSON.stringify({ ...wishes, source: { uri: `${films.address}/${path}`, type, ...wishes.source } });
  await page.goto(`${app}/dev.html?page=video&engine=${engine}&props=${encodeURIComponent(props)}`);
  return props;
}

export async function wish(page: Page, props: string, wishes: Wishes): Promise<void> {
  await page.getByLabel('Props').fill(JSON.stringify({ ...JSON.parse(props), ...wishes }));
  await page.getByRole('button', { name: 'Apply' }).click();
}

export async function seek(page: Page, time: number): Promise<void> {
  await page.getByLabel('Seconds').fill(String(time));
  await page.getByRole('button', { name: 'Seek' }).click();
}

declare global {
  /** The time that is drawn into the picture on screen, in seconds; -1 before there is one. */
  function drawnTime(): number;
}

export const teachClock = (page: Page) =>
  page.addInitScript(() => {
    globalThis.drawnTime = () => {
      const video = document.querySelector('video');
      if (!video || video.videoWidth === 0) return -1;
      const canvas = new OffscreenCanvas(320, 180).getContext('2d', { willReadFrequently: true })!;
      canvas.drawImage(video, 0, 0, 320, 180);
      const isWhite = (bit: number) => canvas.getImageData(bit * 20 + 10, 10, 1, 1).data[0]! > 128;
      return [0, 1, 2, 3, 4, 5, 6, 7].reduce((time, bit) => time + (isWhite(bit) ? 2 ** bit / 4 : 0), 0);
    };
  });

export const pictureTime = (page: Page) => page.evaluate(() => globalThis.drawnTime());

/** The picture's time in the moment when the view tells something for the first time. */
export function pictureTimeAt(page: Page, words: string): Promise<number> {
  return page.getByRole('log').evaluate(async (log, text) => {
    while (!log.textContent.includes(text)) await new Promise(requestAnimationFrame);
    return globalThis.drawnTime();
  }, words);
}

/** The pitch of what is heard, in Hz; 0 for silence. */
export function heardPitch(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const video = document.querySelector('video') as HTMLVideoElement & { captureStream(): MediaStream };
    const sound = video.captureStream();
    if (sound.getAudioTracks().length === 0) return 0;
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 8192 });
    context.createMediaStreamSource(sound).connect(analyser);
    await new Promise((resolve) => setTimeout(resolve, 400));
    const levels = new Uint8Array(analyser.frequencyBinCount);
    analyser.getByteFrequencyData(levels);
    const loudest = levels.indexOf(Math.max(...levels));
    const pitch = (loudest * context.sampleRate) / 8192;
    await context.close();
    return pitch;
  });
}

export async function expectPitch(page: Page, pitch: number): Promise<void> {
  const heard = async () => {
    // On a busy machine the film would end before anybody had listened.
    if ((await pictureTime(page)) > 15) await seek(page, 1);
    return Math.round((await heardPitch(page)) / 50) * 50;
  };
  await expect.poll(heard, { timeout: 20_000 }).toBe(Math.round(pitch / 50) * 50);
}

/** What the view last told under a name, as JSON. */
export function told(page: Page, event: string): Promise<string> {
  return page.getByRole('log').evaluate((log, name) => {
    const lines = [...log.querySelectorAll('div[dir=auto]')];
    return lines.find((line) => line.textContent.startsWith(`${name} `))?.textContent.slice(name.length + 1) ?? '';
  }, event);
}
