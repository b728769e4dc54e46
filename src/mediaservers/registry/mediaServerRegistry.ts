import { createStore } from 'zustand/vanilla';
import { isFresh } from '#/core/caching';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import { readAlternates } from '#/core/servers/learnedAddresses';
import { type MediaServerSecret, mediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { type KeyValueStorage, storage } from '#/core/storage';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { nativeModules } from '#/platform/device/nativeModules';
import { type HttpFunction, httpRequest } from '#/platform/http';
import { createListeners } from '#/platform/subscription';
import { decodesDolbyVision } from '#/playback/dolbyVision/dolbyVisionRules';
import { detectServer } from '../client/detectServer';
import { deviceProfileFromDecoders } from '../client/deviceProfile';
import { type DeviceCapabilities, MediaServerClient } from '../client/mediaServerClient';
import { statusOf } from '../client/mediaServerError';
import type { MediaServerStatus, SignInState } from '../rules/serverStatus';
import { createAddressChoice } from './serverAddressChoice';

type ProfileId = string | null | undefined;

interface RegistryState {
  /** By `signInKey`. Missing until the stored sign-in has been read. */
  signIns: Readonly<Record<string, SignInState>>;
  /** By entry id: the server's status after the last request. Errors that concern only that request are ignored. */
  statuses: Readonly<Record<string, MediaServerStatus | undefined>>;
}

interface RegistryServices {
  secrets: typeof mediaServerSecrets;
  storage: KeyValueStorage;
  http: HttpFunction;
  now(): number;
  capabilities(): Promise<DeviceCapabilities>;
  breadcrumb(text: string): void;
}

const ONLINE_NOTICE_GAP_MS = 10_000;

export const signInKey = (profileId: ProfileId, entryId: string): string => `${profileId || 'guest'}|${entryId}`;
export const deviceName = (): string => deviceInfo.model || 'Android phone';
export const newId = (): string => crypto.randomUUID();

const identityOf = (deviceId: string) => ({ device: deviceName(), deviceId, version: deviceInfo.appVersion || '0' });

/** Sign-ins, states and clients of the linked servers on this device. Only the registry creates signed-in clients. */
export function createMediaServerRegistry(services: RegistryServices) {
  const { secrets, storage, http, now, capabilities } = services;
  const store = createStore<RegistryState>(() => ({ signIns: {}, statuses: {} }));
  const addresses = createAddressChoice(http, (entryId) => readAlternates(storage, entryId));
  /** By entry id, then by address and token. */
  const clients = new Map<string, Map<string, MediaServerClient>>();
  const online = createListeners<[entryId: string]>('MediaServers');
  const announcedAt = new Map<string, number>();

  function setStatus(entryId: string, status: MediaServerStatus | undefined): void {
    const { statuses } = store.getState();
    if (statuses[entryId] !== status) store.setState({ statuses: { ...statuses, [entryId]: status } });
  }

  function setSignIn(profileId: ProfileId, entryId: string, state: SignInState): void {
    const { signIns } = store.getState();
    const key = signInKey(profileId, entryId);
    if (signIns[key] !== state) store.setState({ signIns: { ...signIns, [key]: state } });
  }

  function dropState(entryId: string): void {
    addresses.forget(entryId);
    clients.delete(entryId);
    setStatus(entryId, undefined);
  }

  secrets.onWiped(() => {
    addresses.forgetAll();
    clients.clear();
    store.setState({ signIns: {}, statuses: {} });
  });

  async function getMediaServerSecret(profileId: ProfileId, entryId: string): Promise<MediaServerSecret | null> {
    const secret = await secrets.get(profileId, entryId);
    const without = secrets.wasRejected(profileId, entryId) ? 'rejected' : 'none';
    setSignIn(profileId, entryId, secret ? 'signedIn' : without);
    return secret;
  }

  async function deleteMediaServerSecret(profileId: ProfileId, entryId: string, rejected = false): Promise<void> {
    const removed = secrets.remove(profileId, entryId, rejected);
    setSignIn(profileId, entryId, rejected ? 'rejected' : 'none');
    dropState(entryId);
    await removed;
  }

  function announce(entryId: string): void {
    if (isFresh(announcedAt.get(entryId) ?? Number.NEGATIVE_INFINITY, ONLINE_NOTICE_GAP_MS, now())) return;
    announcedAt.set(entryId, now());
    online.emit(entryId);
  }

  function leaveBreadcrumb(status: MediaServerStatus, text: string): void {
    if (status !== 'ONLINE') services.breadcrumb(text);
  }

  function entryClient(profileId: ProfileId, entry: MediaServerEntry, base: string, secret: MediaServerSecret) {
    const own = clients.get(entry.id) ?? new Map<string, MediaServerClient>();
    clients.set(entry.id, own);
    const key = `${base}|${secret.token}`;
    const client =
      own.get(key) ??
      new MediaServerClient({
        flavor: entry.type,
        base,
        identity: { ...identityOf(secret.deviceId), token: secret.token },
        userId: secret.userId,
        http: addresses.guarded(entry, base, secret.userId),
        capabilities,
        onStatus(status, text) {
          leaveBreadcrumb(status, text);
          // Ignores late responses to an earlier sign-in, and errors that concern a single request.
          if (clients.get(entry.id) !== own || status === 'NOT_FOUND' || status === 'ERROR') return;
          if (status === 'OFFLINE') addresses.forget(entry.id, base);
          // Lets `subscribeServerOnline` emit as soon as the server is back, so that queued marks are sent at once.
          if (status === 'OFFLINE') announcedAt.delete(entry.id);
          if (status === 'AUTH_REQUIRED') void deleteMediaServerSecret(profileId, entry.id, true);
          setStatus(entry.id, status);
          if (status === 'ONLINE') announce(entry.id);
        },
      });
    own.set(key, client);
    return client;
  }

  /** Returns null if the profile isn't signed in to the server on this device. */
  async function clientFor(profileId: ProfileId, entry: MediaServerEntry): Promise<MediaServerClient | null> {
    if (!(await getMediaServerSecret(profileId, entry.id))) return null;
    const base = await addresses.choose(entry);
    // The sign-in may have changed while the addresses were tried.
    const secret = await secrets.get(profileId, entry.id);
    return secret && entryClient(profileId, entry, base, secret);
  }

  return {
    store,
    clientFor,
    getMediaServerSecret,
    deleteMediaServerSecret,

    /** Throws if the device can't store the secret. */
    async setMediaServerSecret(profileId: ProfileId, entryId: string, secret: MediaServerSecret): Promise<void> {
      // Drops the old clients before the write too, since a 401 for the old token would delete the new one.
      dropState(entryId);
      await secrets.set(profileId, entryId, secret);
      dropState(entryId);
      setSignIn(profileId, entryId, 'signedIn');
    },

    /** Checks the stored sign-in with a request. */
    async probeMediaServer(profileId: ProfileId, entry: MediaServerEntry): Promise<MediaServerStatus> {
      const client = await clientFor(profileId, entry);
      if (!client) return 'AUTH_REQUIRED';
      const status = await client.currentUser().then(() => 'ONLINE' as const, statusOf);
      // This error concerns the whole server: some proxies respond with a 404 while it is off.
      if (status === 'NOT_FOUND' || status === 'ERROR') setStatus(entry.id, status);
      return status;
    },

    /** Creates a client that isn't signed in yet. */
    linkClient: (flavor: MediaServerFlavor, base: string, deviceId: string) =>
      new MediaServerClient({ flavor, base, identity: identityOf(deviceId), http, onStatus: leaveBreadcrumb }),

    detectServer: (base: string) => detectServer({ base, http, onStatus: leaveBreadcrumb }),

    /** Emits when a server responds, at most every ten seconds while it stays online. */
    subscribeServerOnline: online.add,

    /** Call when the device has joined another network. */
    forgetAddresses: addresses.forgetAll,
  };
}

export type MediaServerRegistry = ReturnType<typeof createMediaServerRegistry>;

let capabilities: Promise<DeviceCapabilities> | undefined;

async function readCapabilities(): Promise<DeviceCapabilities> {
  // Without a list of decoders, servers send all files unconverted.
  const decoders = (await nativeModules.KinzoServerDiscovery?.decoders().catch(() => [])) ?? [];
  const dolbyVision = decodesDolbyVision(decoders);
  return { profile: deviceProfileFromDecoders(decoders, dolbyVision), dolbyVision };
}

export const mediaServerRegistry = createMediaServerRegistry({
  secrets: mediaServerSecrets,
  storage,
  http: httpRequest,
  now: Date.now,
  capabilities() {
    capabilities ??= readCapabilities();
    return capabilities;
  },
  breadcrumb: (text) => sessionBreadcrumbs.mediaServer(text),
});

/** Returns null unless the server is active in the current profile, and signed in on this device. */
export async function clientForEntry(entryId: string): Promise<MediaServerClient | null> {
  const { profileId, entries } = activeMediaServers();
  const entry = entries.find(({ id }) => id === entryId);
  return entry ? mediaServerRegistry.clientFor(profileId, entry) : null;
}
