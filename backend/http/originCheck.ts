import { isFromThisComputer } from '../../server/thisComputer';

export type OriginCheck = typeof isFromThisComputer;

/** Makes untrusted text safe for a line on the console. */
const quoted = (text: string | undefined) => JSON.stringify(text?.slice(0, 100));

/**
 * Checks the `host` and `origin` headers of requests. The host must be this computer or, for requests through a proxy,
 * the host of `publicUrl` with any port. A web page's origin must be on this computer or that of `publicUrl`.
 *
 * The first rejection of each kind is logged, to help with setting up a proxy.
 */
export function createOriginCheck(publicUrl: string | undefined): OriginCheck {
  const own = publicUrl ? new URL(publicUrl) : undefined;
  const sent = new Set<string>();
  const refuse = (kind: string, reason: string) => {
    if (!sent.has(kind)) console.warn(reason);
    sent.add(kind);
    return false;
  };
  return ({ host, origin }) => {
    const isOwnName = own !== undefined && host?.toLowerCase().replace(/:\d+$/, '') === own.hostname;
    if (!isOwnName && !isFromThisComputer({ host })) {
      const known = own ? `KINZO_PUBLIC_URL names ${own.hostname}` : 'KINZO_PUBLIC_URL names no address';
      return refuse('host', `Refused a request for ${quoted(host)}: ${known}.`);
    }
    if (origin === own?.origin || isFromThisComputer({ origin })) return true;
    return refuse('origin', `Refused a request from the web page ${quoted(origin)}.`);
  };
}
