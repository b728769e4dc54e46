import type { Page } from '@playwright/test';

declare global {
  /** The time drawn into the visible video frame, in seconds, or -1 without a frame. */
  function drawnTime(): number;
}

export const addPictureClock = (page: Page) =>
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
