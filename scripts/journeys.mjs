// Runs the journeys, our end-to-end tests, in Chromium with a separate build. To run a single file:
// npm run journeys -- tests/platform/store.spec.ts
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../server/findProgram.mjs';
import { buildPage } from './build.mjs';
import { installPackages, requirePrograms, root } from './prepare.mjs';

const isWindows = process.platform === 'win32';

// The journey of `npm start` would otherwise replace the packages while other journeys use them.
await installPackages();
await requirePrograms(['chromium', 'ffmpeg']);
process.env.KINZO_DEV_PAGES = '1';
const dist = mkdtempSync(join(tmpdir(), 'kinzo-page-'));
process.once('exit', () => rmSync(dist, { recursive: true, force: true }));
let end = () => process.exit(1);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => end());

await buildPage(dist);
const playwright = join(root, 'node_modules', '@playwright', 'test', 'cli.js');
const runner = spawn(process.execPath, [playwright, 'test', ...process.argv.slice(2)], {
  cwd: root,
  env: { ...process.env, KINZO_DIST: dist, CHROMIUM: findProgram('chromium') },
  stdio: 'inherit',
  // Playwright only stops the tests' processes on SIGINT, so `end` sends it SIGINT for every signal. A separate process
  // group keeps the terminal's own signals away from Playwright. On Windows, it gets Ctrl-C directly.
  detached: !isWindows,
});
end = () => isWindows || runner.kill('SIGINT');
const [status] = await once(runner, 'exit');
process.exit(status ?? 1);
