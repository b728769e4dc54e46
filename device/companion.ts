import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { type Handler, Hono } from 'hono';
import { rejectOtherOrigins } from './access';
import { discoveryRoutes } from './discovery/discovery';
import { createDownloads } from './downloads/downloads';
import { createFilmRoutes } from './films/filmRoutes';
import { servePage } from './page';
import { relayRoutes } from './relay';
import { createTorrents } from './torrents/torrents';

interface CompanionOptions {
  /** Folder of the built page, or a function that returns its handler. */
  dist: string | ((launch: () => unknown) => Handler);
  /** The folder of the user's data. */
  home: string;
  /** Downloads folder. Defaults to one inside `home`. */
  downloads?: string;
  /** URLs of external services, passed on to the page. */
  settings: Record<string, string>;
}

interface Companion {
  app: Hono;
  /**
   * URLs of the companion, the page's own first. The page spreads its requests over the other URLs, since browsers open
   * at most six connections per origin, and requests to slow hosts could block those.
   */
  addresses: string[];
  stop(): Promise<void>;
}

/** The companion: serves the page, and does for it what a browser page can't do. */
export function createCompanion(options: CompanionOptions): Companion {
  // Secret prefix of the companion's API. Only the page served here can read it.
  const base = `/device/${randomBytes(24).toString('base64url')}`;
  const addresses: string[] = [];
  const app = new Hono();
  app.use(rejectOtherOrigins(() => addresses.map((address) => new URL(address).port)));
  const folder = options.downloads || join(options.home, 'downloads');
  const ownAddress = () => addresses.at(-1) ?? '';
  const films = createFilmRoutes({ home: options.home, downloads: folder, ownAddress });
  const downloads = createDownloads(options.home, folder);
  const torrents = createTorrents(options.home, ownAddress, downloads.reservedBytes);
  app.route(`${base}/http`, relayRoutes());
  app.route(`${base}/films`, films.control);
  app.route(`${base}/discovery`, discoveryRoutes());
  app.route('/film', films.bytes);
  app.route(`${base}/downloads`, downloads.control);
  app.route(`${base}/torrents`, torrents.control);
  app.route('/torrent', torrents.bytes);
  // The header `x-device` tells the page that its secret is from an earlier start. The page then reads the new one and
  // retries.
  app.all('/device/*', (context, next) =>
    // In development, the page also loads source files from the folder `device`.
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
