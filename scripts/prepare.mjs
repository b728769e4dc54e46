// Prepares a fresh clone: checks the version of Node, and installs the npm packages and other programs.
// Only uses the syntax of Node 12, so that it can report an old version.
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findProgram, PROGRAMS } from '../server/findProgram.mjs';
import { root, runProgram } from './processes.mjs';

export { root };

const LAST_PORT = 65535;

export function exitWithMessage(sentence) {
  console.error(sentence);
  process.exit(1);
}

/** Checks for problems that would otherwise cause obscure errors minutes later. */
export function checkEnvironment() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    exitWithMessage(`Kinzo needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  }
  // The bundler treats these characters as the end of a path, as in a URL.
  const unusable = /[#?]/.exec(root);
  if (unusable) exitWithMessage(`Kinzo can't run in a folder with "${unusable[0]}" in its path: ${root}`);
  const port = process.env.KINZO_PORT;
  if (port && !(/^\d+$/.test(port) && Number(port) <= LAST_PORT)) {
    exitWithMessage(`KINZO_PORT is "${port}", which is no port: it takes a number up to ${LAST_PORT}.`);
  }
  for (const name of ['API_BASE_URL', 'KINZO_PUBLIC_URL']) {
    const address = process.env[name];
    if (address && !/^https?:\/\/[^\s/?#]+(\/[^\s?#]*)?$/.test(address)) {
      exitWithMessage(`${name} is "${address}", which is no address such as https://kinzo.example.org.`);
    }
  }
}

/**
 * Ends this process when npm is stopped. Otherwise, npm would only end the shell that it started, and Kinzo would
 * continue to run.
 */
export function endWithNpm() {
  const shell = process.ppid;
  if (!process.env.npm_lifecycle_event) return;
  setInterval(() => {
    if (process.ppid !== shell) process.kill(process.pid, 'SIGTERM');
  }, 1000).unref();
}

/**
 * Keeps this process running when its output can't be written, as after "npm run backend &" and a logout, or on a full
 * disk. If the output is a pipe whose reader has ended, such as "head", this process ends too.
 */
export function surviveLostOutput() {
  for (const output of [process.stdout, process.stderr]) {
    output.on('error', ({ code }) => {
      if (code === 'EPIPE') process.exit(1);
    });
  }
}

/**
 * Runs npm with Node directly. On Windows, the command "npm" needs a shell, and killing that would leave npm running.
 */
function npm(...args) {
  const besideNode = join(dirname(process.execPath), 'node_modules', 'npm', 'bin', 'npm-cli.js');
  const own = [process.env.npm_execpath || '', besideNode].find(
    (path) => path.endsWith('npm-cli.js') && existsSync(path),
  );
  const options = { stdio: ['ignore', 'inherit', 'inherit'], endsAtOnce: true };
  return own ? runProgram(process.execPath, [own, ...args], options) : runProgram('npm', args, options);
}

/** Installs the npm packages if they are missing or for another system, or if the lock file has changed. */
export async function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(root, 'node_modules', '.kinzo-lock');
  // esbuild has a package for each system. Another one is installed if the folder comes from another computer. The
  // install-strategy in .npmrc keeps it directly in node_modules.
  const { platform, arch } = process;
  const isForThisSystem = existsSync(join(root, 'node_modules', '@esbuild', `${platform}-${arch}`));
  if (isForThisSystem && existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing packages from the npm registry, which takes a minute or two ...');
  // Disables retries. By default, npm retries every package for minutes if there is no network.
  const hasty = ['--fetch-retries=0', '--fetch-timeout=20000'];
  const isReached = (await npm('ping', '--loglevel=silent', ...hasty)) === 0;
  // Without a network, "npm install" may still succeed, while "npm ci" would first delete all installed packages.
  const command = isReached ? ['ci'] : ['install', '--no-save', '--no-audit', '--prefer-offline', ...hasty];
  const status = await npm(...command, '--loglevel=error');
  // npm prints nothing when the system ends it.
  if (status === null)
    exitWithMessage('npm did not start or was ended before it was done. It needs about 700 MB of free memory.');
  if (status !== 0) {
    const advice = isReached ? '' : ' This step needs a network.';
    exitWithMessage(`The packages could not be installed; see the lines above.${advice}`);
  }
  writeFileSync(mark, lock);
}

const isMissing = (program) => !findProgram(program);
const isRoot = process.getuid && process.getuid() === 0;
const isDebian = process.platform === 'linux' && existsSync('/etc/debian_version');

/** Installs missing programs as Debian packages, if possible. Ignores failures: `requirePrograms` checks the result. */
export async function installPrograms(programs) {
  // Skips programs whose path is set in an environment variable, since the PATH isn't searched for them.
  const names = programs.filter((program) => isMissing(program) && !process.env[PROGRAMS[program].setting]);
  if (names.length === 0 || !isRoot || !isDebian) return;
  console.log(`Installing ${names.join(' and ')} ...`);
  // Waits for the system updates that often run on a new machine, but not long for a missing network.
  const timeout = ['-o', 'DPkg::Lock::Timeout=60', '-o', 'Acquire::Retries=0', '-o', 'Acquire::http::Timeout=10'];
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const aptGet = (...args) => runProgram('apt-get', ['-qq', ...timeout, ...args], { stdio: 'ignore', env });
  // Ignores failures, since "apt-get update" already fails if a single package source is broken.
  await aptGet('update');
  await aptGet('install', '-y', ...names);
}

export async function requirePrograms(programs) {
  await installPrograms(programs);
  const names = programs.filter(isMissing);
  if (names.length > 0) {
    const settings = names.map((name) => PROGRAMS[name].setting).join(' and ');
    exitWithMessage(`Please install ${names.join(' and ')}, or say where it is in ${settings}.`);
  }
}

/** Returns a message about a missing ffmpeg, with a command that installs it. Null if ffmpeg is found. */
export function describeMissingFfmpeg() {
  if (!isMissing('ffmpeg')) return null;
  if (process.env.FFMPEG) return `There is no ffmpeg at ${process.env.FFMPEG}, where the setting FFMPEG looks for it.`;
  const commands = { darwin: 'brew install ffmpeg', win32: 'winget install ffmpeg' };
  const command = isDebian ? `${isRoot ? '' : 'sudo '}apt install ffmpeg` : commands[process.platform];
  return `ffmpeg is missing, and most films need it. Install it${command ? `: ${command}` : " with your system's packages."}`;
}
