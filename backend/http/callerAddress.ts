import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

/** The address of callers on this computer, who are exempt from some limits. */
export const LOOPBACK_ADDRESS = '127.0.0.1';

export type GetCallerAddress = (context: Context) => string;

/**
 * Returns the network address that identifies callers without an account. Behind a proxy, it is the last one in
 * `X-Forwarded-For`, which the proxy itself has added.
 */
export function createGetCallerAddress(publicUrl: string | undefined): GetCallerAddress {
  return (context) => {
    const forwarded = publicUrl && context.req.header('x-forwarded-for')?.split(',').at(-1)?.trim();
    const address = forwarded || (context.env as HttpBindings).incoming.socket.remoteAddress || '';
    return networkOf(withoutPort(address).replace(/^::ffff:(?=\d+\.)/i, ''));
  };
}

/** The origin under which the caller reaches this backend. Through a proxy, that is the public address. */
export const createGetOwnOrigin =
  (publicUrl: string | undefined) =>
  ({ req }: Context): string =>
    new URL((req.header('x-forwarded-for') && publicUrl) || req.url).origin;

/** Removes the caller's port, which some proxies add and which changes with each connection. */
const withoutPort = (address: string) => address.replace(/^(?:\[(.*)\]|([\d.]+))(?::\d+)?$/, '$1$2');

/** Keeps the first 48 bits of an IPv6 address, since a single connection can have all addresses that begin with them. */
function networkOf(address: string): string {
  if (!address.includes(':')) return address;
  const [start = ''] = address.split('::');
  return [...start.split(':'), 0, 0, 0].slice(0, 3).join(':');
}
