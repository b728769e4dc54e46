import { FILE_MISSING, INTERRUPTED, loggableText } from '../downloadErrors';
import type { DownloadRecord } from '../downloadTypes';
import { failedWith, type LiveTransfers } from './liveTransfers';
import type { ManagerServices } from './managerServices';
import { transferId } from './transferRules';

/** Brings the records back in line with the engine and the disk, which both go on without the app. */
export function createDownloadRecovery(
  { engine, files, records }: ManagerServices,
  transfers: LiveTransfers,
  notify: () => void,
) {
  function fail(profileId: string, key: string, error: string): void {
    records.patch(profileId, key, failedWith(error));
    notify();
  }

  /** The disk with its file was only disconnected. It may have been started again meanwhile. */
  function bringBack(profileId: string, key: string): void {
    if (records.get(profileId, key)?.error !== FILE_MISSING) return;
    records.patch(profileId, key, { status: 'completed', error: undefined });
    notify();
  }

  /** A file that is gone fails its record; one that can't be asked about leaves it as it is. */
  async function getExistingDownload(profileId: string, key: string): Promise<DownloadRecord | null> {
    const record = records.get(profileId, key);
    if (record?.status !== 'completed' || !record.filePath) return null;
    try {
      if (await files.exists(record.filePath)) return record;
      if (records.get(profileId, key)?.status === 'completed') fail(profileId, key, FILE_MISSING);
    } catch (error) {
      console.warn('[downloads] probe failed, ignoring local copy:', loggableText(error));
    }
    return null;
  }

  async function adoptTasks(profileId: string): Promise<void> {
    // What this run follows already is known better than the engine's list will say.
    const unfollowed = records.list(profileId).filter(({ key }) => !transfers.has(profileId, key));
    // An engine that can't tell has nothing that could be followed.
    const tasks = await engine.listTasks().catch(() => []);
    const taskOf = (id: string) => tasks.find((task) => task.id === id && !transfers.followsTask(id));
    for (const record of unfollowed) {
      const { key, status } = record;
      // A task that is named by the bare key could be any profile's, so it never takes a saved file's place.
      const task = taskOf(transferId(profileId, key)) ?? (status === 'completed' ? undefined : taskOf(key));
      if (task) transfers.adopt(profileId, record, task);
      else if (status === 'queued' || status === 'downloading') fail(profileId, key, INTERRUPTED);
    }
    transfers.fillSlots();
  }

  async function checkFiles(profileId: string): Promise<void> {
    for (const { key, status, error, filePath } of records.list(profileId)) {
      if (status === 'completed') await getExistingDownload(profileId, key);
      else if (error === FILE_MISSING && (await files.exists(filePath).catch(() => false))) bringBack(profileId, key);
    }
  }

  return { getExistingDownload, adoptTasks, checkFiles };
}
