/*
 * Lets a test steer one simulated server and see what clients sent to it. The control routes
 * change or read the shared ServerState, and the middleware looks at its switches on each request,
 * so a change applies from the next request on. servers.ts registers the middleware ahead of the
 * ordinary routes, which lets it fail, delay or replace their responses.
 */
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { TICKS_PER_SECOND } from './catalog';
import { untilClosed } from './playing';
import { refuse } from './request';
import type { ServerState, Switches } from './state';

/** Finds an item by its name, such as "Neon Harbor", or "Small Hours 1x2" for an episode. */
function itemNamed(server: ServerState, name: string) {
  const found = [...server.items.values()].find(
    ({ info }) =>
      name === (info.SeasonId ? `${info.SeriesName} ${info.ParentIndexNumber}x${info.IndexNumber}` : info.Name),
  );
  return found ?? refuse(404);
}

/** While it starts, Jellyfin already sends its public information, but names the fields differently. */
function startingResponse(context: Context, { flavor, id }: ServerState): Response {
  // The path has passed through getPath in servers.ts, so it is in lower case whatever the client
  // wrote.
  const isInfo = flavor === 'jellyfin' && context.req.path === '/system/info/public';
  const info = { id, productName: 'Jellyfin Server', startupWizardCompleted: false };
  return isInfo ? context.json(info) : context.text('The server is loading.', 503);
}

/**
 * Test controls of one server, in addition to those of testControls.ts. tests/mediaServers.ts has a client for them.
 * The controls apply to the first user.
 */
export function serverTestControls(server: ServerState): { routes: Hono; intercept: MiddlewareHandler } {
  const userId = server.users[0]!.id;
  const routes = new Hono();
  // Each control reads a JSON body, so even "log" and "revoke" need one. A control without a
  // result sends null, since undefined has no JSON form.
  const control = <Body>(name: string, run: (body: Body) => unknown) =>
    routes.post(`/${name}`, async (context) => context.json(run(await context.req.json<Body>()) ?? null));

  control('set', (switches: Partial<Switches>) => Object.assign(server.switches, switches));
  control('log', () => server.log);
  control('revoke', () => server.endSessions(() => true));
  control('approve', ({ code }: { code: string }) => {
    (server.quickConnects.find((request) => request.code === code) ?? refuse(404)).userId = userId;
  });
  control('item', ({ name }: { name: string }) => {
    const { id } = itemNamed(server, name);
    // The saved state comes last to override the defaults. For an item never watched it is
    // undefined, which spreads to nothing.
    return { id, isPlayed: false, positionTicks: 0, ...server.watched(userId, id) };
  });
  control('watch', ({ name, seconds }: { name: string; seconds: number | 'all' }) => {
    const change = seconds === 'all' ? { isPlayed: true } : { positionTicks: seconds * TICKS_PER_SECOND };
    server.setWatched(userId, itemNamed(server, name).id, change);
  });

  const intercept: MiddlewareHandler = async (context, next) => {
    const { pathname, search, port } = new URL(context.req.url);
    // Controls skip the conditions below, or a server switched "off" could never be switched on
    // again. They also stay out of the log.
    if (pathname.startsWith('/test/')) return next();
    const { condition, redirectTo, closedPorts } = server.switches;
    if (condition === 'off' || closedPorts.includes(Number(port))) {
      // Destroying the socket gives the client a connection error in place of an HTTP status. The
      // return value only satisfies Hono.
      (context.env as HttpBindings).incoming.socket.destroy();
      return context.body(null);
    }
    if (context.req.method === 'OPTIONS') return next();
    const logged = {
      method: context.req.method,
      port: Number(port),
      path: pathname,
      query: context.req.query(),
      body: context.req.method === 'POST' ? await context.req.json().catch(() => null) : null,
      status: 0,
    };
    // Logged before the response, so a "silent" request appears too and keeps status 0. The last
    // line updates this same object.
    server.log.push(logged);
    if (condition === 'silent') return untilClosed(context);
    // Status 307 makes the client repeat the method and body, so a redirected POST stays a POST.
    if (redirectTo) context.res = context.redirect(redirectTo + pathname + search, 307);
    else if (condition === 'html') context.res = context.html('<!doctype html><title>Router</title><h1>Welcome</h1>');
    else if (condition === 'starting') context.res = startingResponse(context, server);
    else await next();
    logged.status = context.res.status;
  };
  return { routes, intercept };
}
