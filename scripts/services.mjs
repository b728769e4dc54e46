// Starts Kinzo's processes: the samples, the account backend and the companion.
import { startProcess } from './processes.mjs';

const DEFAULT_PORTS = { backend: 4200, samples: 4300 };
/** The companion listens on the page's port and on those right after it. */
const PAGE_PORT_COUNT = 10;

/** `KINZO_PORT` is the page's port. Other processes get another port if their default one is among the companion's. */
function portOf(name, pagePort) {
  if (name === 'device' || !pagePort) return pagePort;
  const distance = DEFAULT_PORTS[name] - Number(pagePort);
  return distance >= 0 && distance < PAGE_PORT_COUNT ? String(Number(pagePort) + PAGE_PORT_COUNT) : undefined;
}

/**
 * Starts all processes and returns their URLs. `env` is passed to each of them. `anyPort` uses free ports instead of
 * the default ones, so that several instances can run side by side. `signal` stops everything, even during the start.
 * Without `hasSamples`, the app uses the public services. `accounts` is the URL of a shared backend, which replaces the
 * local one.
 * @param {{ env?: Record<string, string>, anyPort?: boolean, hasSamples?: boolean, accounts?: string,
 *   signal?: AbortSignal, log?: (name: string, text: string) => void }} options
 */
export async function startServices(options = {}) {
  const { env = {}, anyPort = false, hasSamples = true, accounts, signal, log = () => {} } = options;
  const running = [];
  const stop = async () => {
    await Promise.all(running.map((process) => process.stop()));
  };
  const start = (name, own = {}) => {
    const port = anyPort ? '0' : portOf(name, process.env.KINZO_PORT);
    const started = startProcess(name, {
      env: { ...env, KINZO_PORT: port, ...own },
      log: (text) => log(name, text),
    });
    running.push(started);
    if (signal?.aborted) throw new Error('given up');
    return started.ready;
  };
  signal?.addEventListener('abort', stop);
  try {
    const samples = hasSamples ? await start('samples') : {};
    const backend = accounts ? { address: accounts } : await start('backend', { SAMPLES_URL: samples.address });
    const launchSettings = JSON.stringify({
      ...samples.settings,
      API_BASE_URL: backend.address,
      ...(!accounts && { OWN_BACKEND_URL: backend.address }),
    });
    const device = await start('device', {
      KINZO_LAUNCH_SETTINGS: launchSettings,
      SAMPLES_DISCOVERY_PORT: samples.discoveryPort,
      // Names are looked up in half of Node's threads. With the usual four, two names whose DNS doesn't answer would hold
      // up all other hosts for ten seconds.
      UV_THREADPOOL_SIZE: '64',
      // The checked URL, since the user's own would override the launch settings.
      ...(accounts && { API_BASE_URL: accounts }),
    });
    return {
      app: device.address,
      backend: backend.address,
      /** Whether the backend belongs to another Kinzo, which was started before. */
      sharesAccounts: backend.isShared,
      samples: samples.address,
      launchSettings,
      ended: Promise.race(running.map((process) => process.ended.then((code) => ({ name: process.name, code })))),
      stop,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}
