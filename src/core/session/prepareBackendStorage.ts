import { openBackendStorage } from '#/core/backendStorage';
import { createStorage } from '#/core/storage';
import type { SecureStore } from '#/platform/storage/secureStore';
import type { KeyValueStore } from '#/platform/storage/store';
import { createGuestSession } from './guestSession';
import { REFRESH_TOKEN_KEY } from './tokenStore';
import { clearUserScopedStorage, copyGuestData, copyReportingOptOut } from './userScopedKeys';

/** Earlier versions stored the address of the signed-in user's backend here. */
const ADDRESS_KEY = 'kinzo.sessionBackend';
const SESSION_KEYS = [
  'user',
  'kinzo.sessionUnknownTo',
  'guestMode',
  'guest.pendingAdoption',
  'guest.ownAccount',
  'media_server_secret_index_v1',
];
/** Key prefix for a guest's data from a backend other than Kinzo's own. */
const GUEST_PREFIX = 'kept guest ';

const isOnThisComputer = (address: string) => /^https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\])(?::|$)/.test(address);

const open = (device: KeyValueStore, prefix: string) => createStorage(openBackendStorage(device, prefix));
const keysAt = (device: KeyValueStore, prefix: string) => device.keys().filter((key) => key.startsWith(prefix));

async function move(device: KeyValueStore, secrets: SecureStore, from: string, to: string): Promise<void> {
  const [source, target] = [open(device, from), open(device, to)];
  // Ignores a token without a user: an interrupted migration may have moved the user and left the token behind.
  const token = source.getItem('user') && (await secrets.get(from + REFRESH_TOKEN_KEY).catch(() => null));
  // If this fails, the user has to sign in again.
  if (token) await secrets.set(to + REFRESH_TOKEN_KEY, token).catch(() => {});
  for (const key of source.keys()) target.setItem(key, source.getItem(key) ?? '');
  if (from) for (const key of keysAt(device, from)) device.remove(key);
  else {
    clearUserScopedStorage(source);
    for (const key of SESSION_KEYS) source.removeItem(key);
  }
  await secrets.remove(from + REFRESH_TOKEN_KEY).catch(() => {});
}

/**
 * Migrates the storage of earlier versions, where the latest user's keys had no prefix, whatever the backend. Now only
 * the keys of Kinzo's own backend have none.
 */
async function separateBackends(device: KeyValueStore, secrets: SecureStore, baseURL: string, prefix: string) {
  const addressKeys = () => device.keys().filter((key) => key.endsWith(ADDRESS_KEY));
  const addresses = addressKeys().flatMap((key) => device.getString(key) ?? []);
  const latest = device.getString(ADDRESS_KEY);
  // Any address on this computer may be that of Kinzo's own backend, whose port may have changed.
  const mayBeOwn = (address: string) => isOnThisComputer(address) && !(prefix && address === baseURL);
  const own = addresses.find((address) => !prefix && address === baseURL) ?? addresses.find(mayBeOwn);
  if (latest !== own) {
    await move(device, secrets, '', latest ? `kept ${latest} ` : GUEST_PREFIX);
    if (own) await move(device, secrets, `kept ${own} `, '');
  }
  for (const key of addressKeys()) device.remove(key);
}

/** Must finish before the app reads its storage. `prefix` is the key prefix of the backend at `baseURL`. */
export async function prepareBackendStorage(
  device: KeyValueStore,
  secrets: SecureStore,
  baseURL: string,
  prefix: string,
): Promise<void> {
  await separateBackends(device, secrets, baseURL, prefix);
  if (!prefix || keysAt(device, prefix).length > 0) return;
  if (keysAt(device, GUEST_PREFIX).length > 0) return move(device, secrets, GUEST_PREFIX, prefix);
  // The storage of a backend that is new to this browser starts with a copy of the guest's data.
  const [own, here] = [open(device, ''), open(device, prefix)];
  copyReportingOptOut(own, here);
  if (!createGuestSession(own).isGuest()) return;
  copyGuestData(own, here);
  createGuestSession(here).enter();
}
