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

/** No browser says how much it enlarges texts and nothing else. An unseen line grows with them, and tells of it. */
function followTextSize(): void {
  const line = document.createElement('div');
  line.textContent = 'A';
  line.style.cssText = `position: fixed; visibility: hidden; font-size: 14px; line-height: ${LINE_HEIGHT}px`;
  document.body.append(line);
  new ResizeObserver(([entry]) => {
    // In a zoomed page the line is not quite as high as it was made.
    const measured = Math.round((entry!.contentRect.height / LINE_HEIGHT) * 100) / 100;
    if (measured === 0 || measured === fontScale) return;
    fontScale = measured;
    changes.emit();
  }).observe(line);
}

addEventListener('resize', () => changes.emit());
followTextSize();

/**
 * The toolkit measures the part that an on-screen keyboard leaves free. Here the window keeps its size, as on a phone:
 * otherwise a tablet would turn into a phone for as long as somebody types.
 */
export function useWindowDimensions(): ScaledSize {
  return useSyncExternalStore(changes.add, currentSize);
}
