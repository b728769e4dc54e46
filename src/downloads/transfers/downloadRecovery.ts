import type { DownloadTask } from '#/platform/transfers/downloads';
import { FILE_MISSING, INTERRUPTED, loggableText } from '../downloadErrors';
import type { DownloadRecord } from '../downloadTypes';
import type { ManagerServices } from './managerServices';
import { failedWith, type TransferQueue } from './transferQueue';
import { transferId } from './transferRules';

/**
 * Whether the file of a failed download may be complete. The record's `error` doesn't tell, since a failed retry
 * overwrites it.
 */
const mayBeSaved = ({ status, bytesDownloaded, totalBytes }: DownloadRecord): boolean =>
  status === 'failed' && bytesDownloaded === totalBytes;

/** Updates the records from the engine and the disk, which may have changed while the app was closed. */
export function createDownloadRecovery(
  { engine, files, records }: ManagerServices,
  transfers: TransferQueue,
  notify: () => void,
) {
  function fail(profileId: string, key: string, error: string): void {
    records.patch(profileId, key, failedWith(error));
    notify();
  }

  /** Restores a completed download if its file is back, because its disk was reconnected. Returns whether it did. */
  async function bringBack(profileId: string, key: string): Promise<boolean> {
    const missing = () => records.list(profileId).find((record) => record.key === key && mayBeSaved(record));
    const path = missing()?.filePath;
    // The download may have been restarted during the check.
    if (!path || !(await files.exists(path).catch(() => false)) || !missing()) return false;
    records.patch(profileId, key, { status: 'completed', error: undefined, errorCode: undefined });
    notify();
    return true;
  }

  /** Marks the record as failed if its file is missing, but not if the check itself fails. */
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

  /** Follows the transfers of all profiles, which share the two slots. While the app is open, the engine starts none. */
  async function adoptTasks(): Promise<void> {
    // If the engine can't list its tasks, there is none to follow.
    const tasks = await engine.listTasks().catch(() => []);
    for (const profileId of records.profiles()) adoptTasksOf(profileId, tasks);
    transfers.fillSlots();
  }

  function adoptTasksOf(profileId: string, tasks: readonly DownloadTask[]): void {
    // Skips downloads that are already followed: their records are more up to date than the engine's list.
    const unfollowed = records.list(profileId).filter(({ key }) => !transfers.has(profileId, key));
    const taskOf = (id: string) => tasks.find((task) => task.id === id && !transfers.followsTask(id));
    for (const record of unfollowed) {
      const { key, status } = record;
      // Earlier versions used only the key as the task's id. Such a task may belong to another profile, so it must not
      // replace a completed download.
      const task = taskOf(transferId(profileId, key)) ?? (status === 'completed' ? undefined : taskOf(key));
      if (task) transfers.adopt(profileId, record, task);
      else if (status === 'queued' || status === 'downloading') fail(profileId, key, INTERRUPTED);
    }
  }

  async function checkFiles(profileId: string): Promise<void> {
    for (const { key, status } of records.list(profileId)) {
      await (status === 'completed' ? getExistingDownload(profileId, key) : bringBack(profileId, key));
    }
  }

  return { bringBack, getExistingDownload, adoptTasks, checkFiles };
}
