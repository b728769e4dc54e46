import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base, type Page } from '@playwright/test';
import { startServices } from '../scripts/services.mjs';
import { backendClient } from './backend';
import { type FilmHost, startFilmHost } from './hosts/filmHost';
import { type Films, hostFilms, makeFilms } from './hosts/films';
import { makeOddFilms } from './hosts/videoOddFilms';
import { teachClock } from './pages/pictureClock';
import { resetSamples } from './samples';

export interface World {
  /** The addresses of the companion (which serves the page), the account backend and the samples. */
  app: string;
  backend: string;
  samples: string;
  /** The settings by which a companion finds the other two, as JSON. */
  standIns: string;
}

/**
 * What a worker starts when a test first asks for it, and keeps. No file adds to this: its tests would need workers of
 * their own, each with all of it started anew.
 */
interface Kept {
  world: World;
  films: Films;
  oddFilms: Films;
  filmHost: FilmHost;
  /** For the developers' page for videos: a new film takes the last one's place, as it does in the player. */
  player: Page;
}

/** Every worker has a Kinzo of its own: free ports, an empty data folder, the testControls for tests switched on. */
export const test = base.extend<{ baseURL: string; controlsReset: undefined }, Kept>({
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
      await teachClock(page);
      await use(page);
      await page.close();
    },
    { scope: 'worker' },
  ],
  baseURL: async ({ world }, use) => use(world.app),
  // The same services go on to serve the worker's next tests, those of other files too.
  controlsReset: [
    async ({ world }, use) => {
      await use(undefined);
      await Promise.all([backendClient(world.backend).reset(), resetSamples(world)]);
    },
    { auto: true },
  ],
});

export { expect } from '@playwright/test';
