import { FILE_MISSING, INTERRUPTED, loggableText } from '../downloadErrors';
import type { DownloadRecord } from '../downloadTypes';
import { failedWith, type LiveTransfers } from './liveTransfers';
import type { ManagerServices } from './managerServices';
import { transferId } from './transferRules';

/**
 * A retry names its own reason. One that finds no source leaves the size of what was whole, and one that could not begin
 * has none.
 */
const mayBeSaved = ({ status, bytesDownloaded, totalBytes }: DownloadRecord): boolean =>
  status === 'failed' && bytesDownloaded === totalBytes;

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

  /** Answers whether a film that was missing is there again: its disk was only disconnected. */
  async function bringBack(profileId: string, key: string): Promise<boolean> {
    const missing = () => records.list(profileId).find((record) => record.key === key && mayBeSaved(record));
    const path = missing()?.filePath;
    // It may have been started again meanwhile.
    if (!path || !(await files.exists(path).catch(() => false)) || !missing()) return false;
    records.patch(profileId, key, { status: 'completed', error: undefined, errorCode: undefined });
    notify();
    return true;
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
    for (const { key, status } of records.list(profileId)) {
      await (status === 'completed' ? getExistingDownload(profileId, key) : bringBack(profileId, key));
    }
  }

  return { bringBack, getExistingDownload, adoptTasks, checkFiles };
}
