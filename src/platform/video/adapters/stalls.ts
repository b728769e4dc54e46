import type { OpenFilm } from './film';

/** A time in which the film stood still for want of media. */
interface Stall {
  /** Where it stood, in seconds. */
  at: number;
  ms: number;
  /** For how long of it the film's host kept ffmpeg waiting. */
  hostMs: number;
}

/** A shorter one tells little: what the companion says of the host is up to a second old. */
const LONG_STALL_MS = 3000;
const REPEATED = 3;
/** They count together within so many seconds of film. */
const NEAR_S = 30;

/** Whether the film stands still again and again because it is converted more slowly than it plays. */
function isConvertedTooSlowly(stalls: readonly Stall[]): boolean {
  const last = stalls.filter(({ ms }) => ms >= LONG_STALL_MS).slice(-REPEATED);
  const isNear = last.length === REPEATED && last.at(-1)!.at - last[0]!.at <= NEAR_S;
  return isNear && last.every(({ ms, hostMs }) => hostMs < ms / 2);
}

/** Calls `onSlow` during a stall of which the conversion is to blame, as it was of those before. */
export function watchStalls(element: HTMLMediaElement, film: OpenFilm, signal: AbortSignal, onSlow: () => void): void {
  let stalls: Stall[] = [];
  let clock: ReturnType<typeof setInterval> | undefined;
  const waitedMs = () => film.traffic.waitedMs ?? 0;
  const on = (names: string[], listener: () => void) => {
    for (const name of names) element.addEventListener(name, listener, { signal });
  };

  const forget = () => {
    stalls = [];
    clearInterval(clock);
  };

  on(['waiting'], () => {
    // A film that plays faster than it was made for asks more than that of the conversion.
    if (element.seeking || element.paused || element.playbackRate > 1) return;
    const stall: Stall = { at: element.currentTime, ms: 0, hostMs: 0 };
    const [began, waitedBefore] = [performance.now(), waitedMs()];
    stalls.push(stall);
    clearInterval(clock);
    clock = setInterval(() => {
      stall.ms = performance.now() - began;
      stall.hostMs = waitedMs() - waitedBefore;
      if (!isConvertedTooSlowly(stalls)) return;
      forget();
      onSlow();
    }, 500);
  });
  on(['playing', 'pause'], () => clearInterval(clock));
  on(['seeking'], forget);
  signal.addEventListener('abort', forget);
}
