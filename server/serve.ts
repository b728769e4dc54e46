import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { getRequestListener } from '@hono/node-server';
import type { Hono } from 'hono';

interface Served {
  server: Server;
  address: string;
  port: number;
}

const LAST_PORT = 65535;
/**
 * Much longer than clients pause between two requests. A request sent just as its connection is closed is lost, and the
 * client can't tell whether it arrived.
 */
const IDLE_CONNECTION_MS = 65_000;

/**
 * Listens on loopback, on `preferredPort` or one of the next fifty, else on any free port. With `isPortFixed`, rejects
 * if `preferredPort` is taken.
 */
export async function serve(app: Hono, preferredPort: number, isPortFixed = false): Promise<Served> {
  const server = createServer({ keepAliveTimeout: IDLE_CONNECTION_MS }, getRequestListener(app.fetch));
  let port = preferredPort;
  for (;;) {
    const failure = await once(server.listen(port, '127.0.0.1'), 'listening').then(
      () => null,
      (error: NodeJS.ErrnoException) => error,
    );
    if (!failure) break;
    // Windows reserves ranges of ports, and refuses them with EACCES.
    if (isPortFixed || port === 0 || !['EADDRINUSE', 'EACCES'].includes(failure.code ?? '')) throw failure;
    port = port < Math.min(preferredPort + 50, LAST_PORT) ? port + 1 : 0;
  }
  const bound = server.address();
  if (bound === null || typeof bound === 'string') throw new Error('The server has no port');
  return { server, port: bound.port, address: `http://127.0.0.1:${bound.port}` };
}

export function portSetting(usual: number): number {
  const asked = Number(process.env.KINZO_PORT);
  return process.env.KINZO_PORT && Number.isInteger(asked) && asked >= 0 && asked <= LAST_PORT ? asked : usual;
}

/**
 * Sends the start script this process's address and the app settings that it provides. Ends the process cleanly on a
 * signal, or when the start script is gone.
 */
export function notifyReady(
  ready: { address: string; settings?: Record<string, string>; discoveryPort?: number; isShared?: boolean },
  stop: () => Promise<void>,
): void {
  let stopping = false;
  const end = () => {
    if (stopping) return;
    stopping = true;
    // A connection that never closes must not keep the process alive.
    setTimeout(() => process.exit(0), 3000).unref();
    stop().then(
      () => process.exit(0),
      () => process.exit(1),
    );
  };
  process.on('SIGINT', end);
  process.on('SIGTERM', end);
  process.on('disconnect', end);
  if (!process.send) console.log(ready.address);
  else if (process.connected) process.send(ready);
  // The start script has been killed meanwhile.
  else end();
}
