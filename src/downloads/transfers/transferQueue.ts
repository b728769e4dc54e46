import { downloadFailure } from '#/core/reports/failures';
import type { DownloadTask } from '#/platform/transfers/downloads';
import {
  INTERRUPTED,
  loggableText,
  PLACEHOLDER_MESSAGE,
  redactUrls,
  STALLED,
  START_FAILED,
  START_TIMED_OUT,
  TRANSFER_FAILED,
} from '../downloadErrors';
import type { DownloadRecord, DownloadRequest } from '../downloadTypes';
import { MAX_ACTIVE_DOWNLOADS } from './activeLimit';
import { createDownloadWatchdog } from './downloadWatchdog';
import { deleteQuietly, type ManagerServices } from './managerServices';
import { isPlaceholderTransfer } from './placeholderSize';
import {
  fileUri,
  MIN_FREE_BYTES,
  nextSpeedSample,
  pathFromUri,
  type SpeedSample,
  speedAndEta,
  transferId,
} from './transferRules';

/** A running or paused download. */
interface Transfer {
  profileId: string;
  key: string;
  task: DownloadTask;
  declaredBytes: number | undefined;
  isPaused: boolean;
  sample?: SpeedSample;
}

/** Error codes of the engine: disk full, disk disconnected. */
const NO_SPACE = 1006;
const NO_DEVICE = 1007;

/** Clears the fields that only apply to a running download. */
const IDLE_TRANSFER = {
  speedBps: undefined,
  etaSeconds: undefined,
  waitingForSlot: undefined,
  waitingForConnection: undefined,
} as const;

export const failedWith = (error: string, errorCode?: number): Partial<DownloadRecord> => ({
  ...IDLE_TRANSFER,
  status: 'failed',
  error,
  errorCode,
});

export type TransferQueue = ReturnType<typeof createTransferQueue>;

