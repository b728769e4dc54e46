import { twoDigits } from '#/core/values/times';

/** Local time in 24-hour format. */
export function playerClock(epochMs: number): string {
  const time = new Date(epochMs);
  return `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
}

/** When the film will end, in epoch milliseconds. Null if its end is unknown. */
export function playbackEndAt(now: number, position: number, duration: number, rate: number, isLive: boolean) {
  if (isLive || !Number.isFinite(duration) || duration <= 0 || !Number.isFinite(position)) return null;
  const speed = Number.isFinite(rate) && rate > 0 ? rate : 1;
  return now + (Math.max(0, duration - position) / speed) * 1000;
}

/** The same inset on both sides, so that the controls stay centred on a display with a cut-out at one side. */
export const balancedPlayerInset = (left: number, right: number): number => Math.max(0, left, right);
