import { expect, test } from 'vitest';
import { createRandom } from '../../../tests/simulation/simulatedTime';
import { cueTimesOf, dialogue, finished, retimed } from '../../../tests/support/subtitleFixtures';
import type { SubtitleCue } from '../cues/subtitleCues';
import { alignSubtitles } from './alignSubtitles';
import { applySyncToCues, buildSyncInputs } from './syncReference';

const video = dialogue(700);

function align(cues: SubtitleCue[], hasDurations = true) {
  const { starts, durations } = cueTimesOf(video);
  const { ref, tgt } = buildSyncInputs({ starts, durations: hasDurations ? durations : null }, cues);
  return finished(alignSubtitles(ref, tgt));
}

/** Simulates another translation: some lines are missing, and the others have slightly different times. */
function translated(cues: SubtitleCue[]): SubtitleCue[] {
  const random = createRandom(5);
  return retimed(cues, (seconds) => seconds + random.between(-120, 120) / 1000).filter(() => random.happens(0.85));
}

test.each<[string, (seconds: number, index: number) => number, string]>([
  ['3 seconds late', (seconds) => seconds + 3, 'ok'],
  ['17 seconds early', (seconds) => seconds - 17.33, 'ok'],
  ['for 25 frames per second', (seconds) => (seconds * 23.976) / 25 + 2, 'ok'],
  ['for 24 instead of 23.976 frames per second', (seconds) => seconds * 0.999, 'ok'],
  ['with an unknown frame rate', (seconds) => seconds * 1.004 + 1, 'ok'],
  ['for a cut with an additional scene', (seconds, index) => seconds + (index < 330 ? 1 : 26), 'ok-piecewise'],
  [
    'for television, which is faster and has two breaks',
    (seconds, index) => seconds * 0.96 + 30 * Math.floor(index / 240),
    'ok-piecewise',
  ],
])('a subtitle %s is aligned', (_, mistime, reason) => {
  const cues = translated(retimed(video, mistime));
  for (const hasDurations of [true, false]) {
    const result = align(cues, hasDurations);
    expect(result).toMatchObject({ apply: true, reason });
    const starts = new Map(video.map(({ text, start }) => [text, start]));
    const astray = applySyncToCues(cues, result).filter(({ text, start }) => Math.abs(start - starts.get(text)!) > 0.3);
    // A few lines next to a cut may get the offset of the other side.
    expect(astray.length).toBeLessThanOrEqual(result.segments ? 8 : 0);
  }
});

test.each([
  ['that is nearly in sync', retimed(video, (seconds) => seconds + 0.3), 'already-in-sync'],
  ['with 39 lines', video.slice(0, 39), 'too-few-cues'],
  [
    'with a third of the lines',
    retimed(video, (seconds) => seconds + 3).filter((_, at) => at % 3 === 0),
    'count-ratio',
  ],
  ...[2, 3, 4, 5].map((seed): [string, SubtitleCue[], string] => [
    `of another film (${seed})`,
    dialogue(700, seed),
    'low-lift',
  ]),
])('a subtitle %s is not changed', (_, cues, reason) => {
  expect(align(cues)).toMatchObject({ apply: false, reason: expect.stringContaining(reason) });
});
