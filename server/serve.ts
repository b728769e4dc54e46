import { createServer, type Server } from 'node:http';
import { getRequestListener } from '@hono/node-server';
import type { Hono } from 'hono';

interface Served {
  server: Server;
  address: string;
  port: number;
}

/** Listens on loopback, on the preferred port or the next free one; 0 takes any. */
export async function serve(app: Hono, preferredPort: number): Promise<Served> {
  const server = createServer(getRequestListener(app.fetch));
  for (let port = preferredPort; ; port++) {
    const failure = await new Promise<NodeJS.ErrnoException | null>((resolve) => {
      server.once('error', resolve);
      server.listen(port, '127.0.0.1', () => {
        server.off('error', resolve);
        resolve(null);
      });
    });
    if (!failure) break;
    if (failure.code !== 'EADDRINUSE' || port >= preferredPort + 50) throw failure;
  }
  const bound = server.address();
  if (bound === null || typeof bound === 'string') throw new Error('The server has no port');
  return { server, port: bound.port, address: `http://127.0.0.1:${bound.port}` };
}

/** The port asked for by whoever started this process, else the usual one. */
export function portSetting(usual: number): number {
  const asked = Number(process.env.KINZO_PORT);
  return process.env.KINZO_PORT && Number.isInteger(asked) ? asked : usual;
}

/**
 * Tells the starting script that this process answers, and which settings of the app it stands for,
 * and ends the process cleanly when it is asked to or when the starting script is gone.
 */
export function announce(
  ready: { address: string; settings?: Record<string, string>; discoveryPort?: number },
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
  if (process.send) process.send(ready);
  else console.log(ready.address);
}
