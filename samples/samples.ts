/*
 * Builds one Hono app from many small ones, each under its own path. A request first passes the
 * check of its host and origin, then CORS, then the test controls if there are any, and only then
 * reaches a route. Hono runs handlers in the order in which they were added, so that order must
 * stay. The film store is shared by the film routes and the torrents, while the optional servers
 * supply only their addresses and a reset.
 */
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { isFromThisComputer } from '../server/thisComputer';
import { cinemeta } from './addons/cinemeta';
import { lantern } from './addons/lantern';
import { serveAddon } from './addons/protocol';
import { attic, mishaps, reel } from './addons/streams';
import { subtitles } from './addons/subtitles';
import { BADGE_RULES } from './badgeRules';
import type { FilmStore } from './films/filmStore';
import { mishapRoutes } from './films/mishaps';
import { filmRoutes, liveRoutes } from './films/routes';
import { frontPage } from './frontPage';
import { libraryResponse } from './libraryResponse';
import { pictureRoutes } from './pictures';
import type { SampleServers } from './servers/servers';
import { aniSkip, introDb } from './skipTimes';
import { subtitleFileRoutes } from './subtitles/files';
import { createTestControls } from './testControls';
import { createTorrents } from './torrents';
import { videoSite } from './videoSite';

/**
 * Each key is also the first part of the add-on's URL, so renaming one changes its address.
 */
const ADDONS = { cinemeta, subtitles, lantern, reel, attic, mishaps };

interface SamplesOptions {
  /** Whether the routes under /test/ exist. */
  hasTestControls: boolean;
  films: FilmStore;
  servers?: SampleServers;
}

/** Serves an invented library over HTTP, with add-ons, images and films like those of third parties. */
export function createSamples({ hasTestControls, films, servers }: SamplesOptions): Hono {
  const app = new Hono();
  app.use(async (context, next) => {
    const { req } = context;
    const origin = req.header('origin');
    // Other sites' video elements send no origin. Their requests are rejected, since they would start rendering films.
    const isEmbedded = origin === undefined && req.header('sec-fetch-site') === 'cross-site';
    // The host and origin must pass for every path. The rule for embedded requests concerns only
    // /films/, so other sites can still embed a picture, for example.
    const isAllowed =
      isFromThisComputer({ host: req.header('host'), origin }) && !(isEmbedded && req.path.startsWith('/films/'));
    if (!isAllowed) return context.body(null, 403);
    await next();
  });
  // Without this list, scripts on another origin couldn't read these headers. It comes before the
  // test controls, so simulated errors can be read too.
  app.use(cors({ origin: '*', exposeHeaders: ['Content-Range', 'Content-Length', 'Date', 'Retry-After'] }));
  if (hasTestControls) {
    const testControls = createTestControls(servers?.reset);
    // Has to come before the routes below, or they would answer before it could replace a
    // response.
    app.use(testControls.intercept);
    app.route('/test', testControls.routes);
  }
  // Created apart from the other add-ons because it needs the film store. Its further routes are
  // added at the root, so their paths must not clash with those here.
  const { addon: hive, routes: torrentRoutes } = createTorrents(films);
  for (const [path, addon] of Object.entries({ ...ADDONS, hive })) app.route(`/${path}`, serveAddon(addon));
  app.route('/subtitle-files', subtitleFileRoutes());
  app.route('/films', filmRoutes(films));
  app.route('/live', liveRoutes());
  app.route('/mishap-files', mishapRoutes());
  app.route('/introdb', introDb());
  app.route('/aniskip', aniSkip());
  app.route('/video-site', videoSite());
  app.route('/', torrentRoutes);
  app.get('/badges.json', (context) => context.json(BADGE_RULES));
  app.route('/', pictureRoutes());
  app.get('/', (context) =>
    context.html(frontPage(new URL(context.req.url).origin, { lantern, reel, attic, hive }, servers?.addresses)),
  );
  // Without servers this is an empty object, not an error.
  app.get('/servers.json', (context) => context.json(servers?.addresses ?? {}));
  app.get('/library.json', (context) => context.json(libraryResponse(new URL(context.req.url).origin, Date.now())));
  return app;
}
