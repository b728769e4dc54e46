import { expect, test, vi } from 'vitest';
import { runScenario } from './randomScenario';

const RUNS = Number(process.env.KINZO_SCENARIOS ?? 700);
const FIRST_SEED = Number(process.env.KINZO_SEED ?? 1);

test('whatever happens, devices and account agree in the end, and what someone did last stands', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (let seed = FIRST_SEED; seed < FIRST_SEED + RUNS; seed++) expect(await runScenario(seed)).toEqual([]);
}, 600_000);
