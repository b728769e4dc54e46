import type { OpenFilm } from './film';

/** A time in which playback stopped because no media was buffered. */
interface Stall {
  /** Playback position in seconds. */
  at: number;
  ms: number;
  /** How much of `ms` ffmpeg spent waiting for the film's host. */
  hostMs: number;
}

/** Shorter stalls are ignored, because `hostMs` may be off by a second. */
const LONG_STALL_MS = 3000;
const REPEATED = 3;
/** Stalls count as repeated within this many seconds of film. */
const NEAR_S = 30;

/** Whether playback keeps stalling because the film is converted more slowly than it plays. */
function isConvertedTooSlowly(stalls: readonly Stall[]): boolean {
  const last = stalls.filter(({ ms }) => ms >= LONG_STALL_MS).slice(-REPEATED);
  const isNear = last.length === REPEATED && last.at(-1)!.at - last[0]!.at <= NEAR_S;
  return isNear && last.every(({ ms, hostMs }) => hostMs < ms / 2);
}

/** Calls `onSlow` when repeated stalls are caused by a slow conversion. */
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
    // Stalls during faster playback don't count: at normal speed, the conversion may be fast enough.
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