/** The transfers of all profiles and the queue for their two slots. Writes the engine's reports to the records. */
export function createTransferQueue(services: ManagerServices, notify: () => void) {
  const { engine, files, records, clock, report } = services;
  const live = new Map<string, Transfer>();
  /** Downloads that wait for a slot, oldest first. While the app is closed, the engine starts them. */
  const waiting = new Map<string, Pick<Transfer, 'profileId' | 'key' | 'task'>>();

  function patch({ profileId, key }: Pick<Transfer, 'profileId' | 'key'>, fields: Partial<DownloadRecord>): void {
    records.patch(profileId, key, fields);
    notify();
  }

  const watchdog = createDownloadWatchdog<Transfer>(clock, {
    stalled(transfer, phase) {
      report('download', { type: 'stall', code: phase });
      end(transfer, failedWith(phase === 'prepare' ? START_TIMED_OUT : STALLED));
    },
    flowChanged(transfer, flow) {
      transfer.sample = undefined;
      const stopped = flow === 'moving' ? {} : { speedBps: undefined, etaSeconds: undefined };
      patch(transfer, { ...stopped, waitingForConnection: flow === 'offline' });
    },
  });
  services.watchNetwork(({ isConnected }) => watchdog.setOnline(isConnected));

  const running = () => [...live.values()].filter(({ isPaused }) => !isPaused);
  const hasFreeSlot = () => running().length < MAX_ACTIVE_DOWNLOADS;

  /** Subtracts what the running downloads still need. */
  async function unreservedSpace(): Promise<number> {
    const free = await files.freeSpace();
    return running().reduce((room, { task }) => room - Math.max(0, task.total - task.received), free);
  }

  function forget(transfer: Transfer): void {
    live.delete(transferId(transfer.profileId, transfer.key));
    watchdog.clear(transfer);
    engine.handBack(transfer.task.id);
  }

  function end(transfer: Transfer, outcome: Partial<DownloadRecord>): void {
    // Writes the record before `forget`, after which the engine no longer knows the task's outcome.
    patch(transfer, outcome);
    forget(transfer);
    // If the disk is full, only downloads that fit may start, and if it is disconnected, none. Otherwise all waiting
    // downloads would fail one after the other.
    if (outcome.errorCode === NO_SPACE) void unreservedSpace().then(fillSlots, () => {});
    else if (outcome.errorCode !== NO_DEVICE) fillSlots();
  }

  function failPlaceholder(transfer: Transfer): void {
    transfer.task.stop();
    const file = records.get(transfer.profileId, transfer.key)?.filePath;
    if (file) deleteQuietly(files, file);
    report('download', { type: 'placeholder', code: 'not_cached' });
    end(transfer, { ...failedWith(PLACEHOLDER_MESSAGE), bytesDownloaded: 0 });
  }

  function complete(transfer: Transfer, size: number, location?: string): void {
    if (isPlaceholderTransfer(transfer.declaredBytes, size)) {
      failPlaceholder(transfer);
      return;
    }
    const file = location ? { filePath: fileUri(location) } : {};
    end(transfer, { ...IDLE_TRANSFER, ...file, status: 'completed', bytesDownloaded: size, totalBytes: size });
  }

  function follow(profileId: string, { key, declaredBytes }: DownloadRecord, task: DownloadTask): Transfer {
    const id = transferId(profileId, key);
    const transfer: Transfer = { profileId, key, task, declaredBytes, isPaused: false };
    const isCurrent = () => live.get(id) === transfer;
    live.set(id, transfer);
    task.attach({
      begin(totalBytes) {
        if (!isCurrent()) return;
        watchdog.begin(transfer);
        if (isPlaceholderTransfer(declaredBytes, totalBytes)) failPlaceholder(transfer);
        else if (!transfer.isPaused) patch(transfer, { status: 'downloading', totalBytes });
      },
      offline(isOffline) {
        if (isCurrent()) watchdog.setCutOff(transfer, isOffline);
      },
      progress(bytesDownloaded, totalBytes) {
        // A late report must not undo the pause.
        if (!isCurrent() || transfer.isPaused) return;
        watchdog.progress(transfer, bytesDownloaded);
        transfer.sample = nextSpeedSample(transfer.sample, bytesDownloaded, clock.now());
        patch(transfer, {
          status: 'downloading',
          bytesDownloaded,
          totalBytes,
          ...speedAndEta(transfer.sample, totalBytes),
        });
      },
      done(location, received, total) {
        if (isCurrent()) complete(transfer, total || received, location);
      },
      error(text, code) {
        if (!isCurrent()) return;
        report('download', downloadFailure(text, code));
        console.warn('[downloads] transfer failed:', redactUrls(text), code ?? '');
        end(transfer, failedWith(text || TRANSFER_FAILED, code));
      },
    });
    return transfer;
  }

  /** Returns whether the engine accepted the download. */
  function createTask(request: DownloadRequest, record: DownloadRecord, begin: (task: DownloadTask) => void): boolean {
    const { profileId, key, imdbId, title, subtitle, url, headers = {}, wifiOnly } = request;
    const id = transferId(profileId, key);
    try {
      const task = engine.createTask({
        id,
        url,
        headers,
        path: pathFromUri(record.filePath),
        declaredBytes: record.declaredBytes,
        allowMetered: !wifiOnly,
        allowRoaming: !wifiOnly,
        metadata: { key, title },
        groupId: imdbId,
        groupName: subtitle ? `${title} · ${subtitle}` : title,
      });
      begin(task);
      return true;
    } catch (error) {
      report('download_start', downloadFailure(loggableText(error)));
      console.warn('[downloads] start failed:', loggableText(error));
      const transfer = live.get(id);
      if (transfer) forget(transfer);
      waiting.delete(id);
      patch(request, failedWith(START_FAILED));
      return false;
    }
  }

  /** Starts waiting downloads that fit into `room` bytes. */
  function fillSlots(room = Infinity): void {
    for (const [id, { profileId, key, task }] of waiting) {
      if (!hasFreeSlot()) return;
      const record = records.get(profileId, key);
      if ((record?.declaredBytes ?? MIN_FREE_BYTES) > room) continue;
      waiting.delete(id);
      if (record?.status !== 'queued' || !record.waitingForSlot) continue;
      const transfer = follow(profileId, record, task);
      if (task.state === 'FAILED') {
        // The engine has lost the task. `end` starts the next download.
        end(transfer, failedWith(START_FAILED));
        return;
      }
      patch(transfer, { waitingForSlot: false });
      watchdog.watch(transfer, false);
      task.resume();
    }
  }

  return {
    hasFreeSlot,
    fillSlots,
    launch: (request: DownloadRequest, record: DownloadRecord): boolean =>
      createTask(request, record, (task) => {
        watchdog.watch(follow(request.profileId, record, task), false);
        task.start();
      }),
    enqueue: (request: DownloadRequest, record: DownloadRecord): boolean =>
      createTask(request, record, (task) => {
        const { profileId, key } = request;
        waiting.set(transferId(profileId, key), { profileId, key, task });
        task.hold();
      }),

    /** Whether the download is running, paused or waiting for a slot. */
    has: (profileId: string, key: string) =>
      live.has(transferId(profileId, key)) || waiting.has(transferId(profileId, key)),
    followsTask: (taskId: string) => [...live.values()].some(({ task }) => task.id === taskId),

    /** Cancels the transfer. The caller updates its record and fills its slot. */
    drop(profileId: string, key: string): void {
      const id = transferId(profileId, key);
      const held = waiting.get(id)?.task;
      waiting.delete(id);
      held?.stop();
      if (held) engine.handBack(held.id);
      const transfer = live.get(id);
      if (!transfer) return;
      transfer.task.stop();
      forget(transfer);
    },

    pause(profileId: string, key: string): void {
      const transfer = live.get(transferId(profileId, key));
      if (!transfer) return;
      transfer.task.pause();
      Object.assign(transfer, { isPaused: true, sample: undefined });
      watchdog.clear(transfer);
      patch(transfer, { ...IDLE_TRANSFER, status: 'paused' });
      fillSlots();
    },

    /** Resumes at once, even if both slots are taken. */
    resume(profileId: string, key: string): void {
      if (records.get(profileId, key)?.status !== 'paused') return;
      const transfer = live.get(transferId(profileId, key));
      if (!transfer) {
        // The engine has lost the task.
        patch({ profileId, key }, failedWith(INTERRUPTED));
        return;
      }
      transfer.isPaused = false;
      transfer.task.resume();
      watchdog.watch(transfer, true);
      patch(transfer, { status: 'downloading' });
    },

    /** Follows a task that was started in an earlier run of the app. */
    adopt(profileId: string, record: DownloadRecord, task: DownloadTask): void {
      const { state, received, total } = task;
      if (record.waitingForSlot && state === 'PAUSED') {
        waiting.set(transferId(profileId, record.key), { profileId, key: record.key, task });
        return;
      }
      const transfer = follow(profileId, record, task);
      if (state === 'DONE') complete(transfer, total || received);
      else if (state === 'FAILED' || state === 'STOPPED') {
        end(transfer, failedWith(task.failure?.text || INTERRUPTED, task.failure?.code));
      } else {
        transfer.isPaused = state === 'PAUSED';
        if (!transfer.isPaused) watchdog.watch(transfer, state !== 'PENDING');
        watchdog.progress(transfer, received);
        const status = transfer.isPaused ? 'paused' : 'downloading';
        patch(transfer, { ...IDLE_TRANSFER, status, bytesDownloaded: received, totalBytes: total });
      }
    },
  };
}
