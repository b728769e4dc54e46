// Makes a fresh clone ready: the right Node, the npm packages, and the programs that are no npm packages.
// It must run on any Node that a user may have, so it uses nothing newer than the language of Node 12.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findProgram, PROGRAMS } from '../server/findProgram.mjs';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** Says one sentence and ends: these are things that the user can put right. */
export function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

export function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    giveUp(`Kinzo needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  }
}

/** Installs the npm packages when they are missing or the lock file has changed since. */
export function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(root, 'node_modules', '.kinzo-lock');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages ...');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const result = spawnSync(npm, ['ci', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (result.status !== 0) giveUp('The packages could not be installed; see the lines above.');
  writeFileSync(mark, lock);
}

/** Finds the programs, installs Debian's packages of the missing ones where that is possible, and else names them. */
export function requirePrograms(programs) {
  const missing = () => programs.filter((program) => !findProgram(program));
  const isDebianRoot = process.getuid && process.getuid() === 0 && existsSync('/etc/debian_version');
  if (missing().length > 0 && isDebianRoot) {
    console.log(`Installing ${missing().join(' and ')} ...`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    try {
      execFileSync('apt-get', ['update', '-qq'], { stdio: 'ignore', env });
      execFileSync('apt-get', ['install', '-y', '-qq', ...missing()], { stdio: 'ignore', env });
    } catch {
      // Whatever is still missing is named below.
    }
  }
  const names = missing();
  if (names.length > 0) {
    const settings = names.map((name) => PROGRAMS[name].setting).join(' and ');
    giveUp(`Please install ${names.join(' and ')}, or say where it is in ${settings}.`);
  }
}
