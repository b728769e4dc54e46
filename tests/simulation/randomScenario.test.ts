import { expect, test, vi } from 'vitest';
import { createPlainAccount } from './plainAccount';
import { runScenario } from './randomScenario';

const RUNS = Number(process.env.KINZO_SCENARIOS ?? 700);
const FIRST_SEED = Number(process.env.KINZO_SEED ?? 1);

test.each([
  ['devices and account agree in the end, and what someone did last to anything stands', RUNS, undefined],
  ['an account that knows no dates keeps it too', Math.ceil(RUNS / 7), createPlainAccount],
])(
  'whatever happens, %s',
  async (_, runs, createAccount) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    for (let seed = FIRST_SEED; seed < FIRST_SEED + runs; seed++)
      expect(await runScenario(seed, createAccount)).toEqual([]);
  },
  600_000,
);
