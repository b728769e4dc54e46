import { clamp } from '#/core/values/numbers';

export const CLOCK_SAMPLES = 5;
export const CLOCK_RESYNC_MS = 60_000;
const MAX_SAMPLE_AGE_SEC = 30;

/** A time request to the backend. `send` and `recv` are on the monotonic clock. */
export interface ClockSample {
  send: number;
  recv: number;
  serverTs: number;
}

/**
 * Returns the offset of the backend's clock from the monotonic one. Uses the request that was answered fastest, and
 * assumes that the backend read its clock halfway between `send` and `recv`.
 */
export function clockOffsetFromSamples(samples: readonly ClockSample[]): number | null {
  let offset: number | null = null;
  let quickest = Number.POSITIVE_INFINITY;
  for (const { send, recv, serverTs } of samples) {
    const roundTrip = recv - send;
    if (!(roundTrip >= 0 && roundTrip < quickest && Number.isFinite(serverTs))) continue;
    quickest = roundTrip;
    offset = serverTs - (send + roundTrip / 2);
  }
  return offset;
}

/** Estimates the host's current position from the last one that the host sent, at `sampleTs`. */
export function hostTargetNow(report: {
  position: number;
  sampleTs: number | undefined;
  serverNow: number;
  paused: boolean;
}): number {
  const { position, sampleTs, serverNow, paused } = report;
  const age = paused || typeof sampleTs !== 'number' ? 0 : clamp((serverNow - sampleTs) / 1000, 0, MAX_SAMPLE_AGE_SEC);
  return Math.max(0, position + age);
}
