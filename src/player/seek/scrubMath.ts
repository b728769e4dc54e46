import { clamp } from '#/core/values/numbers';

export const fractionAtX = (x: number, width: number): number => (width > 0 ? clamp(x / width, 0, 1) : 0);

export const timeAtX = (x: number, width: number, duration: number): number =>
  duration > 0 ? fractionAtX(x, width) * duration : 0;

/** Left edge of a bubble that is centred on `x`, but stays within the track. */
export const bubbleTravel = (trackWidth: number, bubbleWidth: number, x: number): number =>
  clamp(x - bubbleWidth / 2, 0, Math.max(0, trackWidth - bubbleWidth));
