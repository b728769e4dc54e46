import { isFromThisComputer } from '../../server/thisComputer';

export type OriginCheck = typeof isFromThisComputer;

/** Makes untrusted text safe for a line on the console. */
const quoted = (text: string | undefined) => JSON.stringify(text?.slice(0, 100));

/**
 * Decides by the `host` and `origin` headers which requests the backend accepts. With `publicUrl`, its host is accepted
 * too, with or without the port, since a proxy forwards such requests. Web pages may send requests only if they come
 * from a Kinzo on the user's own computer or from the backend itself.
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
