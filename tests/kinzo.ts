import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base } from '@playwright/test';
import { startServices } from '../scripts/services.mjs';
import { backendClient } from './backend';
import { resetSamples } from './samples';

export interface World {
  /** The addresses of the companion (which serves the page), the account backend and the samples. */
  app: string;
  backend: string;
  samples: string;
  /** The settings by which a companion finds the other two, as JSON. */
  standIns: string;
}

/** Every worker has a Kinzo of its own: free ports, an empty data folder, the knobs for tests switched on. */
export const test = base.extend<{ baseURL: string; knobsPutBack: undefined }, { world: World }>({
  world: [
    // biome-ignore lint/correctness/noEmptyPattern: the test runner reads the wanted fixtures from this pattern
    async ({}, use) => {
      const home = await mkdtemp(join(tmpdir(), 'kinzo-home-'));
      const kinzo = await startServices({
        env: { KINZO_HOME: home, KINZO_TEST: '1' },
        anyPort: true,
        log: (name, text) => process.env.KINZO_LOG && console.log(`[${name}] ${text.trimEnd()}`),
      });
      await use(kinzo);
      await kinzo.stop();
      await rm(home, { recursive: true, force: true });
    },
    { scope: 'worker', timeout: 60_000 },
  ],
  baseURL: async ({ world }, use) => use(world.app),
  // The same services go on to serve the worker's next tests, those of other files too.
  knobsPutBack: [
    async ({ world }, use) => {
      await use(undefined);
      await Promise.all([backendClient(world.backend).reset(), resetSamples(world)]);
    },
    { auto: true },
  ],
});

export { expect } from '@playwright/test';
