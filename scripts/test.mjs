import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { checkNode, installPackages, requirePrograms, root } from './prepare.mjs';

checkNode();
installPackages();
requirePrograms(['chromium', 'ffmpeg']);

const bin = (name) => join(root, 'node_modules', '.bin', name);
const steps = [
  ['types', bin('tsc'), ['--noEmit']],
  ['lint', bin('biome'), ['check', '--diagnostic-level=error']],
  ['texts', process.execPath, ['scripts/text.mjs', '--check']],
  ['unit tests', bin('vitest'), ['run', '--reporter=dot']],
  ['journeys', process.execPath, ['scripts/journeys.mjs']],
];
for (const [name, command, args] of steps) {
  const began = Date.now();
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  console.log(`${name}: ${result.status === 0 ? 'good' : 'FAILED'} (${((Date.now() - began) / 1000).toFixed(1)} s)`);
  if (result.status !== 0) process.exit(1);
}
