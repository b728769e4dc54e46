import { hashIfUrl } from '#/addons/streams/sourceIdentity';
import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord, isRecord } from '#/core/values/records';
import { isoTime } from '#/core/values/times';
import type { DownloadRecord } from './downloadTypes';

const KEY_PREFIX = 'downloads_';
const LEFT_KEY = 'kinzo.downloads.left';

export type DownloadStore = ReturnType<typeof createDownloadStore>;

/** Stores one list of downloads for each profile. The lists, like the files, remain after sign-out. */
export function createDownloadStore(storage: KeyValueStorage, clock: Pick<Clock, 'now'>) {
  function read(storageKey: string): DownloadRecord[] {
    const stored = storage.getJSON<DownloadRecord[]>(storageKey);
    return Array.isArray(stored) ? stored.filter((record) => isRecord(record)) : [];
  }
  const list = (profileId: string) => read(KEY_PREFIX + profileId);
  const write = (profileId: string, records: DownloadRecord[]) => storage.setJSON(KEY_PREFIX + profileId, records);

  const storedLists = () => storage.getAllKeys().filter((key) => key.startsWith(KEY_PREFIX));

  /** Hashes URLs in `sourceId`, which earlier versions stored unchanged. */
  function forgetAddresses(): void {
    for (const key of storedLists()) {
      const records = read(key);
      const clean = records.map((record) => ({
        ...record,
        sourceId: record.sourceId && hashIfUrl(record.sourceId),
      }));
      if (clean.some(({ sourceId }, index) => sourceId !== records[index]?.sourceId)) storage.setJSON(key, clean);
    }
  }
  forgetAddresses();

  return {
    list,
    get: (profileId: string, key: string) => list(profileId).find((record) => record.key === key),

    upsert(profileId: string, record: DownloadRecord): void {
      const records = list(profileId);
      const index = records.findIndex(({ key }) => key === record.key);
      records[index < 0 ? records.length : index] = record;
      write(profileId, records);
    },

    /** Changes fields of a record, if it exists. The value undefined removes a field. */
    patch(profileId: string, key: string, fields: Partial<DownloadRecord>): void {
      const records = list(profileId);
      const record = records.find((other) => other.key === key);
      if (!record) return;
      Object.assign(record, fields, { updatedAt: isoTime(clock.now()) });
      write(profileId, records);
    },

    noteSavedByAdult(profileId: string): void {
      const records = list(profileId);
      if (records.every(({ isForKids }) => isForKids !== undefined)) return;
      write(
        profileId,
        records.map((record) => ({ ...record, isForKids: record.isForKids ?? null })),
      );
    },

    remove(profileId: string, key: string): void {
      write(
        profileId,
        list(profileId).filter((record) => record.key !== key),
      );
    },

    /**
     * Former profiles whose downloads still have to be moved, each with the profile that gets them, or null to delete
     * them.
     */
    left: () => Object.entries(asRecord(storage.getJSON(LEFT_KEY)) as Record<string, string | null>),
    noteLeft: (profileId: string, heir: string | null) =>
      storage.setJSON(LEFT_KEY, { ...asRecord(storage.getJSON(LEFT_KEY)), [profileId]: heir }),
    forgetLeft(profileId: string): void {
      const { [profileId]: _done, ...others } = asRecord(storage.getJSON(LEFT_KEY));
      if (Object.keys(others).length > 0) storage.setJSON(LEFT_KEY, others);
      else storage.removeItem(LEFT_KEY);
    },

    profiles: () => storedLists().map((key) => key.slice(KEY_PREFIX.length)),
    listEveryProfile: (): DownloadRecord[] => storedLists().flatMap(read),
  };
}
