import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { type Handler, Hono } from 'hono';
import { onlyOwnPage } from './access';
import { discovery } from './discovery/discovery';
import { createDownloads } from './downloads/downloads';
import { createFilms } from './films/films';
import { servePage } from './page';
import { relay } from './relay';
import { createTorrents } from './torrents/torrents';

interface DeviceOptions {
  /** The folder of the built page, or another way to serve it. */
  dist: string | ((launch: () => unknown) => Handler);
  /** The folder of the user's data. */
  home: string;
  /** The folder of the user's downloads; a part of `home` when absent. */
  downloads?: string | undefined;
  /** Addresses of outside services, handed to the page. */
  settings: Record<string, string>;
}

interface Device {
  app: Hono;
  /**
   * Where the companion listens, the page's own address first. A browser opens six connections to one address,
   * and a handful of slow hosts would hold them all: so the page spreads its requests over the further ones.
   */
  addresses: string[];
  stop(): Promise<void>;
}

/** The companion: serves the page, and does for it what a browser page can't do. */
export function createDevice(options: DeviceOptions): Device {
  // Every address of the companion's own begins with this secret. Only the page served here can read it.
  const base = `/device/${randomBytes(24).toString('base64url')}`;
  const addresses: string[] = [];
  const app = new Hono();
  app.use(onlyOwnPage(() => addresses.map((address) => new URL(address).port)));
  const folder = options.downloads || join(options.home, 'downloads');
  const ownAddress = () => addresses.at(-1) ?? '';
  const films = createFilms({ home: options.home, downloads: folder, ownAddress });
  const downloads = createDownloads(options.home, folder);
  const torrents = createTorrents(options.home, ownAddress);
  app.route(`${base}/http`, relay());
  app.route(`${base}/films`, films.control);
  app.route(`${base}/discovery`, discovery());
  app.route('/film', films.bytes);
  app.route(`${base}/downloads`, downloads.control);
  app.route(`${base}/torrents`, torrents.control);
  app.route('/torrent', torrents.bytes);
  // The page holds the secret of an earlier start when this header comes; it reads the new one and asks again.
  app.all('/device/*', (context, next) =>
    // A page that follows its code also asks for files of this folder, by their own names.
    context.req.path.endsWith('.ts') ? next() : context.text('Forbidden', 403, { 'x-device': 'other-start' }),
  );
  const launch = () => ({ device: base, lanes: addresses.slice(1), settings: options.settings });
  app.get('*', typeof options.dist === 'string' ? servePage(options.dist, launch) : options.dist(launch));
  return {
    app,
    addresses,
    async stop() {
      films.stop();
      await Promise.all([downloads.stop(), torrents.stop()]);
    },
  };
}
