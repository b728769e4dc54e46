import type { HttpBindings } from '@hono/node-server';
import type { MiddlewareHandler } from 'hono';
import { LOOPBACK_HOST } from '../server/thisComputer';

function portOf(host: string): string {
  return /:(\d+)$/.exec(host)?.[1] ?? '80';
}

/**
 * Refuses requests from pages of other origins, even with DNS rebinding, since the companion can access everything that
 * the user's computer can. `ownPorts` are the companion's ports.
 */
export function rejectOtherOrigins(ownPorts: () => string[]): MiddlewareHandler {
  return async (context, next) => {
    const host = context.req.header('host') ?? '';
    const origin = context.req.header('origin');
    if (!LOOPBACK_HOST.test(host)) return context.text('Forbidden', 403);
    if (origin === undefined) {
      // Images, scripts and simple requests of other pages have no "origin" header, but browsers add "sec-fetch-site".
      const site = context.req.header('sec-fetch-site') ?? 'none';
      const opened = context.req.method === 'GET' && context.req.header('sec-fetch-dest') === 'document';
      if (site !== 'none' && site !== 'same-origin' && !opened) return context.text('Forbidden', 403);
      return next();
    }
    const from = origin.startsWith('http://') ? origin.slice('http://'.length) : '';
    const isOwn = from === host || (LOOPBACK_HOST.test(from) && ownPorts().includes(portOf(from)));
    if (!isOwn) return context.text('Forbidden', 403);
    if (from !== host) {
      // Sets the headers on Node's own response, so that `sendStream` includes them.
      const { outgoing } = context.env as HttpBindings;
      outgoing.setHeader('access-control-allow-origin', origin);
      outgoing.setHeader('access-control-expose-headers', '*');
    }
    await next();
  };
}
