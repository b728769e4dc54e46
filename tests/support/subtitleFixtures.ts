import type { OpenHttpResponse } from '#/platform/http';
import type { SubtitleCue } from '#/subtitles/cues/subtitleCues';
import type { Work } from '#/subtitles/slicedWork';
import { createRandom } from '../simulation/simulatedTime';

export function finished<Result>(work: Work<Result>): Result {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}

/** Cues timed like speech: close together, with an occasional long silence. */
export function dialogue(count: number, seed = 1): SubtitleCue[] {
  const random = createRandom(seed);
  let end = 20;
  return Array.from({ length: count }, (_, index) => {
    const start = end + (random.happens(0.2) ? random.between(3000, 15_000) : random.between(80, 900)) / 1000;
    end = start + random.between(900, 4000) / 1000;
    return { start, end, text: `Line ${index}`, region: 'bottom' };
  });
}

export const retimed = (cues: SubtitleCue[], map: (seconds: number, index: number) => number): SubtitleCue[] =>
  cues.map((cue, index) => ({ ...cue, start: map(cue.start, index), end: map(cue.end, index) }));

export const cueTimesOf = (cues: SubtitleCue[]) => ({
  starts: cues.map(({ start }) => Math.round(start * 1000)),
  durations: cues.map(({ start, end }) => Math.round((end - start) * 1000)),
});

/** A response that counts the bytes read, and throws after it is closed. */
export function fakeOpenResponse(status: number, body: Iterable<Uint8Array> | AsyncIterable<Uint8Array>, headers = {}) {
  const seen = { bytes: 0, isClosed: false };
  async function* chunks() {
    for await (const chunk of body) {
      if (seen.isClosed) throw new Error('closed');
      seen.bytes += chunk.length;
      yield new Uint8Array(chunk);
    }
  }
  const close = () => {
    seen.isClosed = true;
  };
  const response: OpenHttpResponse = { status, url: '', ip: '', headers, chunks: chunks(), close };
  return { response, seen };
}
