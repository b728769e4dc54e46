import { useSyncExternalStore } from 'react';
import type { ScaledSize } from 'react-native';

let size: ScaledSize = { width: 0, height: 0, scale: 1, fontScale: 1 };

function currentSize(): ScaledSize {
  const { innerWidth: width, innerHeight: height, devicePixelRatio: scale } = window;
  if (width !== size.width || height !== size.height || scale !== size.scale) {
    size = { width, height, scale, fontScale: 1 };
  }
  return size;
}

function subscribe(listener: () => void) {
  addEventListener('resize', listener);
  return () => removeEventListener('resize', listener);
}

/**
 * The toolkit measures the part that an on-screen keyboard leaves free. Here the window keeps its size, as on a phone:
 * otherwise a tablet would turn into a phone for as long as somebody types.
 */
export function useWindowDimensions(): ScaledSize {
  return useSyncExternalStore(subscribe, currentSize);
}
