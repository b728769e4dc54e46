// Runs the benchmarks: "npm run bench", or "npm run bench -- weight" for one of them.
// Each file in scripts/bench/ is a benchmark. Its default function gets the built page's folder, the build time, the
// URLs of the running processes and a Playwright browser. It returns rows of [name, number, unit].
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { findProgram } from '../server/findProgram.mjs';
import { DISABLE_FEATURES_FLAG } from './browserArguments.mjs';
import { checkEnvironment, installPackages, requirePrograms, root } from './prepare.mjs';

checkEnvironment();
await installPackages();
await requirePrograms(['chromium', 'ffmpeg']);
// Also builds the developers' page (dev.html), which some benchmarks use. It doesn't change the app's own page.
process.env.KINZO_DEV_PAGES = '1';
const { chromium } = await import('@playwright/test');
const { buildPage } = await import('./build.mjs');
const { startServices } = await import('./services.mjs');

const folder = join(root, 'scripts', 'bench');
const wanted = process.argv.slice(2);
const benchmarks = readdirSync(folder)
  .filter((file) => file.endsWith('.mjs'))
  .filter((file) => wanted.length === 0 || wanted.includes(basename(file, '.mjs')));

const home = mkdtempSync(join(tmpdir(), 'kinzo-bench-'));
const dist = join(home, 'page');
const began = performance.now();
await buildPage(dist);
const buildMs = performance.now() - began;
const kinzo = await startServices({ anyPort: true, env: { KINZO_DIST: dist, KINZO_HOME: home, KINZO_TEST: '1' } });
// While a debugger is attached, Chromium parses each script a second time for its source positions. This flag avoids
// that delay, which users don't have.
const EAGER_SOURCE_POSITIONS = '--js-flags=--no-enable-lazy-source-positions';
const browser = await chromium.launch({
  executablePath: findProgram('chromium'),
  args: [DISABLE_FEATURES_FLAG, EAGER_SOURCE_POSITIONS],
});
try {
  const rows = [];
  for (const file of benchmarks) {
    const { default: benchmark } = await import(`./bench/${file}`);
    rows.push(...(await benchmark({ dist, buildMs, ...kinzo, browser })));
  }
  const width = Math.max(...rows.map(([name]) => name.length));
  for (const [name, number, unit] of rows) {
    console.log(`${name.padEnd(width)}  ${Math.round(number).toLocaleString('en').padStart(8)} ${unit}`);
  }
} finally {
  await browser.close();
  await kinzo.stop();
  rmSync(home, { recursive: true, force: true });
}
