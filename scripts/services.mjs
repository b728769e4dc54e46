// Starts the processes that Kinzo consists of: the samples, the account backend and the companion.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { root } from './prepare.mjs';

/** Starts one process and waits until it answers; its message names its address and the settings it stands for. */
function startProcess(name, env, log) {
  const child = spawn(process.execPath, ['--import', 'tsx', join(root, name, 'main.ts')], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    // Ctrl-C reaches the starting script alone, which then ends the others in order.
    detached: true,
  });
  child.stdout.on('data', (text) => log(name, String(text)));
  child.stderr.on('data', (text) => log(name, String(text)));
  const ended = new Promise((resolve) => child.once('exit', resolve));
  const ready = new Promise((resolve, reject) => {
    child.once('message', resolve);
    child.once('error', reject);
    ended.then((code) => reject(new Error(`${name} ended with ${code} before it was ready`)));
  });
  const stop = async () => {
    if (child.exitCode === null && child.signalCode === null) child.kill('SIGTERM');
    await ended;
  };
  return { name, ready, ended, stop };
}

/**
 * Starts everything and says how to reach it. `env` goes to every process; `anyPort` takes free ports
 * instead of the usual ones, so that several runs stand side by side.
 * An address setting in the environment wins over the local stand-in.
 * @param {{ env?: Record<string, string>, anyPort?: boolean, log?: (name: string, text: string) => void }} options
 */
export async function startServices({ env = {}, anyPort = false, log = () => {} } = {}) {
  const common = { ...env, ...(anyPort ? { KINZO_PORT: '0' } : {}) };
  const running = [];
  const stop = async () => {
    await Promise.all(running.map((process) => process.stop()));
  };
  try {
    const samples = startProcess('samples', common, log);
    running.push(samples);
    const samplesReady = await samples.ready;
    const backend = startProcess('backend', { ...common, SAMPLES_URL: samplesReady.address }, log);
    running.push(backend);
    const backendReady = await backend.ready;
    const settings = { ...samplesReady.settings, ...backendReady.settings };
    for (const name of Object.keys(settings)) settings[name] = process.env[name] ?? settings[name];
    const device = startProcess('device', { ...common, KINZO_PAGE_SETTINGS: JSON.stringify(settings) }, log);
    running.push(device);
    const deviceReady = await device.ready;
    return {
      app: deviceReady.address,
      backend: backendReady.address,
      samples: samplesReady.address,
      ended: Promise.race(running.map((process) => process.ended.then((code) => ({ name: process.name, code })))),
      stop,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}
