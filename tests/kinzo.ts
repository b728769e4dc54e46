import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base, type Page } from '@playwright/test';
import { startServices } from '../scripts/services.mjs';
import { backendClient } from './backend';
import { type FilmHost, startFilmHost } from './hosts/filmHost';
import { type HostedFilms, hostFilms, makeFilms } from './hosts/films';
import { makeOddFilms } from './hosts/videoOddFilms';
import { addPictureClock } from './pages/pictureClock';
import { resetSamples } from './samples';

export interface World {
  /** Address of the companion, which serves the page. */
  app: string;
  backend: string;
  samples: string;
  /** JSON settings that point a companion to `backend` and `samples`. */
  launchSettings: string;
}

/**
 * Worker fixtures: started on first use and shared by the worker's tests. Spec files must not add their own, since
 * Playwright would then run them in separate workers.
 */
interface WorkerFixtures {
  world: World;
  films: HostedFilms;
  oddFilms: HostedFilms;
  filmHost: FilmHost;
  /** A browser tab with the developer page for video. A new film replaces the previous one, as in the player. */
  player: Page;
}

/** Each worker runs its own Kinzo: free ports, an empty data folder, and test controls enabled. */
export const test = base.extend<{ baseURL: string; controlsReset: undefined }, WorkerFixtures>({
  world: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the required fixtures from this pattern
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
  // biome-ignore lint/correctness/noEmptyPattern: as above
  films: [async ({}, use) => hostFilms(await makeFilms(), use), { scope: 'worker', timeout: 60_000 }],
  // biome-ignore lint/correctness/noEmptyPattern: as above
  oddFilms: [async ({}, use) => hostFilms(await makeOddFilms(), use), { scope: 'worker', timeout: 60_000 }],
  filmHost: [
    // biome-ignore lint/correctness/noEmptyPattern: as above
    async ({}, use) => {
      const host = await startFilmHost();
      await use(host);
      await host.stop();
    },
    { scope: 'worker', timeout: 60_000 },
  ],
  player: [
    async ({ browser, world }, use) => {
      const page = await browser.newPage({ baseURL: world.app });
      await addPictureClock(page);
      await use(page);
      await page.close();
    },
    { scope: 'worker' },
  ],
  baseURL: async ({ world }, use) => use(world.app),
  // Resets the backend and the simulated external services (`samples`), which the worker's next tests share.
  controlsReset: [
    async ({ world }, use) => {
      await use(undefined);
      await Promise.all([backendClient(world.backend).reset(), resetSamples(world)]);
    },
    { auto: true },
  ],
});

export { expect } from '@playwright/test';
