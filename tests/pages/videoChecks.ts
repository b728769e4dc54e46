import type { Page } from '@playwright/test';
import type { HostedFilms } from '../hosts/films';
import { ODD_FILM_S } from '../hosts/videoOddFilms';
import { expect } from '../kinzo';
import { open, reported, seek, setProps } from './videoPage';

const TIMEOUT_MS = 20_000;
/** A buffer so short that a forward seek lands outside it. */
const bufferConfig = { maxBufferMs: 6000 };

export class ViewFailed extends Error {}

/**
 * Waits until the time drawn into the video frame and the reported position are both within the range and at most half
 * a second apart. With `withSound`, also waits until audio is decoded. Throws `ViewFailed` as soon as the view reports
 * an error.
 */
async function expectBetween(page: Page, from: number, to: number, withSound = false): Promise<void> {
  const seen = await page.getByRole('log').evaluate(
    async (log, { from, to, withSound, timeout }) => {
      const end = performance.now() + timeout;
      for (;;) {
        const lines = [...log.querySelectorAll('div[dir=auto]')].map((line) => line.textContent);
        const last = (event: string) =>
          JSON.parse(lines.find((line) => line.startsWith(`${event} `))?.slice(event.length) ?? 'null');
        const video = document.querySelector('video') as HTMLVideoElement & { webkitAudioDecodedByteCount: number };
        const [drawn, position] = [drawnTime(), last('onProgress')?.currentTime];
        const hasSound = video.webkitAudioDecodedByteCount > 0;
        const isRight =
          last('onLoad') !== null &&
          [drawn, position].every((time) => time >= from && time <= to) &&
          Math.abs(drawn - position) <= 0.5 &&
          (hasSound || !withSound);
        const error = last('onError')?.error;
        if (error || isRight || performance.now() > end) return { isRight, error, drawn, position, hasSound, lines };
        await new Promise((resolve) => setTimeout(resolve, 30));
      }
    },
    { from, to, withSound, timeout: TIMEOUT_MS },
  );
  if (seen.error) throw new ViewFailed(JSON.stringify(seen.error));
  expect(seen.isRight, `between ${from} and ${to}: ${JSON.stringify(seen, null, 1)}`).toBe(true);
}

/** Resumes a film, plays it, seeks back and forth, and restarts it. Positions are checked while paused. */
export async function playThrough(page: Page, films: HostedFilms, engine: string, path: string) {
  const expectAt = (time: number) => expectBetween(page, Math.max(0, time - 0.5), time + 0.5);
  const props = await open(page, films, engine, path, {
    source: { startPositionSeconds: 37 },
    paused: true,
    bufferConfig,
  });
  await expectAt(37);
  const statesLength = !/no-duration|whole.*ts$/.test(path);
  const { duration = statesLength ? 0 : ODD_FILM_S, isLive = false } = (await reported(page, 'onLoad')).payload;
  expect({ duration, isLive }).toEqual({ duration: expect.closeTo(ODD_FILM_S, 0), isLive: false });
  await setProps(page, props, { paused: false });
  await expectBetween(page, 37.25, ODD_FILM_S, true);
  await setProps(page, props, { paused: true });
  for (const time of [12, 55, 31]) {
    await seek(page, time);
    await expectAt(time);
  }
  await open(page, films, engine, path, { paused: true, bufferConfig });
  await expectAt(0);
}
