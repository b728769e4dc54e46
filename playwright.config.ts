import { defineConfig } from '@playwright/test';
import { DISABLED_FEATURES } from './scripts/browserArguments.mjs';

export default defineConfig({
  testDir: 'tests',
  testMatch: '*.spec.ts',
  globalSetup: './tests/beforeJourneys.ts',
  workers: Number(process.env.KINZO_WORKERS ?? 2),
  // Else the last of the long files would leave one worker busy and the others idle, for minutes.
  fullyParallel: true,
  reporter: 'list',
  // These only bound a failure: a busy machine must not reach them.
  timeout: 180_000,
  expect: { timeout: 30_000 },
  // One hiccup of the machine must not undo a whole run. What needed a second try is listed as flaky: look into it.
  retries: 1,
  use: {
    viewport: { width: 412, height: 915 },
    hasTouch: true,
    locale: 'en-GB',
    trace: 'off',
    launchOptions: {
      executablePath: process.env.CHROMIUM,
      args: [
        DISABLED_FEATURES,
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
