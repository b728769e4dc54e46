// Builds the page, starts Kinzo's processes, and stops them on Ctrl-C.

import { buildPage } from './build.mjs';
import { describeMissingFfmpeg, exitWithMessage } from './prepare.mjs';
import { startServices } from './services.mjs';
import { findSharedBackend } from './sharedBackend.mjs';

const DEFAULT_PORT = process.env.KINZO_PORT || '4100';

/** `programs` settles when the installation of missing programs has ended. */
export async function run(programs) {
  const isLive = process.argv.includes('--live');
  const hasSamples = process.env.KINZO_SAMPLES !== 'off';

  const given = process.env.API_BASE_URL;
  const finding = given ? findSharedBackend(given) : undefined;
  if (!isLive) {
    const onBuild = () => console.log('Building the page ...');
    await buildPage(process.env.KINZO_DIST, onBuild).catch((error) =>
      exitWithMessage(`The page could not be built.\n${error.message}`),
    );
  }
  await programs;
  // Until here, a signal ends the script at once. From now on, the script must stop the other processes first.
  const ending = new AbortController();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => ending.abort());
  console.log('Starting Kinzo ...');
  const shared = await finding;
  const kinzo = await startServices({
    hasSamples,
    accounts: shared?.address,
    env: isLive ? { KINZO_LIVE: '1' } : {},
    signal: ending.signal,
    log: (name, text) => {
      for (const line of text.trimEnd().split('\n')) console.log(`[${name}] ${line}`);
    },
  }).catch((error) =>
    ending.signal.aborted ? process.exit(0) : exitWithMessage(`Kinzo could not start.\n${error.message}`),
  );

  const missing = describeMissingFfmpeg();
  if (missing) console.log(`\n  ${missing}`);
  console.log(`\n  Open ${kinzo.app} in your browser.\n`);
  console.log(
    hasSamples
      ? `  It shows sample films; more sample add-ons are listed at ${kinzo.samples}.
  KINZO_SAMPLES=off lists real titles; their sources come from your own add-ons and servers.`
      : '  It lists titles from the public services; to play them, add your own add-ons and servers in Settings.',
  );
  if (shared) console.log(`  Accounts are stored at ${shared.address}.`);
  else {
    const place = kinzo.sharesAccounts ? 'where the first Kinzo was started' : 'here';
    console.log(
      `  Accounts stay on this computer (${kinzo.backend}). It sends no emails: sign-up codes are printed ${place}.`,
    );
  }
  if (!kinzo.app.endsWith(`:${DEFAULT_PORT}`)) {
    console.log(`  Port ${DEFAULT_PORT} is in use. Data that the browser saved at that address doesn't appear here.`);
  }
  if (shared?.problem) console.log(`\n  ${shared.problem}\n`);
  console.log('  Press Ctrl-C to stop Kinzo.');

  const lost = await kinzo.ended;
  if (!ending.signal.aborted) console.error(`${lost.name} ended unexpectedly (${lost.code}).`);
  await kinzo.stop();
  process.exit(ending.signal.aborted ? 0 : 1);
}
