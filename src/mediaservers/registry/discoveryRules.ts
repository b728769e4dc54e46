import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { asRecord } from '#/core/values/records';
import { distinctAddresses, withoutTrailingSlashes } from '../rules/serverAddresses';

function readAddress(value: unknown): string | null {
  const address = typeof value === 'string' ? withoutTrailingSlashes(value.trim()) : '';
  return /^https?:\/\/[^\s/]/i.test(address) ? address : null;
}

/** The address in a server's reply to the call on the local network. */
export function parseDiscoveryReply(text: string): string | null {
  try {
    return readAddress(asRecord(JSON.parse(text)).Address);
  } catch {
    // Anything on the network may reply.
    return null;
  }
}

/** The other addresses that an Emby server tells of itself. One that it names both ways is local. */
export function learnAddresses(flavor: MediaServerFlavor, info: unknown, address: string) {
  const { LocalAddresses, RemoteAddresses } = flavor === 'emby' ? asRecord(info) : asRecord(null);
  const beyond = (earlier: string[], received: unknown) =>
    distinctAddresses([...earlier, ...[received].flat().map(readAddress)]).slice(earlier.length);
  const own = withoutTrailingSlashes(address);
  const local = beyond([own], LocalAddresses);
  return { local, remote: beyond([own, ...local], RemoteAddresses) };
}
