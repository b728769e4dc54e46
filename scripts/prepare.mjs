// Makes a fresh clone ready: the right Node, the npm packages, and the programs that are no npm packages.
// It must run on any Node that a user may have, so it uses nothing newer than the language of Node 12.
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findProgram, PROGRAMS } from '../server/findProgram.mjs';
import { root, runProgram } from './processes.mjs';

export { root };

const LAST_PORT = 65535;

/** Says one sentence and ends: these are things that the user can put right. */
export function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

/** What would otherwise fail after minutes, and in other words. */
export function checkStart() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    giveUp(`Kinzo needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  }
  // The bundler ends a file's name there, as in an address.
  const unusable = /[#?]/.exec(root);
  if (unusable) giveUp(`Kinzo can't run in a folder with "${unusable[0]}" in its path: ${root}`);
  const port = process.env.KINZO_PORT;
  if (port && !(/^\d+$/.test(port) && Number(port) <= LAST_PORT)) {
    giveUp(`KINZO_PORT is "${port}", which is no port: it takes a number up to ${LAST_PORT}.`);
  }
  for (const name of ['API_BASE_URL', 'KINZO_PUBLIC_URL']) {
    const address = process.env[name];
    if (address && !/^https?:\/\/[^\s/?#]+(\/[^\s?#]*)?$/.test(address)) {
      giveUp(`${name} is "${address}", which is no address such as https://kinzo.example.org.`);
    }
  }
}

/**
 * Whoever ends npm ends the shell that it started, and not what runs in there: the old version would go on, and an upgrade
 * take no effect.
 */
export function endWithNpm() {
  const shell = process.ppid;
  if (!process.env.npm_lifecycle_event) return;
  setInterval(() => {
    if (process.ppid !== shell) process.kill(process.pid, 'SIGTERM');
  }, 1000).unref();
}

/** npm itself, run by Node: on Windows it would need a shell, which can't be ended together with it. */
function npm(...args) {
  const besideNode = join(dirname(process.execPath), 'node_modules', 'npm', 'bin', 'npm-cli.js');
  const own = [process.env.npm_execpath || '', besideNode].find(
    (path) => path.endsWith('npm-cli.js') && existsSync(path),
  );
  const options = { stdio: ['ignore', 'inherit', 'inherit'], endsAtOnce: true };
  return own ? runProgram(process.execPath, [own, ...args], options) : runProgram('npm', args, options);
}

/** Installs the npm packages when they are missing or the lock file has changed since. */
export async function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(root, 'node_modules', '.kinzo-lock');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages from the npm registry, which takes a minute or two ...');
  // Left to itself npm asks for every package again and again, for minutes, before it says that there is no network.
  const hasty = ['--fetch-retries=0', '--fetch-timeout=20000'];
  const isReached = (await npm('ping', '--loglevel=silent', ...hasty)) === 0;
  // "ci" first deletes what is installed. Without a network that may be all that is needed, with what npm has kept.
  const command = isReached ? ['ci'] : ['install', '--no-save', '--no-audit', '--prefer-offline', ...hasty];
  const status = await npm(...command, '--loglevel=error');
  if (status !== 0) giveUp('The packages could not be installed; see the lines above. This step needs a network.');
  writeFileSync(mark, lock);
}

const isMissing = (program) => !findProgram(program);
const isRoot = process.getuid && process.getuid() === 0;
const isDebian = process.platform === 'linux' && existsSync('/etc/debian_version');

/** Installs Debian's packages of the missing programs, where that is possible. What fails is missing afterwards. */
export async function installPrograms(programs) {
  // One that its setting names would not be looked for on the PATH.
  const names = programs.filter((program) => isMissing(program) && !process.env[PROGRAMS[program].setting]);
  if (names.length === 0 || !isRoot || !isDebian) return;
  console.log(`Installing ${names.join(' and ')} ...`);
  // A machine that has just been set up is often busy with its own updates, and one without a network must start too.
  const timeout = ['-o', 'DPkg::Lock::Timeout=60', '-o', 'Acquire::Retries=0', '-o', 'Acquire::http::Timeout=10'];
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const aptGet = (...args) => runProgram('apt-get', ['-qq', ...timeout, ...args], { stdio: 'ignore', env });
  // The lists of one broken source must not stand in the way of the others.
  await aptGet('update');
  await aptGet('install', '-y', ...names);
}

export async function requirePrograms(programs) {
  await installPrograms(programs);
  const names = programs.filter(isMissing);
  if (names.length > 0) {
    const settings = names.map((name) => PROGRAMS[name].setting).join(' and ');
    giveUp(`Please install ${names.join(' and ')}, or say where it is in ${settings}.`);
  }
}

/** Why films don't play, and what the user can type against it; null when they do. */
export function describeMissingFfmpeg() {
  if (!isMissing('ffmpeg')) return null;
  if (process.env.FFMPEG) return `There is no ffmpeg at ${process.env.FFMPEG}, where the setting FFMPEG looks for it.`;
  const commands = { darwin: 'brew install ffmpeg', win32: 'winget install ffmpeg' };
  const command = isDebian ? `${isRoot ? '' : 'sudo '}apt install ffmpeg` : commands[process.platform];
  return `ffmpeg is missing, and most films need it. Install it${command ? `: ${command}` : " with your system's packages."}`;
}
