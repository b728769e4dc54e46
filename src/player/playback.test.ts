import { expect, test } from 'vitest';
import { FILM_S, scriptedPlayback } from '../../tests/support/scriptedPlayback';
import { positionForNextSource, positionInFile } from './playback';

test.each([
  ['a shorter cut', FILM_S + 600, FILM_S, 20],
  ['a clip in place of the film', 3000, 150, 90],
])(
  '%s that restarts keeps the resume position for other sources, but reports its real one to the server',
  async (_, resumeTime, duration, seconds) => {
    const playback = scriptedPlayback({ resumeTime });
    playback.world.duration = duration;
    const positions = () => [
      positionForNextSource(playback, resumeTime),
      Math.round(positionInFile(playback, resumeTime)),
    ];
    expect(positions()).toEqual([resumeTime, resumeTime]);
    await playback.pass(seconds);
    expect(positions()).toEqual([resumeTime, seconds]);
  },
);
