import { useSyncExternalStore } from 'react';
import type { ScaledSize } from 'react-native';
import { createListeners } from '../subscription';

const LINE_HEIGHT = 20;

let size: ScaledSize = { width: 0, height: 0, scale: 1, fontScale: 1 };
let fontScale = 1;
const changes = createListeners<[]>('windowSize');

function currentSize(): ScaledSize {
  const { innerWidth: width, innerHeight: height, devicePixelRatio: scale } = window;
  if (width !== size.width || height !== size.height || scale !== size.scale || fontScale !== size.fontScale) {
    size = { width, height, scale, fontScale };
  }
  return size;
}

/** Measures an invisible line of text, since browsers don't expose the user's text size setting. */
function followTextSize(): void {
  const line = document.createElement('div');
  line.textContent = 'A';
  line.style.cssText = `position: fixed; visibility: hidden; font-size: 14px; line-height: ${LINE_HEIGHT}px`;
  document.body.append(line);
  new ResizeObserver(([entry]) => {
    // Rounded, since the height is slightly off in a zoomed page.
    const measured = Math.round((entry!.contentRect.height / LINE_HEIGHT) * 100) / 100;
    if (measured === 0 || measured === fontScale) return;
    fontScale = measured;
    changes.emit();
  }).observe(line);
}

addEventListener('resize', () => changes.emit());
followTextSize();

/**
 * react-native-web subtracts the on-screen keyboard from the window's height. Here the size stays the same, as on a
 * phone: otherwise a tablet would switch to the phone layout while the user types.
 */
export function useWindowDimensions(): ScaledSize {
  return useSyncExternalStore(changes.add, currentSize);
}
