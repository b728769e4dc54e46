export const SKIP_FEEDBACK_FADE_IN_MS = 120;
export const SKIP_FEEDBACK_HOLD_MS = 650;
export const SKIP_FEEDBACK_FADE_OUT_MS = 220;

export type Side = 'left' | 'right';

export interface SeekJump {
  /** Sum of consecutive jumps in the same direction. */
  seconds: number;
  side: Side;
  /** React key of the bubble that shows the sum. A new key makes it fade in again. */
  id: number;
}

/** Adds up jumps in the same direction. A jump in the other one starts a new sum. */
export function addSkip(previous: SeekJump | null, seconds: number): SeekJump {
  const side = seconds < 0 ? 'left' : 'right';
  if (previous?.side === side) return { ...previous, seconds: previous.seconds + seconds };
  return { seconds, side, id: (previous?.id ?? 0) + 1 };
}

export const formatSkip = (seconds: number): string => `${seconds < 0 ? '-' : '+'}${Math.abs(seconds)} s`;
