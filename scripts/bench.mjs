// Prints the figures that later work must not spoil: npm run bench, or npm run bench -- weight for one of them.
// Each file in scripts/bench/ is a measure. Its default function gets { dist, buildMs, app, browser } (the built page's
// folder, how long building took, the addresses of the running app, its backend and the samples, a Playwright browser) and answers rows [name, number, unit].
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { findProgram } from '../server/findProgram.mjs';
import { DISABLED_FEATURES } from './browserArguments.mjs';
import { checkStart, installPackages, requirePrograms, root } from './prepare.mjs';

checkStart();
await installPackages();
await requirePrograms(['chromium', 'ffmpeg']);
// Some measures use the pages for developers; the app's own page is the same with and without them.
process.env.KINZO_DEV_PAGES = '1';
const { chromium } = await import('@playwright/test');
const { buildPage } = await import('./build.mjs');
const { startServices } = await import('./services.mjs');

const folder = join(root, 'scripts', 'bench');
const wanted = process.argv.slice(2);
const measures = readdirSync(folder)
  .filter((file) => file.endsWith('.mjs'))
  .filter((file) => wanted.length === 0 || wanted.includes(basename(file, '.mjs')));

const home = mkdtempSync(join(tmpdir(), 'kinzo-bench-'));
const dist = join(home, 'page');
const began = performance.now();
await buildPage(dist);
const buildMs = performance.now() - began;
const kinzo = await startServices({ anyPort: true, env: { KINZO_DIST: dist, KINZO_HOME: home, KINZO_TEST: '1' } });
// For whoever watches it, the browser reads each script a second time to find its lines. No visitor waits for that.
const LINES_AT_ONCE = '--js-flags=--no-enable-lazy-source-positions';
const browser = await chromium.launch({
  executablePath: findProgram('chromium'),
  args: [DISABLED_FEATURES, LINES_AT_ONCE],
});
try {
  const rows = [];
  for (const file of measures) {
    const { default: measure } = await import(`./bench/${file}`);
    rows.push(...(await measure({ dist, buildMs, ...kinzo, browser })));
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
