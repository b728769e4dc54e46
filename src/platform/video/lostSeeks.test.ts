import { expect, onTestFinished, test, vi } from 'vitest';
import { watchLostSeeks } from './lostSeeks';

const FED = { src: 'blob:fed', loaded: [0, 60] };
type Waits = { endsAfterS: number; decodes: boolean };

test.each([
  ['is lost', FED, 4],
  ['ends in time', { ...FED, endsAfterS: 3 }, 0],
  ['takes long to decode', { ...FED, decodes: true }, 0],
  ['has no media yet', { ...FED, loaded: [0, 10] }, 0],
  ['is in a file that the browser plays by itself', { ...FED, src: 'http://film' }, 0],
])(
  'a seek that %s',
  (_what, { src, loaded: [from, to], endsAfterS = 100, decodes = false }: typeof FED & Partial<Waits>, times) => {
    vi.useFakeTimers();
    const ends = new AbortController();
    onTestFinished(() => {
      ends.abort();
      vi.useRealTimers();
    });
    const element = Object.assign(new EventTarget(), {
      src,
      currentTime: 20,
      seeking: true,
      buffered: { length: 1, start: () => from, end: () => to },
    });
    Object.defineProperty(element, 'webkitVideoDecodedByteCount', { get: () => (decodes ? Date.now() : 0) });
    const seekAgain = vi.fn(() => void element.dispatchEvent(new Event('seeking')));
    watchLostSeeks(element as unknown as HTMLMediaElement, ends.signal, seekAgain);
    element.dispatchEvent(new Event('seeking'));
    vi.advanceTimersByTime(endsAfterS * 1000);
    element.seeking = false;
    vi.advanceTimersByTime(60_000);
    // Called after 4, 12, 28 and 60 seconds, since the timeout doubles each time.
    expect(seekAgain).toHaveBeenCalledTimes(times);
  },
);
