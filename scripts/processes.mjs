// Starts and stops other processes, on every operating system.
// Only uses the syntax of Node 12, since the start script loads this file before it checks the version of Node.
import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * The checkout's real path, which the bundler uses in module names. The current path may contain a symbolic link, or
 * differ in case on a case-insensitive disk.
 */
export const root = realpathSync.native(dirname(dirname(fileURLToPath(import.meta.url))));

const STOP_TIMEOUT_MS = 5000;

/**
 * Runs a program with its output in the terminal. Resolves to its exit code, or to null if it couldn't start. Most
 * programs exit by themselves on Ctrl-C. `endsAtOnce` kills those that would continue for minutes.
 */
export function runProgram(command, args, { endsAtOnce = false, ...options } = {}) {
  const child = spawn(command, args, { cwd: root, stdio: 'inherit', windowsHide: true, ...options });
  const kill = () => child.kill('SIGKILL');
  const quit = () => process.exit(130);
  // With `endsAtOnce`, any of these signals ends this process, and `exit` then kills the program.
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
 * Starts one of Kinzo's own processes ("device", "backend", "samples"). `ready` resolves to the message that it sends
 * once it is listening: its URL and the settings that it provides. Output goes to `log`. If the process ends before it
 * is ready, `ready` rejects with its error output.
 * @param {string} name
 * @param {{ env?: Record<string, string | undefined>, flags?: string[], log?: (text: string) => void }} options
 */
export function startProcess(name, { env = {}, flags = [], log = () => {} } = {}) {
  const isWindows = process.platform === 'win32';
  const child = spawn(process.execPath, ['--import', 'tsx', join(root, name, 'main.ts'), ...flags], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    // A separate process group, so that Ctrl-C only reaches the starting script, which then stops the others in order.
    // Windows has no such groups: Ctrl-C reaches all processes there.
    detached: !isWindows,
    windowsHide: true,
  });
  let isReady = false;
  let errorOutput = '';
  child.stdout.on('data', (text) => log(String(text)));
  child.stderr.on('data', (text) => {
    if (isReady) log(String(text));
    else errorOutput += text;
  });
  const ended = new Promise((resolve) => child.once('exit', resolve));
  const ready = new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('message', (message) => {
      isReady = true;
      if (errorOutput) log(errorOutput);
      resolve(message);
    });
    child.stderr.once('close', () => reject(new Error(errorOutput.trim() || `${name} ended before it was ready`)));
  });
  const kill = () => {
    try {
      if (isWindows) child.kill();
      else process.kill(-child.pid, 'SIGKILL');
    } catch {
      // Ignored: the whole process group has already ended.
    }
  };
  // Avoids an unhandled rejection if `ready` isn't awaited, because another process failed first.
  ready.catch(() => {});
  // When the process ends, kills child processes that it has left running.
  child.once('exit', kill);
  return {
    name,
    child,
    ready,
    ended,
    async stop() {
      // The process shuts down when its IPC channel is closed. Before it is ready, there is nothing to shut down, so it
      // is killed.
      if (!isReady) kill();
      else if (child.connected) child.disconnect();
      const timer = setTimeout(kill, STOP_TIMEOUT_MS);
      await ended;
      clearTimeout(timer);
    },
  };
}
