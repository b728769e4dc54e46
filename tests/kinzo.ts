import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base } from '@playwright/test';
import { startServices } from '../scripts/services.mjs';

export interface World {
  /** The addresses of the companion (which serves the page), the account backend and the samples. */
  app: string;
  backend: string;
  samples: string;
}

/** Every worker has a Kinzo of its own: free ports, an empty data folder, the knobs for tests switched on. */
export const test = base.extend<{ baseURL: string }, { world: World }>({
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
});

export { expect } from '@playwright/test';
