import { expect, onTestFinished, test, vi } from 'vitest';
import { watchStuckPlayback } from './stuckPlayback';

const STUCK = { startsAfterMs: 0, seeking: false, seeksEveryMs: 60_000, loadedUntil: 60, rate: 0 };

test.each([
  ['stands still', STUCK, 3],
  ['plays at half speed', { ...STUCK, rate: 0.5 }, 0],
  ['is paused', { ...STUCK, startsAfterMs: 60_000 }, 0],
  ['has just been continued', { ...STUCK, startsAfterMs: 3950, rate: 1 }, 0],
  ['is seeking', { ...STUCK, seeking: true }, 0],
  ['is sought back to where it was', { ...STUCK, seeksEveryMs: 1500 }, 0],
  ['waits for more media', { ...STUCK, loadedUntil: 27 }, 0],
  ['stands still in Chromium', { ...STUCK, webkitVideoDecodedByteCount: 0 }, 0],
  ['stands still in Firefox', { ...STUCK, mozDecodedFrames: 0 }, 0],
])('a film that %s', (_what, { startsAfterMs, seeksEveryMs, loadedUntil, rate, ...state }, times) => {
  vi.useFakeTimers();
  const ends = new AbortController();
  onTestFinished(() => {
    ends.abort();
    vi.useRealTimers();
  });
  const startsAt = Date.now() + startsAfterMs;
  const buffered = { length: 1, start: () => 0, end: () => loadedUntil };
  const element = Object.assign(new EventTarget(), { ...state, buffered });
  Object.defineProperties(element, {
    paused: { get: () => Date.now() < startsAt },
    currentTime: { get: () => 20 + (rate * Math.max(0, Date.now() - startsAt)) / 1000 },
  });
  setInterval(() => element.dispatchEvent(new Event('seeking')), seeksEveryMs);
  const playAgain = vi.fn();
  watchStuckPlayback(element as unknown as HTMLMediaElement, ends.signal, playAgain);
  vi.advanceTimersByTime(9000);
  // Called after 4, 6 and 8 seconds.
  expect(playAgain).toHaveBeenCalledTimes(times);
});
