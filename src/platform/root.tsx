import type { ComponentType } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

let render = () => {};

export function mountRoot(Root: ComponentType): void {
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no root element');
  const root = createRoot(element);
  const app = <Root />;
  render = () => root.render(app);
  render();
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
