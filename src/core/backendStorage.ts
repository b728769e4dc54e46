import { launchSetting } from '#/platform/launch';
import type { KeyValueStore } from '#/platform/storage/store';

/** Keys that all backends share: downloaded files, the torrent engine, the language and caches about titles. */
const SHARED_PREFIXES = [
  'downloads_',
  'kinzo.downloads.',
  'kinzo.p2p.',
  'kinzo.streamingServers.',
  'kinzo.uiLanguage',
  'hero_art_',
  'kinzo.cardArt.',
  'kinzo.enrich.',
  'kinzo.episodeCache.',
  'kinzo.imdbResolve.',
  'kinzo.titleMeta.',
];
const isShared = (key: string) => SHARED_PREFIXES.some((prefix) => key.startsWith(prefix));

const OTHERS_PREFIX = /^kept \S+ /;

/** Prefix of a backend's keys, with its URL. The backend that Kinzo starts has none, since its port may change. */
export const storagePrefix = (backend: string): string =>
  backend === launchSetting('OWN_BACKEND_URL') ? '' : `kept ${backend} `;

/** Separates the user data of different backends in this browser, as if they were on different devices. */
export function openBackendStorage(device: KeyValueStore, prefix: string): KeyValueStore {
  const toStored = (key: string) => (isShared(key) ? key : prefix + key);
  /** Returns the key without its prefix, or an empty list if it belongs to another backend. */
  function fromStored(stored: string): string[] {
    if (isShared(stored)) return [stored];
    const isOwn = prefix ? stored.startsWith(prefix) : !OTHERS_PREFIX.test(stored);
    return isOwn ? [stored.slice(prefix.length)] : [];
  }
  const keys = () => device.keys().flatMap(fromStored);
  return {
    getString: (key) => device.getString(toStored(key)),
    getBoolean: (key) => device.getBoolean(toStored(key)),
    set: (key, value) => device.set(toStored(key), value),
    remove: (key) => device.remove(toStored(key)),
    removeAll() {
      for (const key of keys()) device.remove(toStored(key));
    },
    keys,
    onChange: (listener) =>
      device.onChange((stored) => {
        for (const key of fromStored(stored)) listener(key);
      }),
  };
}
