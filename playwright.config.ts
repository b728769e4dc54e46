import { defineConfig } from '@playwright/test';
import { DISABLE_FEATURES_FLAG } from './scripts/browserArguments.mjs';

/**
 * Several people's films in step take much of the machine: one journey at a time, from the beginning, as they take minutes.
 */
const IN_STEP = 'watching/partyPlayer.spec.ts';

export default defineConfig({
  testDir: 'tests',
  projects: [
    { name: 'in step', testMatch: IN_STEP },
    // One by one, the journeys of a long file would keep a worker busy at the end while the others idle.
    { name: 'journeys', testMatch: '*.spec.ts', testIgnore: IN_STEP, fullyParallel: true },
  ],
  globalSetup: './tests/beforeJourneys.ts',
  workers: Number(process.env.KINZO_WORKERS ?? 2),
  reporter: 'list',
  // Long enough for a busy machine. Only failures take this long.
  timeout: 180_000,
  expect: { timeout: 30_000 },
  // A busy machine must not fail a whole run. Tests that needed a second try are listed as flaky: look into them.
  retries: 1,
  use: {
    viewport: { width: 412, height: 915 },
    hasTouch: true,
    locale: 'en-GB',
    trace: 'off',
    // Longer than any action takes. Without a limit, one would wait until a film that shouldn't play has ended.
    actionTimeout: 60_000,
    launchOptions: {
      executablePath: process.env.CHROMIUM,
      args: [
        DISABLE_FEATURES_FLAG,
        '--disable-quic',
        '--no-first-run',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        '--autoplay-policy=no-user-gesture-required',
      ],
    },
  },
});
