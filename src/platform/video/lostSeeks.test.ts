import { expect, onTestFinished, test, vi } from 'vitest';
import { watchLostSeeks } from './lostSeeks';

const FED = { src: 'blob:fed', loaded: [0, 60] };
const IN_WEBKITGTK = { ...FED, src: 'http://film', endsAfterS: 0, isWebKitGtk: true };
type Waits = { endsAfterS: number; decodes: boolean; isWebKitGtk: boolean; paused: boolean; rate: number };

test.each([
  ['is lost', FED, 4],
  ['ends in time', { ...FED, endsAfterS: 3 }, 0],
  ['takes long to decode', { ...FED, decodes: true }, 0],
  ['has no media yet', { ...FED, loaded: [0, 10] }, 0],
  ['is in a file that the browser plays by itself', { ...FED, src: 'http://film' }, 0],
  ['ends in WebKitGTK, but the film stands still', IN_WEBKITGTK, 4],
  ['ends in WebKitGTK, and the film plays', { ...IN_WEBKITGTK, rate: 1 }, 0],
  ['ends in WebKitGTK while the film is paused', { ...IN_WEBKITGTK, paused: true }, 0],
])('a seek that %s', (_what, { src, loaded: [from, to], ...waits }: typeof FED & Partial<Waits>, times) => {
  const { endsAfterS = 100, decodes = false, isWebKitGtk = false, paused = false, rate = 0 } = waits;
  vi.useFakeTimers();
  const ends = new AbortController();
  onTestFinished(() => {
    ends.abort();
    vi.useRealTimers();
  });
  const began = Date.now();
  const element = Object.assign(new EventTarget(), {
    src,
    paused,
    seeking: true,
    readyState: 4,
    HAVE_FUTURE_DATA: 3,
    buffered: { length: 1, start: () => from, end: () => to },
  });
  Object.defineProperties(element, {
    currentTime: { get: () => 20 + (rate * (Date.now() - began)) / 1000 },
    webkitVideoDecodedByteCount: { get: () => (isWebKitGtk ? undefined : decodes ? Date.now() : 0) },
  });
  const seekAgain = vi.fn(() => void element.dispatchEvent(new Event('seeking')));
  watchLostSeeks(element as unknown as HTMLMediaElement, ends.signal, seekAgain);
  element.dispatchEvent(new Event('seeking'));
  vi.advanceTimersByTime(endsAfterS * 1000);
  element.seeking = false;
  vi.advanceTimersByTime(60_000);
  // Called after 4, 12, 28 and 60 seconds, since the timeout doubles each time.
  expect(seekAgain).toHaveBeenCalledTimes(times);
});
