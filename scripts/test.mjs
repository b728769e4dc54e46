// Everything that must hold before a change lands. The slow journeys run only when the quick steps are all good.
import { spawnSync } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { checkNode, installPackages, requirePrograms, root } from './prepare.mjs';

checkNode();
installPackages();
requirePrograms(['chromium', 'ffmpeg']).then(runAll);

const env = { KINZO_WORKERS: String(Math.max(2, availableParallelism() - 2)), ...process.env };

function run(name, command, args) {
  const began = Date.now();
  const { status } = spawnSync(command, args, {
    cwd: root,
    env,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  console.log(`${name}: ${status === 0 ? 'good' : 'FAILED'} (${((Date.now() - began) / 1000).toFixed(1)} s)`);
  return status === 0;
}

const bin = (name) => join(root, 'node_modules', '.bin', name);
function runAll() {
  const quick = [
    run('types', bin('tsc'), ['--noEmit']),
    run('lint', bin('biome'), ['check', '--diagnostic-level=error']),
    run('texts', process.execPath, ['scripts/text.mjs']),
    run('unit tests', bin('vitest'), ['run', '--reporter=dot']),
  ];
  const isGood = quick.every(Boolean) && run('journeys', process.execPath, ['scripts/journeys.mjs']);
  process.exit(isGood ? 0 : 1);
}
