export const FIT_LABEL_MIN_SCALE = 0.7;
const STEP = 0.06;

/** A broken word makes the font one step smaller, as long as it can still be read. */
export function fitLabelNextScale(scale: number, wordBroke: boolean): number {
  if (!wordBroke || scale <= FIT_LABEL_MIN_SCALE) return scale;
  return Math.max(FIT_LABEL_MIN_SCALE, Math.round((scale - STEP) * 100) / 100);
}
