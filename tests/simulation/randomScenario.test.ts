import { expect, test, vi } from 'vitest';
import { createPlainAccount } from './plainAccount';
import { runScenario } from './randomScenario';

const RUNS = Number(process.env.KINZO_SCENARIOS ?? 700);
const FIRST_SEED = Number(process.env.KINZO_SEED ?? 1);

test.each([
  ['devices and account end up with the same data, which includes the last change of everything', RUNS, undefined],
  ['so does an account without dates', Math.ceil(RUNS / 7), createPlainAccount],
])(
  'after random changes, %s',
  async (_, runs, createAccount) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    for (let seed = FIRST_SEED; seed < FIRST_SEED + runs; seed++)
      expect(await runScenario(seed, createAccount)).toEqual([]);
  },
  600_000,
);
