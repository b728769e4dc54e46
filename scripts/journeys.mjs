// Runs the journeys in a real Chromium, against a build of their own: npm run journeys -- tests/platform/store.spec.ts
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../server/findProgram.mjs';
import { buildPage } from './build.mjs';
import { requirePrograms, root } from './prepare.mjs';
import { runProgram } from './processes.mjs';

await requirePrograms(['chromium', 'ffmpeg']);
process.env.KINZO_DEV_PAGES = '1';
const dist = mkdtempSync(join(tmpdir(), 'kinzo-page-'));
let status = 1;
try {
  await buildPage(dist);
  const playwright = join(root, 'node_modules', '@playwright', 'test', 'cli.js');
  const env = { ...process.env, KINZO_DIST: dist, CHROMIUM: findProgram('chromium') };
  status = (await runProgram(process.execPath, [playwright, 'test', ...process.argv.slice(2)], { env })) ?? 1;
} finally {
  rmSync(dist, { recursive: true, force: true });
}
process.exit(status);
