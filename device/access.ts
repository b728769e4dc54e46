import type { HttpBindings } from '@hono/node-server';
import type { MiddlewareHandler } from 'hono';

const LOOPBACK_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/;

function portOf(host: string): string {
  return /:(\d+)$/.exec(host)?.[1] ?? '80';
}

/**
 * A foreign host name that resolves to loopback, or a page of another origin, gets nothing:
 * the companion reaches whatever the user's computer can.
 * `ownPorts` are those on which the companion serves the page and answers it.
 */
export function onlyOwnPage(ownPorts: () => string[]): MiddlewareHandler {
  return async (context, next) => {
    const host = context.req.header('host') ?? '';
    const origin = context.req.header('origin');
    if (!LOOPBACK_HOST.test(host)) return context.text('Forbidden', 403);
    if (origin === undefined) {
      // Pictures, scripts and plain fetches of a foreign page carry no origin, but the browser says where they come from.
      const site = context.req.header('sec-fetch-site') ?? 'none';
      const opened = context.req.method === 'GET' && context.req.header('sec-fetch-dest') === 'document';
      if (site !== 'none' && site !== 'same-origin' && !opened) return context.text('Forbidden', 403);
      return next();
    }
    const from = origin.startsWith('http://') ? origin.slice('http://'.length) : '';
    const isOwn = from === host || (LOOPBACK_HOST.test(from) && ownPorts().includes(portOf(from)));
    if (!isOwn) return context.text('Forbidden', 403);
    if (from !== host) {
      // On the connection itself, so that streams have them too.
      const { outgoing } = context.env as HttpBindings;
      outgoing.setHeader('access-control-allow-origin', origin);
      outgoing.setHeader('access-control-expose-headers', '*');
    }
    await next();
  };
}
