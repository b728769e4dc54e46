import { expect, test } from 'vitest';
import { clearRewatchIntent, consumeRewatchIntent, setRewatchIntent } from './rewatchIntent';

test('a rewatch counts for half an hour, once', () => {
  setRewatchIntent('tt1', null, null, 0);
  expect(consumeRewatchIntent('tt1', undefined, undefined, 1_800_001)).toBe(false);
  setRewatchIntent('tt1', null, null, 0);
  expect(consumeRewatchIntent('tt1', undefined, undefined, 1_800_000)).toBe(true);
  expect(consumeRewatchIntent('tt1', undefined, undefined, 1_800_000)).toBe(false);
});

test('another playback or a start from the beginning ends the intent; one without an id does not', () => {
  setRewatchIntent('tt1', 1, 2);
  expect(consumeRewatchIntent('tt1', 1, 3)).toBe(false);
  expect(consumeRewatchIntent('tt1', 1, 2)).toBe(false);
  setRewatchIntent('tt1', 1, 2);
  clearRewatchIntent();
  expect(consumeRewatchIntent('tt1', 1, 2)).toBe(false);
  setRewatchIntent('tt1', 1, 2);
  expect(consumeRewatchIntent('', 1, 2)).toBe(false);
  expect(consumeRewatchIntent('tt1', 1, 2)).toBe(true);
});
