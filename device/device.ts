import { randomBytes } from 'node:crypto';
import { Hono } from 'hono';
import { onlyThisComputer } from './access';
import { servePage } from './page';
import { relay } from './relay';

export interface DeviceOptions {
  /** The folder of the built page. */
  dist: string;
  /** Addresses of outside services, handed to the page. */
  settings: Record<string, string>;
}

/** The companion: serves the page, and does for it what a browser page can't do. */
export function createDevice(options: DeviceOptions): { app: Hono; stop(): Promise<void> } {
  // Every address of the companion's own begins with this secret. Only the page served here can read it.
  const base = `/device/${randomBytes(24).toString('base64url')}`;
  const app = new Hono();
  app.use(onlyThisComputer);
  app.route(`${base}/http`, relay());
  app.all('/device/*', (context) => context.text('Forbidden', 403));
  app.get('*', servePage(options.dist, { device: base, settings: options.settings }));
  return { app, stop: async () => {} };
}
