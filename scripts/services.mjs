// Starts the processes that Kinzo consists of: the samples, the account backend and the companion.
import { startProcess } from './processes.mjs';

const USUAL_PORTS = { backend: 4200, samples: 4300 };
/** The companion listens on the page's port and on those right after it. */
const PORTS_OF_PAGE = 10;

/** The port that a user asks for is the page's, and the other processes keep out of its way. */
function portOf(name, pagePort) {
  if (name === 'device' || !pagePort) return pagePort;
  const distance = USUAL_PORTS[name] - Number(pagePort);
  return distance >= 0 && distance < PORTS_OF_PAGE ? String(Number(pagePort) + PORTS_OF_PAGE) : undefined;
}

/**
 * Starts everything and says how to reach it. `env` goes to every process; `anyPort` takes free ports
 * instead of the usual ones, so that several runs stand side by side. `signal` ends all of it, also while it starts.
 * Without the samples, the app asks the public services. `accounts` is the address of a backend that others share, which
 * then takes the place of an own one.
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
    const standIns = JSON.stringify({
      ...samples.settings,
      API_BASE_URL: backend.address,
      ...(!accounts && { OWN_BACKEND_URL: backend.address }),
    });
    const device = await start('device', {
      KINZO_STAND_INS: standIns,
      SAMPLES_DISCOVERY_PORT: samples.discoveryPort,
      ...(accounts && { API_BASE_URL: accounts }),
    });
    return {
      app: device.address,
      backend: backend.address,
      /** The accounts are kept by another Kinzo, which was started before. */
      sharesAccounts: backend.isOfAnother,
      samples: samples.address,
      standIns,
      ended: Promise.race(running.map((process) => process.ended.then((code) => ({ name: process.name, code })))),
      stop,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}
