import type { Page } from '@playwright/test';
import type { HostedFilms } from '../hosts/films';
import { expect } from '../kinzo';

interface ViewProps {
  selectedAudioTrack?: object;
  selectedTextTrack?: object;
  paused?: boolean;
  rate?: number;
  nightMode?: boolean;
  bufferConfig?: object;
  source?: object;
}

let opened = 0;

export async function open(
  page: Page,
  films: HostedFilms,
  engine: string,
  path: string,
  changes: ViewProps = {},
  app = '',
): Promise<string> {
  const type = path.endsWith('.m3u8') ? 'hls' : path.endsWith('.mpd') ? 'dash' : undefined;
  const source = { uri: `${films.address}/${path}`, type, reconnect: ++opened, ...changes.source };
  const props = JSON.stringify({ engine, ...changes, source });
  if (!app && page.url().includes('page=video')) await setProps(page, props, {});
  else await page.goto(`${app}/dev.html?page=video&engine=${engine}&props=${encodeURIComponent(props)}`);
  return props;
}

/** Stops the film. Otherwise it would continue during the worker's next tests, which use the same page. */
export const leave = (page: Page) => page.goto('about:blank');

export async function setProps(page: Page, props: string, changes: ViewProps): Promise<void> {
  await page.getByLabel('Props').fill(JSON.stringify({ ...JSON.parse(props), ...changes }));
  await page.getByRole('button', { name: 'Apply' }).click();
}

/** Seeks to each of the positions `times`, in quick succession. */
export async function seek(page: Page, ...times: number[]): Promise<void> {
  await page.getByLabel('Seconds').fill(times.join(' '));
  await page.getByRole('button', { name: 'Seek' }).click();
}

/** Whether the bitmap subtitle, a white box, is visible on the film's yellow background. */
export const hasBitmapSubtitle = (page: Page) =>
  page.evaluate(() => {
    const canvas = new OffscreenCanvas(320, 180).getContext('2d')!;
    canvas.drawImage(document.querySelector('video')!, 0, 0, 320, 180);
    return canvas.getImageData(140, 126, 1, 1).data[2]! > 200;
  });

const TIMEOUT_MS = 20_000;

/** Waits until the film shows a moment later than `time`. */
export async function expectPlayingAfter(page: Page, time = 0): Promise<void> {
  await reported(page, 'onLoad');
  const shown = await page.evaluate(
    async ([from, timeout]) => {
      const end = performance.now() + timeout;
      while (drawnTime() <= from && performance.now() < end) await new Promise(requestAnimationFrame);
      return drawnTime();
    },
    [time, TIMEOUT_MS] as const,
  );
  expect(shown).toBeGreaterThan(time);
}

/** Waits until the last report of an event contains `words`, and returns it. */
export async function reported(page: Page, event: string, words = '') {
  const text = await page.getByRole('log').evaluate(
    async (log, { event, words, timeout }) => {
      const end = performance.now() + timeout;
      for (;;) {
        const lines = [...log.querySelectorAll('div[dir=auto]')].map((line) => line.textContent);
        const text = lines.find((line) => line.startsWith(`${event} `))?.slice(event.length + 1);
        if (text?.includes(words) || performance.now() > end) return text ?? 'nothing';
        await new Promise(requestAnimationFrame);
      }
    },
    { event, words, timeout: TIMEOUT_MS },
  );
  expect(text, event).toContain(words || '{');
  return { payload: JSON.parse(text) };
}

/** Waits until the film's audio has the frequency `pitch`, in Hz. */
export async function expectPitch(page: Page, pitch: number): Promise<void> {
  const listen = () =>
    page.evaluate(
      async ([pitch, timeout]) => {
        const video = document.querySelector('video') as HTMLVideoElement & { captureStream(): MediaStream };
        const end = performance.now() + timeout;
        const sound = video.captureStream();
        while (sound.getAudioTracks().length === 0 && performance.now() < end) await new Promise(requestAnimationFrame);
        const context = new AudioContext();
        const analyser = new AnalyserNode(context, { fftSize: 8192, smoothingTimeConstant: 0 });
        context.createMediaStreamSource(sound).connect(analyser);
        const levels = new Uint8Array(analyser.frequencyBinCount);
        let received = 0;
        // Stops before the film's end, which a busy machine could reach first.
        while (Math.abs(received - pitch) > 10 && performance.now() < end && drawnTime() < 16) {
          await new Promise(requestAnimationFrame);
          analyser.getByteFrequencyData(levels);
          received = (levels.indexOf(Math.max(...levels)) * context.sampleRate) / 8192;
        }
        await context.close();
        return Math.round(received / 20) * 20;
      },
      [pitch, TIMEOUT_MS] as const,
    );
  const received = await listen();
  if (received === pitch) return;
  await seek(page, 1);
  expect(await listen()).toBe(pitch);
}
