import { twoDigits } from '#/core/values/times';

/** The local time of day, in 24 hours. */
export function playerClock(epochMs: number): string {
  const time = new Date(epochMs);
  return `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
}

/** When the film will be over, in epoch milliseconds. Null when it has no known end. */
export function playbackEndAt(now: number, position: number, duration: number, rate: number, isLive: boolean) {
  if (isLive || !Number.isFinite(duration) || duration <= 0 || !Number.isFinite(position)) return null;
  const speed = Number.isFinite(rate) && rate > 0 ? rate : 1;
  return now + (Math.max(0, duration - position) / speed) * 1000;
}

/** The same on both sides, so that the controls stay centred when only one side has a cut-out. */
export const balancedPlayerInset = (left: number, right: number): number => Math.max(0, left, right);
