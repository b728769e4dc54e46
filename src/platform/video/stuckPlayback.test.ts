import { expect, onTestFinished, test, vi } from 'vitest';
import { watchStuckPlayback } from './stuckPlayback';

const STUCK = { seeksAtMs: [0], startsAfterMs: 0, playsForMs: 60_000, rate: 0, seeking: false, loadedUntil: 60 };

test.each([
  ['stands still after a seek', STUCK, 3],
  ['stands still without a seek', { ...STUCK, seeksAtMs: [] }, 0],
  ['plays at half speed', { ...STUCK, rate: 0.5 }, 0],
  ['stands still again after a moment', { ...STUCK, startsAfterMs: 1900, rate: 1, playsForMs: 250 }, 2],
  ['stands still after it has played on', { ...STUCK, rate: 1, playsForMs: 3000 }, 0],
  ['is paused', { ...STUCK, startsAfterMs: 60_000 }, 0],
  ['has just been continued', { ...STUCK, startsAfterMs: 3950, rate: 1 }, 0],
  ['is seeking', { ...STUCK, seeking: true }, 0],
  ['is sought back to where it was', { ...STUCK, seeksAtMs: [0, 1500, 3000, 4500, 6000, 7500] }, 0],
  ['waits for more media', { ...STUCK, loadedUntil: 27 }, 0],
  ['stands still in Chromium', { ...STUCK, webkitVideoDecodedByteCount: 0 }, 0],
  ['stands still in Firefox', { ...STUCK, mozDecodedFrames: 0 }, 0],
])('a film that %s', (_what, { seeksAtMs, startsAfterMs, playsForMs, rate, loadedUntil, ...state }, times) => {
  vi.useFakeTimers();
  const ends = new AbortController();
  onTestFinished(() => {
    ends.abort();
    vi.useRealTimers();
  });
  const startsAt = Date.now() + startsAfterMs;
  const playedMs = () => Math.min(playsForMs, Math.max(0, Date.now() - startsAt));
  const buffered = { length: 1, start: () => 0, end: () => loadedUntil };
  const element = Object.assign(new EventTarget(), { ...state, buffered });
  Object.defineProperties(element, {
    paused: { get: () => Date.now() < startsAt },
    currentTime: { get: () => 20 + (rate * playedMs()) / 1000 },
  });
  for (const ms of seeksAtMs) setTimeout(() => element.dispatchEvent(new Event('seeking')), ms);
  const playAgain = vi.fn();
  watchStuckPlayback(element as unknown as HTMLMediaElement, ends.signal, playAgain);
  vi.advanceTimersByTime(9000);
  // Called after 4, 6 and 8 seconds.
  expect(playAgain).toHaveBeenCalledTimes(times);
});
