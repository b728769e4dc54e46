import type { KeyDownEvent } from 'react-native';
import { clamp } from '#/core/values/numbers';

interface SliderRange {
  min: number;
  max: number;
  step: number;
}

/**
 * Keyboard handler for a slider: arrows for a step, Page Up and Page Down for a tenth of the range, Home and End for
 * its limits.
 */
export const sliderKeyHandler =
  (value: number, { min, max, step }: SliderRange, choose: (value: number) => void) =>
  (event: KeyDownEvent): void => {
    const { key, altKey, ctrlKey, metaKey } = event.nativeEvent;
    const page = Math.max(1, Math.round((max - min) / 10 / step)) * step;
    const next = new Map([
      ['ArrowRight', value + step],
      ['ArrowUp', value + step],
      ['ArrowLeft', value - step],
      ['ArrowDown', value - step],
      ['PageUp', value + page],
      ['PageDown', value - page],
      ['Home', min],
      ['End', max],
    ]).get(key);
    if (next === undefined || altKey || ctrlKey || metaKey) return;
    event.preventDefault();
    event.stopPropagation();
    choose(clamp(next, min, max));
  };
