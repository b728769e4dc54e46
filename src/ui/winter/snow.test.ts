/*
 * Checks the pure calculations behind the snowfall and the candy-cane stripes against fixed
 * numbers. Clocks and positions are passed in as plain values, so no animation runs and no real
 * time passes.
 */
import { expect, test } from 'vitest';
import { candyCaneStops } from './candyCane';
import { snowColumns } from './snowLayout';
import { createSnowClock, SNOW_DEPTHS, snowFlakeClock, snowOn, snowRowFlip, snowSwaySteps } from './winterLogic';

const [mid, near] = SNOW_DEPTHS as [(typeof SNOW_DEPTHS)[0], (typeof SNOW_DEPTHS)[0]];

test('flakes move the same on every device, one pixel at a time', () => {
  expect([mid, near].map(snowFlakeClock).map(({ fallMs, swayCycleMs }) => [fallMs, swayCycleMs])).toEqual([
    [47250, 13676],
    [61543, 12972],
  ]);
  expect(snowFlakeClock(near).swayDp).toBeCloseTo(12.48);
  const steps = snowSwaySteps(2);
  expect(steps.map(({ x }) => x)).toEqual([-2, -1, 0, 1, 2, 1, 0, -1, -2]);
  expect(steps.map(({ at }) => at)).toEqual(steps.map(({ at }) => at).toSorted((a, b) => a - b));
  // Steps 4 and 5 cross the same half pixel, 1.5, on the way right and on the way back, so their
  // shares of the cycle add up to 1. Steps 1 and 8 do the same at -1.5.
  expect([steps[4]!.at + steps[5]!.at, steps[1]!.at + steps[8]!.at]).toEqual([1, 1]);
});

test('the snow clock stops in the background and never runs backwards', () => {
  const clock = createSnowClock();
  expect(clock.at(10_000)).toBe(10_000);
  clock.pause(12_000);
  expect([clock.at(15_000), clock.at(19_000)]).toEqual([12_000, 12_000]);
  clock.resume(20_000);
  // The pause lasted 8,000 ms, so 20,500 reads as 12,500. The earlier 20,100 would give 12,100,
  // but the clock holds its highest reading.
  expect([clock.at(20_500), clock.at(20_100)]).toEqual([12_500, 12_500]);
});

test('a layer further down shows the same snowfall', () => {
  const whole = snowColumns(near, 411, 0);
  // A period is 3 * 346 = 1038. Column 1 starts at 0.618034 of it, rounded to 642.
  expect(whole.map(({ left, start }) => [left, start])).toEqual([
    [-173, 0],
    [173, 642],
    [519, 245],
  ]);
  // A layer that starts 100 further down begins with what the full-screen layer shows there.
  expect(snowColumns(near, 411, 100).map(({ start }) => start)).toEqual([938, 542, 145]);
  expect(new Set(whole.map(({ address }) => address)).size).toBe(2);
  const flip = (row: number, column: number) => Object.values(snowRowFlip(row, column)).map(Number).join('');
  // Row -1 wraps round to row 2, so both give the same flips.
  expect([-1, 0, 1, 2].map((row) => flip(row, 0))).toEqual(['11', '00', '01', '11']);
  expect([0, 1, 2].map((row) => flip(row, 1))).toEqual(['10', '11', '01']);
});

test('snow falls only where it is wanted, and candy canes repeat without a seam', () => {
  expect([snowOn(true, undefined, false), snowOn(true, false, false), snowOn(true, true, true)]).toEqual([
    true,
    false,
    false,
  ]);
  expect(candyCaneStops()).toBe(
    '#f29794 0%, #e53935 4.167%, #e53935 20.833%, #fff4f2 29.167%, #fff4f2 45.833%, ' +
      '#e53935 54.167%, #e53935 70.833%, #fff4f2 79.167%, #fff4f2 95.833%, #f29794 100%',
  );
});
