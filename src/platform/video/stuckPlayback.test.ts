import { expect, onTestFinished, test, vi } from 'vitest';
import { watchStuckPlayback } from './stuckPlayback';

const STUCK = { paused: false, seeking: false, loadedUntil: 60, rate: 0 };

test.each([
  ['stands still', STUCK, 3],
  ['plays at half speed', { ...STUCK, rate: 0.5 }, 0],
  ['is paused', { ...STUCK, paused: true }, 0],
  ['is seeking', { ...STUCK, seeking: true }, 0],
  ['has no media left', { ...STUCK, loadedUntil: 20.5 }, 0],
  ['stands still in Chromium', { ...STUCK, webkitVideoDecodedByteCount: 0 }, 0],
  ['stands still in Firefox', { ...STUCK, mozDecodedFrames: 0 }, 0],
])('a film that %s', (_what, { loadedUntil, rate, ...state }, times) => {
  vi.useFakeTimers();
  const ends = new AbortController();
  onTestFinished(() => {
    ends.abort();
    vi.useRealTimers();
  });
  const began = Date.now();
  const element = { ...state, buffered: { length: 1, start: () => 0, end: () => loadedUntil } };
  Object.defineProperty(element, 'currentTime', { get: () => 20 + (rate * (Date.now() - began)) / 1000 });
  const playAgain = vi.fn();
  watchStuckPlayback(element as unknown as HTMLMediaElement, ends.signal, playAgain);
  vi.advanceTimersByTime(9000);
  // Called after 4, 6 and 8 seconds.
  expect(playAgain).toHaveBeenCalledTimes(times);
});
