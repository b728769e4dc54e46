import type { ComponentType } from 'react';
import { createRoot } from 'react-dom/client';

/** Draws the app's root component into the page. */
export function mountRoot(Root: ComponentType): void {
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no root element');
  createRoot(element).render(<Root />);
}

/** Starts the app anew, from what the device keeps. */
export function restartApp(): void {
  location.reload();
}
