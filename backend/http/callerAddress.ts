import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

/** Whoever runs Kinzo here needs no limit. */
export const THIS_COMPUTER = '127.0.0.1';

export type CallerAddress = (context: Context) => string;

/** Tells callers apart who have no account. Behind a proxy, the proxy says from where a request came: its word stands last. */
export function createCallerAddress(publicUrl: string | undefined): CallerAddress {
  return (context) => {
    const forwarded = publicUrl && context.req.header('x-forwarded-for')?.split(',').at(-1)?.trim();
    const address = forwarded || (context.env as HttpBindings).incoming.socket.remoteAddress || '';
    return networkOf(withoutPort(address).replace(/^::ffff:(?=\d+\.)/i, ''));
  };
}

/** Where the caller reaches this backend. Through a proxy that is the public address, whatever the proxy asks for here. */
export const createReachedAddress =
  (publicUrl: string | undefined) =>
  ({ req }: Context): string =>
    new URL((req.header('x-forwarded-for') && publicUrl) || req.url).origin;

/** Some proxies also tell the caller's port, which is another one each time. */
const withoutPort = (address: string) => address.replace(/^(?:\[(.*)\]|([\d.]+))(?::\d+)?$/, '$1$2');

/** A single home has billions of addresses of the longer kind. Only their first half is not its own choice. */
function networkOf(address: string): string {
  if (!address.includes(':')) return address;
  const [start = ''] = address.split('::');
  return [...start.split(':'), 0, 0, 0, 0].slice(0, 4).join(':');
}
