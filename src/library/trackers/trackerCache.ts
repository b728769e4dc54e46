import type { KeyValueStorage } from '#/core/storage';
import type { TrackerId } from './trackerRegistry';
import type { TrackerLibrary, TrackerPlayback } from './trackerServices';

/** A profile's last tracker data, shown until new data has loaded. */
interface TrackerCacheEntry {
  v: 1;
  library: TrackerLibrary | null;
  playbacks: readonly TrackerPlayback[] | null;
}

type Store = Pick<KeyValueStorage, 'getItem' | 'setItem' | 'getJSON' | 'setJSON' | 'removeItem'>;
type ProfileId = string | null | undefined;

export const AUTO_SYNC_MS = 15 * 60 * 1000;

const trackerCacheKey = (id: TrackerId, profileId: string): string => `${id}.libraryCache.${profileId}`;

export function readTrackerCache(store: Store, id: TrackerId, profileId: ProfileId): TrackerCacheEntry | null {
  const entry = profileId ? store.getJSON<Partial<TrackerCacheEntry>>(trackerCacheKey(id, profileId)) : null;
  const { v, library = null, playbacks } = entry ?? {};
  if (v !== 1 || (library && library.connected !== true)) return null;
  return { v, library, playbacks: Array.isArray(playbacks) ? playbacks : null };
}

export function clearTrackerCache(store: Store, id: TrackerId, profileId: ProfileId): void {
  if (profileId) store.removeItem(trackerCacheKey(id, profileId));
}

/** Merges `patch` into the cache, or deletes the cache if the account is no longer linked. */
export function writeTrackerCache(
  store: Store,
  id: TrackerId,
  profileId: ProfileId,
  patch: Partial<Omit<TrackerCacheEntry, 'v'>>,
): void {
  if (!profileId) return;
  if (patch.library && patch.library.connected !== true) {
    clearTrackerCache(store, id, profileId);
    return;
  }
  const held = readTrackerCache(store, id, profileId) ?? { v: 1, library: null, playbacks: null };
  store.setJSON(trackerCacheKey(id, profileId), { ...held, ...patch });
}

/** Allows one automatic sync every AUTO_SYNC_MS, also across restarts, and stores its time. */
export function autoSyncAllowed(store: Store, id: TrackerId, profileId: string, now: number): boolean {
  const key = `${id}.lastAutoSyncAt.${profileId}`;
  const before = Number.parseInt(store.getItem(key) ?? '0', 10);
  // A time far in the future counts as old too: the clock was set back.
  if (Math.abs(now - before) < AUTO_SYNC_MS) return false;
  store.setItem(key, String(now));
  return true;
}
