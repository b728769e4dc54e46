/** A source without a duration counts as live after playing for this long. */
const LIVE_UNKNOWN_DURATION_GRACE_SEC = 3;
const GO_LIVE_THRESHOLD_SEC = 10;

export type LiveVerdict = 'live' | 'finite' | 'unknown';

export interface LiveObservation {
  /** Undefined while the engine doesn't know. */
  engineReportsLive?: boolean;
  durationSec?: number;
  loaded: boolean;
  playedSec?: number;
}

export function liveVerdict({
  engineReportsLive,
  durationSec = 0,
  loaded,
  playedSec = 0,
}: LiveObservation): LiveVerdict {
  if (engineReportsLive) return 'live';
  if (engineReportsLive === false || (Number.isFinite(durationSec) && durationSec > 0)) return 'finite';
  if (!loaded) return 'unknown';
  const isEndless = durationSec === Number.POSITIVE_INFINITY;
  return isEndless || playedSec >= LIVE_UNKNOWN_DURATION_GRACE_SEC ? 'live' : 'unknown';
}

export const shouldOfferGoLive = (isLive: boolean, behindSec: number): boolean =>
  isLive && behindSec > GO_LIVE_THRESHOLD_SEC;

/** Returns how far playback is behind the live broadcast. The distance only grows while playback stands still. */
export const nextLiveBehindSec = (behindSec: number, advancing: boolean, elapsedSec: number): number =>
  !advancing && Number.isFinite(elapsedSec) && elapsedSec > 0 ? behindSec + elapsedSec : behindSec;
