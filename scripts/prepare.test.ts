import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, openSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { root } from './prepare.mjs';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'kinzo-prepare-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test.each([
  [
    'a path that the bundler misreads',
    'films #1',
    {},
    /^Kinzo can't run in a folder with "#" in its path: .*films #1$/,
  ],
  ['an invalid port', 'port', { KINZO_PORT: '80x' }, /^KINZO_PORT is "80x", which is no port: /],
  [
    'a backend URL without a scheme',
    'address',
    { API_BASE_URL: 'kinzo.example.org' },
    /^API_BASE_URL is "kinzo.example.org", /,
  ],
  [
    'packages that can not be installed',
    'network',
    {},
    /^The packages could not be installed; .* This step needs a network\.$/,
  ],
  ['an npm that the system has ended', 'memory', { NPM_SIGNAL: 'SIGKILL' }, /^npm did not start or was ended /],
])('the start reports %s in one sentence', (_, name, env, sentence) => {
  const checkout = join(home, name);
  mkdirSync(checkout);
  for (const part of ['scripts', 'server', 'package-lock.json']) {
    cpSync(join(root, part), join(checkout, part), { recursive: true });
  }
  const npm = join(checkout, 'npm-cli.js');
  writeFileSync(npm, 'process.kill(process.pid, process.env.NPM_SIGNAL ?? 0); process.exit(1)');
  const { status, stderr } = spawnSync(process.execPath, [join(checkout, 'scripts', 'start.mjs')], {
    env: { ...process.env, npm_execpath: npm, FFMPEG: process.execPath, ...env },
    encoding: 'utf8',
  });
  expect([status, stderr.trim()]).toEqual([1, expect.stringMatching(sentence)]);
});

test('without a network, the installed packages are used', () => {
  const checkout = join(home, 'offline');
  const own = { name: 'own', version: '1.0.0' };
  const kinzo = { name: 'kinzo', version: '1.0.0', dependencies: { own: '^1.0.0' } };
  const packages = { '': kinzo, 'node_modules/own': { version: '1.0.0', resolved: 'http://127.0.0.1:9/own.tgz' } };
  for (const part of ['scripts', 'server']) cpSync(join(root, part), join(checkout, part), { recursive: true });
  mkdirSync(join(checkout, 'node_modules/own'), { recursive: true });
  writeFileSync(join(checkout, 'node_modules/own/package.json'), JSON.stringify(own));
  writeFileSync(join(checkout, 'package.json'), JSON.stringify(kinzo));
  writeFileSync(join(checkout, 'package-lock.json'), JSON.stringify({ ...kinzo, lockfileVersion: 3, packages }));
  const program = `import('./scripts/prepare.mjs').then(({ installPackages }) => installPackages())`;
  const env = { ...process.env, npm_config_registry: 'http://127.0.0.1:9', npm_config_cache: join(home, 'cache') };
  const { status } = spawnSync(process.execPath, ['-e', program], { cwd: checkout, env });
  expect([status, existsSync(join(checkout, 'node_modules/own/package.json'))]).toEqual([0, true]);
});

test('packages are installed again if they are for another system', () => {
  const checkout = join(home, 'copied');
  const modules = join(checkout, 'node_modules');
  for (const part of ['scripts', 'server']) cpSync(join(root, part), join(checkout, part), { recursive: true });
  writeFileSync(join(checkout, 'package-lock.json'), '{}');
  const npm = join(checkout, 'npm-cli.js');
  writeFileSync(
    npm,
    `require('node:fs').mkdirSync(process.env.SYSTEM, { recursive: true }); console.log(process.argv[2])`,
  );
  const program = `import('./scripts/prepare.mjs').then(({ installPackages }) => installPackages())`;
  const start = (system: string) => {
    const env = { ...process.env, npm_execpath: npm, SYSTEM: join(modules, '@esbuild', system) };
    return spawnSync(process.execPath, ['-e', program], { cwd: checkout, env, encoding: 'utf8' }).stdout;
  };
  expect(start('plan9-vax')).toMatch(/^ci$/m);
  expect(start(`${process.platform}-${process.arch}`)).toMatch(/^ci$/m);
  expect(start('')).toBe('');
});

test.skipIf(!existsSync('/dev/full'))(
  'Kinzo runs on when its output is lost, but ends with the reader of a pipe',
  async () => {
    const program = `import('./scripts/prepare.mjs').then(({ surviveLostOutput }) => {
    surviveLostOutput();
    setInterval(() => console.log('a line'), 20);
    setTimeout(() => process.exit(42), 1000);
  })`;
    const start = (output: number | 'pipe') =>
      spawn(process.execPath, ['-e', program], { cwd: root, stdio: ['ignore', output, 'inherit'] });
    const [unwritable, unread] = [start(openSync('/dev/full', 'w')), start('pipe')];
    unread.stdout?.destroy();
    expect(await Promise.all([unwritable, unread].map((child) => once(child, 'exit')))).toEqual([
      [42, null],
      [1, null],
    ]);
  },
);

test.skipIf(process.platform === 'win32')('stopping npm stops the process that it has started', async () => {
  const program = `import('./scripts/prepare.mjs').then(({ endWithNpm }) => {
    endWithNpm();
    setInterval(() => console.log(process.pid), 100);
  })`;
  const env = { ...process.env, npm_lifecycle_event: 'backend', PROGRAM: program, NODE: process.execPath };
  const shell = spawn('sh', ['-c', '"$NODE" -e "$PROGRAM"; true'], { cwd: root, env });
  const pid = Number(await once(shell.stdout, 'data'));
  shell.kill();
  await expect.poll(() => isRunning(pid), { timeout: 5000 }).toBe(false);
});

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
