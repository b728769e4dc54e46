// Runs all checks that a change must pass. The journeys, our slow end-to-end tests, only run if the quick checks are
// good, and not at all with `npm test -- --quick`.
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { checkEnvironment, installPackages, installPrograms, requirePrograms, root } from './prepare.mjs';
import { runProgram } from './processes.mjs';

const env = { KINZO_WORKERS: String(Math.max(2, availableParallelism() - 2)), ...process.env };

async function run(name, file, ...args) {
  const began = Date.now();
  const status = await runProgram(process.execPath, [join(root, file), ...args], { env });
  console.log(`${name}: ${status === 0 ? 'good' : 'FAILED'} (${((Date.now() - began) / 1000).toFixed(1)} s)`);
  return status === 0;
}

async function runAll() {
  // Runs first, since it may change the catalogues, which the other checks read.
  const hasTexts = await run('texts', 'scripts/text.mjs');
  const quick = await Promise.all([
    run('types', 'node_modules/typescript/bin/tsc', '--noEmit'),
    run('lint', 'node_modules/@biomejs/biome/bin/biome', 'check', '--diagnostic-level=error'),
    run('unit tests', 'node_modules/vitest/vitest.mjs', 'run', '--reporter=dot'),
  ]);
  const isGood = hasTexts && quick.every(Boolean);
  const skipsJourneys = process.argv.includes('--quick');
  process.exit(isGood && (skipsJourneys || (await run('journeys', 'scripts/journeys.mjs'))) ? 0 : 1);
}

checkEnvironment();
installPackages()
  .then(() => requirePrograms(['chromium', 'ffmpeg']))
  // Only one journey needs these. It is skipped if they are missing.
  .then(() => installPrograms(['firefox-esr', 'webkit2gtk-driver', 'xvfb']))
  .then(runAll);
