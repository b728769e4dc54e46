import { createSocket } from 'node:dgram';
import { join } from 'node:path';
import type { ServerDiscoveryInfo } from '@jellyfin/sdk/lib/generated-client/models';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { serve } from '../../server/serve';
import { isFromThisComputer } from '../../server/thisComputer';
import type { FilmStore } from '../films/filmStore';
import { createTestControls } from '../testControls';
import { browsingRoutes } from './browsing';
import type { Flavor } from './catalog';
import { playingRoutes } from './playing';
import { serverTestControls } from './serverTestControls';
import { signInRoutes } from './signIn';
import { ServerState } from './state';

/**
 * Not the real servers' ports, which may be in use on this computer. Emby reports a second address, which the app uses
 * if the first one fails.
 */
const PORTS = { jellyfin: [8196], emby: [8296, 8396] };
const QUESTIONS = { jellyfin: 'who is jellyfinserver?', emby: 'who is embyserver?' };

interface ServersOptions {
  films: FilmStore;
  /** Folder for saved state. Without it, the servers run for a test, on free ports and with test controls. */
  home?: string;
}

export interface SampleServers {
  addresses: Record<Flavor, string[]>;
  /** The UDP port for discovery requests. */
  discoveryPort: number;
  reset(): void;
  stop(): void;
}

async function startServer(flavor: Flavor, { films, home }: ServersOptions) {
  const state = new ServerState(flavor, home && join(home, `sample-${flavor}.json`));
  // Paths are case-insensitive, and Emby's prefix is optional.
  const prefix = flavor === 'emby' ? /^\/emby(?=\/)/ : /^/;
  const app = new Hono({ getPath: ({ url }) => new URL(url).pathname.toLowerCase().replace(prefix, '') });
  app.use(async ({ req, body }, next) =>
    isFromThisComputer({ host: req.header('host'), origin: req.header('origin') }) ? next() : body(null, 403),
  );
  app.use(cors({ origin: '*', exposeHeaders: ['Content-Range', 'Content-Length'] }));
  const testControls = createTestControls();
  if (!home) {
    const own = serverTestControls(state);
    app.use(own.intercept, testControls.intercept);
    app.route('/test', own.routes).route('/test', testControls.routes);
  }
  app.route('/', signInRoutes(state)).route('/', browsingRoutes(state)).route('/', playingRoutes(state, films));
  const served = await Promise.all(PORTS[flavor].map((port) => serve(app, home ? port : 0)));
  state.addresses = served.map(({ address }) => address);
  return { state, testControls, served };
}

/** Starts a simulated Jellyfin and a simulated Emby with the sample films. */
export async function startSampleServers(options: ServersOptions): Promise<SampleServers> {
  const both = await Promise.all([startServer('jellyfin', options), startServer('emby', options)]);
  const socket = createSocket('udp4');
  socket.on('message', (question, asker) => {
    for (const { state } of both) {
      if (state.switches.condition === 'off' || String(question).toLowerCase() !== QUESTIONS[state.flavor]) continue;
      const reply: ServerDiscoveryInfo = { Address: state.addresses[0]!, Id: state.id, Name: state.name };
      socket.send(JSON.stringify(reply), asker.port, asker.address);
    }
  });
  await new Promise<void>((resolve) => socket.bind(0, '127.0.0.1', resolve));
  return {
    addresses: { jellyfin: both[0].state.addresses, emby: both[1].state.addresses },
    discoveryPort: socket.address().port,
    reset() {
      for (const { state, testControls } of both) {
        state.reset();
        testControls.reset();
      }
    },
    stop() {
      socket.close();
      for (const { server } of both.flatMap(({ served }) => served)) server.close().closeAllConnections();
    },
  };
}
