import type { ComponentType } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { whenIdle } from './device/idle';

let render = () => {};

export function mountRoot(Root: ComponentType): void {
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no root element');
  const root = createRoot(element);
  const app = <Root />;
  render = () => root.render(app);
  render();
  // Only Chromium needs the stream, and only Chromium has `userAgentData`. A Firefox that blocks autoplay would say so.
  if ('userAgentData' in navigator) whenIdle(() => void playEmptyStream().catch(() => {}));
}

/**
 * Lets films start in a hidden tab: in a page that has played nothing, Chromium loads media only while the tab is
 * visible. This stream counts as played, but has no sound and needs no click.
 */
async function playEmptyStream(): Promise<void> {
  const canvas = document.createElement('canvas');
  // Without this option, Chromium would draw the canvas on the GPU, which takes longer.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = canvas.captureStream();
  // The stream has no frame before the first drawing.
  context?.fillRect(0, 0, 1, 1);
  await video.play();
  video.srcObject = null;
}

/**
 * Runs the pending effects of everything rendered so far. React delays effects, but runs them before the next render.
 */
export function flushEffects(): void {
  flushSync(render);
}

/** Restarts the app from its stored data. */
export function restartApp(): void {
  location.reload();
}

// Restarts the app if the user navigates back and WebKit restores the page from its cache. The app has already shut
// down by then, and a film would stay frozen.
if (typeof window !== 'undefined') addEventListener('pageshow', ({ persisted }) => persisted && restartApp());
