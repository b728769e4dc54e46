import { expect, onTestFinished, test, vi } from 'vitest';
import type { OpenFilm } from './film';
import { watchStalls } from './stalls';

const SLOW = { stallS: 10, hostS: 2 };
const HOST = { stallS: 10, hostS: 10 };

test.each([
  ['the conversion is slow', {}, [SLOW, SLOW, SLOW], true],
  ['the connection is slow', {}, [HOST, HOST, HOST], false],
  ['both are, and the conversion more so', {}, [SLOW, SLOW, { stallS: 10, hostS: 4 }], true],
  ['the connection was lost once in between', {}, [SLOW, HOST, SLOW], false],
  ['the computer was busy for a moment', {}, [SLOW, SLOW], false],
  ['each stall is short', {}, Array(9).fill({ stallS: 1, hostS: 0 }), false],
  ['the computer is busy now and then', { playsS: 100 }, [SLOW, SLOW, SLOW], false],
  ['the viewer has paused the film', { endsBy: 'pause' }, [SLOW, SLOW, { stallS: 1, hostS: 0 }], false],
  ['the viewer keeps seeking', { endsBy: 'seeking' }, [SLOW, SLOW, SLOW], false],
  ['the film plays at double speed', { rate: 2 }, [SLOW, SLOW, SLOW], false],
])('a film that keeps stalling while %s', (_when, how, stalls, isTooSlow) => {
  const { playsS = 4, endsBy = 'playing', rate = 1 } = how as { playsS?: number; endsBy?: string; rate?: number };
  vi.useFakeTimers();
  const ends = new AbortController();
  onTestFinished(() => {
    ends.abort();
    vi.useRealTimers();
  });
  const element = Object.assign(new EventTarget(), { currentTime: 0, playbackRate: rate });
  const film = { traffic: { waitedMs: 0 } };
  const onSlow = vi.fn();
  watchStalls(element as unknown as HTMLMediaElement, film as unknown as OpenFilm, ends.signal, onSlow);
  for (const { stallS, hostS } of stalls) {
    element.currentTime += playsS;
    element.dispatchEvent(new Event('waiting'));
    for (let second = 1; second <= stallS; second++) {
      film.traffic.waitedMs += (hostS / stallS) * 1000;
      vi.advanceTimersByTime(1000);
    }
    element.dispatchEvent(new Event(endsBy));
    vi.advanceTimersByTime(playsS * 1000);
  }
  expect(onSlow).toHaveBeenCalledTimes(isTooSlow ? 1 : 0);
});
