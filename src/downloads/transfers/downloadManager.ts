import { isoTime } from '#/core/values/times';
import { createListeners } from '#/platform/subscription';
import { INTERRUPTED } from '../downloadErrors';
import { type RetryOperations, runRetry } from '../downloadRetry';
import { type DownloadRecord, type DownloadRequest, type DownloadStartResult, downloadInfo } from '../downloadTypes';
import { createDownloadRecovery } from './downloadRecovery';
import { deleteQuietly, type ManagerServices } from './managerServices';
import { createOfflineTitleData } from './offlineTitleData';
import { createTransferQueue, failedWith } from './transferQueue';
import { downloadsFolder, MIN_FREE_BYTES, targetFile } from './transferRules';

export type DownloadManager = ReturnType<typeof createDownloadManager>;

/** Starts, pauses and removes the downloads of all profiles, and notifies subscribers of every change. */
export function createDownloadManager(services: ManagerServices) {
  const { engine, files, records, clock } = services;
  const changed = createListeners<[]>('downloads');
  const notify = changed.emit;
  const transfers = createTransferQueue(services, notify);
  const recovery = createDownloadRecovery(services, transfers, notify);
  const titles = createOfflineTitleData(services, notify);
  const folder = downloadsFolder(engine.documentsFolder);

  // Operations run one at a time, since each awaits something between reading a record and writing it.
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  }

  async function prepareFolder(): Promise<void> {
    try {
      await files.makeFolder(folder);
      // Keeps the folder out of media galleries.
      const marker = `${folder}/.nomedia`;
      if (!(await files.exists(marker))) await files.writeText(marker, '');
    } catch {
      // If the folder isn't writable, the transfer fails and reports it.
    }
  }

  function newRecord(request: DownloadRequest): DownloadRecord {
    const all = records.list(request.profileId);
    const ownFile = all.find(({ key }) => key === request.key)?.filePath;
    // Checks all profiles, since a download that was moved to another profile keeps its file in the old one's folder.
    const everyProfiles = records.listEveryProfile();
    const othersFiles = everyProfiles.flatMap(({ filePath }) => (filePath === ownFile ? [] : [filePath]));
    const judged = everyProfiles.find(({ imdbId, isForKids }) => imdbId === request.imdbId && isForKids != null);
    const now = isoTime(clock.now());
    return {
      ...downloadInfo(request),
      posterPath: everyProfiles.find(({ imdbId, posterPath }) => imdbId === request.imdbId && posterPath)?.posterPath,
      isForKids: judged?.isForKids ?? request.isForKids ?? null,
      status: 'queued',
      waitingForSlot: !transfers.hasFreeSlot() || undefined,
      filePath: targetFile(folder, request, othersFiles),
      fileExt: request.ext?.toLowerCase() || 'mp4',
      bytesDownloaded: 0,
      totalBytes: 0,
      createdAt: now,
      updatedAt: now,
    };
  }

  async function start(request: DownloadRequest): Promise<DownloadStartResult> {
    const { profileId, key, sourceId } = request;
    const existing = records.get(profileId, key);
    const isRestartable =
      existing?.status === 'failed' ||
      (existing?.status === 'paused' && (request.replace || !transfers.has(profileId, key)));
    if (existing && !isRestartable) {
      if (existing.isForKids == null && request.isForKids) {
        records.upsert(profileId, { ...existing, isForKids: true });
        notify();
      }
      const isSameSource = !existing.sourceId || !sourceId || existing.sourceId === sourceId;
      return isSameSource ? 'already-this-source' : 'exists-other-source';
    }

    services.requestNotificationPermission();
    // 0 if the free space is unknown: then the download is tried.
    const free = await files.freeSpace().catch(() => 0);
    // Checked after a request, which notices a stopped companion. The transfer would fail at once.
    if (!services.isCompanionOnline()) return 'unavailable';
    if (free > 0 && free < MIN_FREE_BYTES) return 'no-space';
    await prepareFolder();
    if (existing) transfers.drop(profileId, key);
    const record = newRecord(request);
    // Deletes the old partial file, unless the new download has the same path: the engine can then resume it.
    if (existing && existing.filePath !== record.filePath) await deleteQuietly(files, existing.filePath);
    records.upsert(profileId, record);
    notify();
    titles.prepare(request);
    if (!record.waitingForSlot) return transfers.launch(request, record) ? 'started' : 'unavailable';
    return transfers.enqueue(request, record) ? 'queued' : 'unavailable';
  }

  /**
   * Deletes a download's file. Returns false if the file still exists, so that its record stays. While its disk is
   * disconnected, the file is assumed to exist if any bytes were received.
   */
  async function deleteFile({ filePath, bytesDownloaded }: DownloadRecord): Promise<boolean> {
    const isRefused = await files.delete(filePath).then(
      () => false,
      () => true,
    );
    return !isRefused || !(await files.isLeft(filePath).catch(() => bytesDownloaded > 0));
  }

  /** Also finishes deletions that were interrupted by closing the page. Returns whether all were deleted. */
  async function remove(profileId: string, keys: readonly string[]): Promise<boolean> {
    // Stops all before the first `await`, so that none of them starts in a slot that another one frees.
    for (const key of keys) transfers.drop(profileId, key);
    const unwanted = records.list(profileId).filter(({ key, isBeingDeleted }) => isBeingDeleted || keys.includes(key));
    for (const { key } of unwanted) records.patch(profileId, key, { isBeingDeleted: true });
    let isAllGone = true;
    for (const record of unwanted) {
      const { key, status } = record;
      if (await deleteFile(record)) records.remove(profileId, key);
      else {
        isAllGone = false;
        const stopped = status !== 'completed' && status !== 'failed' && failedWith(INTERRUPTED);
        records.patch(profileId, key, { isBeingDeleted: undefined, ...stopped });
      }
    }
    for (const path of new Set(unwanted.map(({ posterPath }) => posterPath))) if (path) await titles.releaseArt(path);
    notify();
    transfers.fillSlots();
    return isAllGone;
  }

  /** Moves the records, not the files. Transfers belong to a profile, so an unfinished download has to be retried. */
  async function move(from: string, to: string): Promise<void> {
    for (const record of records.list(from)) {
      if (records.get(to, record.key)) continue;
      const isAtRest = record.status === 'completed' || record.status === 'failed';
      transfers.drop(from, record.key);
      records.upsert(to, isAtRest ? record : { ...record, ...failedWith(INTERRUPTED) });
      records.remove(from, record.key);
    }
    notify();
    transfers.fillSlots();
  }

  /** Does nothing if the download is completed or has been restarted. */
  function markDownloadFailed(profileId: string, key: string, error: string): void {
    if (records.get(profileId, key)?.status === 'completed' || transfers.has(profileId, key)) return;
    records.patch(profileId, key, failedWith(error));
    notify();
  }

  async function retryDownload(
    profileId: string,
    key: string,
    { wifiOnly, queryStreams }: { wifiOnly: boolean } & Pick<RetryOperations, 'queryStreams'>,
  ): Promise<DownloadStartResult> {
    const record = records.get(profileId, key);
    if (!record) return 'unavailable';
    if (await recovery.bringBack(profileId, key)) return 'started';
    return runRetry(record, {
      queryStreams,
      start: (failed, source) =>
        inTurn(async () => {
          // The download was deleted during the query.
          if (!records.get(profileId, key)) return 'unavailable';
          return start({
            ...downloadInfo(failed),
            ...source,
            profileId,
            ext: failed.fileExt,
            wifiOnly,
            replace: true,
          });
        }),
      markFailed: (_key, reason) => markDownloadFailed(profileId, key, reason),
    });
  }

  void inTurn(recovery.adoptTasks);
  return {
    startDownload: (request: DownloadRequest) => inTurn(() => start(request)),
    pauseDownload: (profileId: string, key: string) => inTurn(async () => transfers.pause(profileId, key)),
    resumeDownload: (profileId: string, key: string) => inTurn(async () => transfers.resume(profileId, key)),
    removeDownloads: (profileId: string, keys: readonly string[]) => inTurn(() => remove(profileId, keys)),
    moveDownloads: (from: string, to: string) => inTurn(() => move(from, to)),
    retryDownload,
    getExistingDownload: recovery.getExistingDownload,
    async reconcileDownloads(profileId: string): Promise<void> {
      await inTurn(() => remove(profileId, []));
      await recovery.checkFiles(profileId);
      await titles.complete(profileId);
    },
    completeTitles: titles.complete,
    subscribeDownloads: changed.add,
  };
}
