import type { ComponentType } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

let draw = () => {};

/** Draws the app's root component into the page. */
export function mountRoot(Root: ComponentType): void {
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no root element');
  const root = createRoot(element);
  const app = <Root />;
  draw = () => root.render(app);
  draw();
}

/** Runs the effects of all that is already seen. React puts them off, but no longer than until it draws again. */
export function flushEffects(): void {
  flushSync(draw);
}

/** Starts the app anew, from what the device keeps. */
export function restartApp(): void {
  location.reload();
}

// Safari's engine brings a page that was left back as it stood. The app has been told of its end by then, and a film's
// sound and picture stay where they were.
if (typeof window !== 'undefined') addEventListener('pageshow', ({ persisted }) => persisted && restartApp());
