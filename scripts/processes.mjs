// How the scripts start and end other processes, on every system.
// The start script needs it before it knows how old this Node is, so it uses nothing newer than the language of Node 12.
import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * The checkout, named as the disk names it, since the bundler names its modules so. It may have been entered through a
 * link, or in other letters where the disk ignores case.
 */
export const root = realpathSync.native(dirname(dirname(fileURLToPath(import.meta.url))));

/** A process that has not ended by then hangs. */
const MOST_TIME_TO_END_MS = 5000;

/**
 * Runs a program in the user's sight, and tells its exit code when it has ended; null when it could not start. Ctrl-C
 * reaches the program as well, and most end by themselves; `endsAtOnce` is for those that would go on for minutes.
 */
export function runProgram(command, args, { endsAtOnce = false, ...options } = {}) {
  const child = spawn(command, args, { cwd: root, stdio: 'inherit', windowsHide: true, ...options });
  const kill = () => child.kill('SIGKILL');
  const quit = () => process.exit(130);
  // Only Ctrl-C reaches the program too.
  const signals = endsAtOnce ? ['SIGINT', 'SIGTERM', 'SIGHUP'] : [];
  if (endsAtOnce) process.once('exit', kill);
  for (const signal of signals) process.once(signal, quit);
  return new Promise((resolve) => {
    child.once('error', () => resolve(null));
    child.once('exit', resolve);
  }).finally(() => {
    process.off('exit', kill);
    for (const signal of signals) process.off(signal, quit);
  });
}

/**
 * Starts one of Kinzo's own processes ("device", "backend", "samples"). `ready` gives its message once it answers: its
 * address and the settings it stands for. What it says goes to `log`; when it ends before that, the error repeats it.
 * @param {string} name
 * @param {{ env?: Record<string, string | undefined>, flags?: string[], log?: (text: string) => void }} options
 */
export function startProcess(name, { env = {}, flags = [], log = () => {} } = {}) {
  const isWindows = process.platform === 'win32';
  const child = spawn(process.execPath, ['--import', 'tsx', join(root, name, 'main.ts'), ...flags], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    // A group of its own: Ctrl-C reaches the starting script alone, which then ends the others in order.
    // Windows has none; there it reaches them all, and what a process has started goes with it.
    detached: !isWindows,
    windowsHide: true,
  });
  let hasAnswered = false;
  let complaint = '';
  child.stdout.on('data', (text) => log(String(text)));
  child.stderr.on('data', (text) => {
    if (hasAnswered) log(String(text));
    else complaint += text;
  });
  const ended = new Promise((resolve) => child.once('exit', resolve));
  const ready = new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('message', (message) => {
      hasAnswered = true;
      if (complaint) log(complaint);
      resolve(message);
    });
    child.stderr.once('close', () => reject(new Error(complaint.trim() || `${name} ended before it was ready`)));
  });
  const kill = () => {
    try {
      if (isWindows) child.kill();
      else process.kill(-child.pid, 'SIGKILL');
    } catch {
      // Nothing of it is left.
    }
  };
  // Waited for later, or never, when another process fails first.
  ready.catch(() => {});
  // What it has started itself and left behind.
  child.once('exit', kill);
  return {
    name,
    child,
    ready,
    ended,
    async stop() {
      // It ends in order when its line to us is cut. Before it answers it has nothing to put in order.
      if (!hasAnswered) kill();
      else if (child.connected) child.disconnect();
      const timer = setTimeout(kill, MOST_TIME_TO_END_MS);
      await ended;
      clearTimeout(timer);
    },
  };
}
