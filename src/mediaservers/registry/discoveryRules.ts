import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { asRecord } from '#/core/values/records';
import { distinctAddresses, withoutTrailingSlashes } from '../rules/serverAddresses';

function readAddress(value: unknown): string | null {
  const address = typeof value === 'string' ? withoutTrailingSlashes(value.trim()) : '';
  return /^https?:\/\/[^\s/]/i.test(address) ? address : null;
}

/** The address in a server's reply to the discovery request. */
export function parseDiscoveryReply(text: string): string | null {
  try {
    return readAddress(asRecord(JSON.parse(text)).Address);
  } catch {
    // Ignores invalid replies, since any device may send one.
    return null;
  }
}

/** An Emby server's other addresses. Those listed as both local and remote count as local. */
export function learnAddresses(flavor: MediaServerFlavor, info: unknown, address: string) {
  const { LocalAddresses, RemoteAddresses } = flavor === 'emby' ? asRecord(info) : asRecord(null);
  const beyond = (earlier: string[], received: unknown) =>
    distinctAddresses([...earlier, ...[received].flat().map(readAddress)]).slice(earlier.length);
  const own = withoutTrailingSlashes(address);
  const local = beyond([own], LocalAddresses);
  return { local, remote: beyond([own, ...local], RemoteAddresses) };
}
