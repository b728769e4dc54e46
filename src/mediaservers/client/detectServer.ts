import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { type Fields, isRecord } from '#/core/values/records';
import { serverText } from '../rules/serverItems';
import { detectFlavor, type MediaServerStatus } from '../rules/serverStatus';
import { MediaServerError, statusOf } from './mediaServerError';
import { PUBLIC_INFO_PATH, ServerTransport, type TransportOptions } from './serverTransport';

export type ServerDetection =
  | { flavor: MediaServerFlavor; version: string; serverName: string; serverId: string }
  | { error: 'STARTING' | 'OFFLINE' | 'UNSUPPORTED' | 'NOT_SET_UP' };

const IDENTITY = { device: 'Phone', deviceId: 'detect', version: '0' };
const TIMEOUT_MS = 6000;

/** Detects which kind of server responds at an address. Never throws. The caller has to check the version. */
export async function detectServer(
  options: Pick<TransportOptions, 'base' | 'http' | 'onStatus'>,
): Promise<ServerDetection> {
  const failures: MediaServerStatus[] = [];
  async function ask(flavor: MediaServerFlavor): Promise<Fields | undefined> {
    const transport = new ServerTransport({ ...options, flavor, identity: IDENTITY, timeoutMs: TIMEOUT_MS });
    const response = await transport.call('GET', PUBLIC_INFO_PATH).catch((error) => {
      // The response was a web page, so the address belongs to a website and not to a media server.
      const isSite = error instanceof MediaServerError && error.http === 200;
      failures.push(isSite ? 'UNSUPPORTED' : statusOf(error));
    });
    return isRecord(response) ? response : undefined;
  }

  const jellyfin = await ask('jellyfin');
  const emby = detectFlavor(jellyfin, undefined) === 'jellyfin' ? undefined : await ask('emby');
  const flavor = detectFlavor(jellyfin, emby);
  if (flavor === 'UNSUPPORTED') {
    if (failures.includes('STARTING')) return { error: 'STARTING' };
    return { error: failures.filter((status) => status === 'OFFLINE').length === 2 ? 'OFFLINE' : 'UNSUPPORTED' };
  }
  const { StartupWizardCompleted, Version, ServerName, Id } = emby ?? jellyfin ?? {};
  if (StartupWizardCompleted === false) return { error: 'NOT_SET_UP' };
  return {
    flavor,
    version: serverText(Version),
    serverName: serverText(ServerName) || flavorName(flavor),
    serverId: serverText(Id),
  };
}
