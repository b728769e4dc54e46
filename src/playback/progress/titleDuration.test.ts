import { expect, test } from 'vitest';
import type { PlayerEngineInput } from '../engineTypes';
import { minTitleDuration } from './titleDuration';

test.each<[string, Partial<PlayerEngineInput>, number | undefined]>([
  ['a film of 100 minutes', { type: 'movie', catalogRuntime: '100 min' }, 4800],
  ['an episode of a series that knows long ones', { type: 'series', catalogRuntime: '50 min' }, 1500],
  ['what was played before', { type: 'series', catalogRuntime: '50 min', lastTime: { duration: 1200 } }, 960],
  ['a mark without a length', { type: 'series', lastTime: { duration: 2700, currentTime: 2700 } }, undefined],
  ['a guess from before', { type: 'movie', lastTime: { duration: 3301, currentTime: 3000 } }, undefined],
])('the minimum length of %s', (_, input, seconds) => {
  expect(minTitleDuration(input as PlayerEngineInput)).toBe(seconds);
});
