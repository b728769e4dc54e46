import { writeAlternates } from '#/core/servers/learnedAddresses';
import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { addSecretBases } from '#/core/servers/secretBases';
import { storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { nativeModules } from '#/platform/device/nativeModules';
import { SHORT_TIMEOUT_MS } from '../client/serverSession';
import { PUBLIC_INFO_PATH } from '../client/serverTransport';
import { distinctAddresses, probeKindFrom, withoutTrailingSlashes } from '../rules/serverAddresses';
import { serverText } from '../rules/serverItems';
import { learnAddresses, parseDiscoveryReply } from './discoveryRules';
import { mediaServerRegistry } from './mediaServerRegistry';

export interface DiscoveredServer {
  address: string;
  name: string;
  flavor: MediaServerFlavor;
}

const DISCOVERY_PROBES = [
  { flavor: 'jellyfin', message: 'Who is JellyfinServer?' },
  { flavor: 'emby', message: 'who is EmbyServer?' },
];
const DISCOVERY_PORT = 7359;
const DISCOVERY_MS = 2000;

/** Finds servers on the local network that can be linked. Returns none if the network can't be searched. */
export async function discoverServers(): Promise<DiscoveredServer[]> {
  const asked = nativeModules.KinzoServerDiscovery?.discover(DISCOVERY_PROBES, DISCOVERY_PORT, DISCOVERY_MS);
  const replies = (await asked?.catch(() => [])) ?? [];
  const found = distinctAddresses(replies.map(({ text }) => parseDiscoveryReply(text))).map(async (address) => {
    const server = await mediaServerRegistry.detectServer(address);
    return 'error' in server ? [] : [{ address, name: server.serverName, flavor: server.flavor }];
  });
  return (await Promise.all(found)).flat();
}

/**
 * Asks a server for its other addresses. Stores the local ones, and returns as `away` the one that works outside the
 * home network. It is null if the server has none or doesn't respond.
 */
export async function learnServerAddresses({
  id,
  type,
  address,
  serverId,
}: MediaServerEntry): Promise<{ away: string | null }> {
  try {
    const client = mediaServerRegistry.linkClient(type, address, 'learn');
    const info = await client.call('GET', PUBLIC_INFO_PATH, { timeoutMs: SHORT_TIMEOUT_MS });
    // Another server may have this address by now.
    if (serverText(asRecord(info).Id) !== serverId) return { away: null };
    const { local, remote } = learnAddresses(type, info, address);
    writeAlternates(storage, id, local);
    addSecretBases(local);
    return { away: remote[0] ?? null };
  } catch {
    return { away: null };
  }
}

/** Why no server was found at an address. */
export async function probeAddress(address: string): Promise<'TLS' | 'REDIRECTED' | 'OFFLINE'> {
  const asked = nativeModules.KinzoServerDiscovery?.probe(withoutTrailingSlashes(address) + PUBLIC_INFO_PATH);
  return probeKindFrom(await asked?.catch(() => null), address);
}
