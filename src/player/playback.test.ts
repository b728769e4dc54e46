import { expect, test } from 'vitest';
import { FILM_S, scriptedPlayback } from '../../tests/support/scriptedPlayback';
import { positionForNextSource, positionInFile } from './playback';

test('a shorter cut that restarts keeps the resume position for other sources, but reports its real one to the server', async () => {
  const resumeTime = FILM_S + 600;
  const playback = scriptedPlayback({ resumeTime });
  const positions = () => [
    positionForNextSource(playback, resumeTime),
    Math.round(positionInFile(playback, resumeTime)),
  ];
  expect(positions()).toEqual([resumeTime, resumeTime]);
  await playback.pass(20);
  expect(positions()).toEqual([resumeTime, 20]);
});
