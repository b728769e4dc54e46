import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import type { Fields } from '#/core/values/records';

export type MediaServerStatus =
  | 'ONLINE'
  | 'OFFLINE'
  | 'STARTING'
  | 'AUTH_REQUIRED'
  | 'FORBIDDEN'
  | 'NOT_FOUND'
  | 'ERROR'
  | 'UNSUPPORTED'
  | 'TOO_OLD'
  | 'NOT_SET_UP'
  | 'NO_TOKEN'
  | 'TLS'
  | 'REDIRECTED';

const HTTP_STATUSES: Readonly<Record<number, MediaServerStatus>> = {
  401: 'AUTH_REQUIRED',
  403: 'FORBIDDEN',
  404: 'NOT_FOUND',
  502: 'OFFLINE',
  503: 'STARTING',
  504: 'OFFLINE',
};

export const statusFromResult = (http: number): MediaServerStatus =>
  HTTP_STATUSES[http] ?? (http >= 200 && http <= 299 ? 'ONLINE' : 'ERROR');

export const MIN_VERSION: Readonly<Record<MediaServerFlavor, string>> = { jellyfin: '10.9', emby: '4.7' };

export function versionGate(
  flavor: MediaServerFlavor,
  version: string,
): { ok: true } | { ok: false; code: 'UNSUPPORTED' | 'TOO_OLD' } {
  if (!/^\d+(\.\d+)*$/.test(version.trim())) return { ok: false, code: 'UNSUPPORTED' };
  const given = version.split('.').map(Number);
  const lead = MIN_VERSION[flavor]
    .split('.')
    .map((least, index) => (given[index] ?? 0) - Number(least))
    .find((difference) => difference !== 0);
  return (lead ?? 0) < 0 ? { ok: false, code: 'TOO_OLD' } : { ok: true };
}

/** `jellyfin` and `emby` are the responses at each flavor's public info path. */
export function detectFlavor(
  jellyfin: Fields | undefined,
  emby: Fields | undefined,
): MediaServerFlavor | 'UNSUPPORTED' {
  if (typeof jellyfin?.ProductName === 'string' && jellyfin.ProductName.includes('Jellyfin')) return 'jellyfin';
  return emby?.Version && emby.Id ? 'emby' : 'UNSUPPORTED';
}

/** Whether this device has credentials for a server. "rejected": the server no longer accepted them. */
export type SignInState = 'signedIn' | 'rejected' | 'none';

/** The status to show for a server, which depends on the sign-in too. Null while unknown. */
export function serverRowState(
  signIn: SignInState | undefined,
  status: MediaServerStatus | undefined,
): MediaServerStatus | null {
  if (!signIn) return null;
  if (signIn === 'signedIn') return status ?? null;
  return signIn === 'rejected' || status === 'AUTH_REQUIRED' ? 'AUTH_REQUIRED' : 'NO_TOKEN';
}

/** The entry of the same server and the same user. */
export function findLinkedEntry(
  entries: readonly MediaServerEntry[],
  target: { serverId: string; userId?: string; userName: string },
): MediaServerEntry | undefined {
  return entries.find(
    ({ serverId, userId, userName }) =>
      serverId === target.serverId &&
      (userId && target.userId ? userId === target.userId : userName.toLowerCase() === target.userName.toLowerCase()),
  );
}
