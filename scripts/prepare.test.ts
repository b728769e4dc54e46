import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { root } from './prepare.mjs';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'kinzo-prepare-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test.each([
  [
    'a folder that the bundler misreads',
    'films #1',
    {},
    /^Kinzo can't run in a folder with "#" in its path: .*films #1$/,
  ],
  ['a port that is none', 'port', { KINZO_PORT: '80x' }, /^KINZO_PORT is "80x", which is no port: /],
  ['packages that do not come', 'network', {}, /^The packages could not be installed; .* This step needs a network\.$/],
])('a start tells in a sentence of %s', (_, name, env, sentence) => {
  const checkout = join(home, name);
  mkdirSync(checkout);
  for (const part of ['scripts', 'server', 'package-lock.json']) {
    cpSync(join(root, part), join(checkout, part), { recursive: true });
  }
  const npm = join(checkout, 'npm-cli.js');
  writeFileSync(npm, 'process.exit(1)');
  const { status, stderr } = spawnSync(process.execPath, [join(checkout, 'scripts', 'start.mjs')], {
    env: { ...process.env, npm_execpath: npm, FFMPEG: process.execPath, ...env },
    encoding: 'utf8',
  });
  expect([status, stderr.trim()]).toEqual([1, expect.stringMatching(sentence)]);
});
