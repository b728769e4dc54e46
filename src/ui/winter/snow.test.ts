import { expect, test } from 'vitest';
import { candyCaneStops } from './candyCane';
import { snowColumns } from './snowLayout';
import { createSnowClock, SNOW_DEPTHS, snowFlakeClocks, snowOn, snowRowFlip } from './winterLogic';

const [mid, near] = SNOW_DEPTHS as [(typeof SNOW_DEPTHS)[0], (typeof SNOW_DEPTHS)[0]];

test('every device moves the same eight columns of flakes', () => {
  const clocks = [mid, near].flatMap(snowFlakeClocks);
  expect(clocks.map(({ fallMs, swayCycleMs }) => [fallMs, swayCycleMs])).toEqual([
    [47250, 13676],
    [44693, 17016],
    [51370, 20520],
    [66372, 15852],
    [61543, 12972],
    [44519, 13938],
    [47569, 15456],
    [54638, 16346],
  ]);
  expect(clocks[4]?.swayDp).toBeCloseTo(12.48);
  expect(clocks[7]?.phase).toBeCloseTo(0.83611);
});

test('the snowfall stands still in the background and never runs backwards', () => {
  const clock = createSnowClock();
  expect(clock.at(10_000)).toBe(10_000);
  clock.pause(12_000);
  expect([clock.at(15_000), clock.at(19_000)]).toEqual([12_000, 12_000]);
  clock.resume(20_000);
  expect([clock.at(20_500), clock.at(20_100)]).toEqual([12_500, 12_500]);
});

test('a layer further down shows the same snowfall', () => {
  const whole = snowColumns(near, 411, 0);
  expect(whole.map(({ left, start }) => [left, start])).toEqual([
    [-188, 0],
    [158, 642],
    [504, 245],
  ]);
  // What the whole screen draws 100 below its top, a layer that begins there draws at its own.
  expect(snowColumns(near, 411, 100).map(({ start }) => start)).toEqual([938, 542, 145]);
  expect(new Set(whole.map(({ picture }) => picture)).size).toBe(2);
  const flip = (row: number, column: number) => Object.values(snowRowFlip(row, column)).map(Number).join('');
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
