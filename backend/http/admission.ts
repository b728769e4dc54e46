import { isFromThisComputer } from '../../server/thisComputer';

export type Admission = typeof isFromThisComputer;

/** What a stranger sent, as it may stand in a line of the console. */
const quoted = (text: string | undefined) => JSON.stringify(text?.slice(0, 100));

/**
 * Whose requests the backend takes. With a public address, also those that a proxy passes on under that name, with or
 * without its port. The pages that may send them stay the same: a Kinzo, which each user serves on their own computer, and
 * the backend's own.
 *
 * The first refusal of a kind is told on the console, where whoever sets up a proxy looks for the reason.
 */
export function createAdmission(publicUrl: string | undefined): Admission {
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
