import type { AddonMeta } from '#/addons/addonTypes';
import { systemClock } from '#/core/clock';
import type { NetworkState } from '#/core/network';
import { createStorage } from '#/core/storage';
import { createDownloadStore } from '#/downloads/downloadStore';
import type { DownloadRequest } from '#/downloads/downloadTypes';
import { createDownloadManager } from '#/downloads/transfers/downloadManager';
import { fileUri } from '#/downloads/transfers/transferRules';
import { createMemoryStore } from '#/platform/storage/store';
import type {
  DownloadHandlers,
  DownloadState,
  DownloadTask,
  DownloadTaskOptions,
} from '#/platform/transfers/downloads';

interface TestTask extends DownloadTask {
  options: DownloadTaskOptions;
  state: DownloadState;
  received: number;
  total: number;
  /** The manager's handlers. Tests call them to simulate the engine's events. */
  report: DownloadHandlers;
}

function createTask(options: DownloadTaskOptions): TestTask {
  const become = (state: DownloadState) => () => void Object.assign(task, { state });
  const task = {
    id: options.id,
    metadata: options.metadata,
    options,
    state: 'PENDING',
    received: 0,
    total: 0,
    start() {},
    hold: become('PAUSED'),
    pause: become('PAUSED'),
    resume: become('RUNNING'),
    stop: become('STOPPED'),
    attach: (report: DownloadHandlers) => void Object.assign(task, { report }),
  } as TestTask;
  return task;
}

export function testRequest(imdbId: string, more: Partial<DownloadRequest> = {}): DownloadRequest {
  const source = { url: `https://host.test/${imdbId}?token=secret`, sourceId: 'one', streamName: 'One' };
  return { profileId: 'ann', key: `${imdbId}::`, imdbId, type: 'movie', title: imdbId, ...source, ...more };
}

/** A simulated device whose storage, disk and download engine survive app restarts. Requires fake timers. */
export function createTestDevice() {
  const clock = { ...systemClock, now: () => Date.now() };
  const storage = createStorage(createMemoryStore());
  const records = createDownloadStore(storage, clock);
  const tasks = new Map<string, TestTask>();
  const disk = new Set<string>();
  const reports: string[] = [];
  /** Series whose list of episodes was stored. */
  const episodeLists: string[] = [];
  const testControls = {
    free: 0,
    hasPicture: (_address: string) => true,
    canProbe: true,
    canDelete: true,
    isClosed: false,
    titles: new Map<string, AddonMeta>(),
  };
  const exists = async (path: string) => {
    if (!testControls.canProbe) throw new Error('away');
    return disk.has(fileUri(path));
  };
  let emitNetwork = (_state: NetworkState) => {};

  const runApp = () =>
    createDownloadManager({
      records,
      clock,
      engine: {
        documentsFolder: '/documents',
        configure() {},
        createTask: (options) => tasks.set(options.id, createTask(options)).get(options.id)!,
        listTasks: async () => [...tasks.values()],
        handBack: (id) => void tasks.delete(id),
      },
      files: {
        exists,
        isLeft: async (path) => (await exists(path)) || exists(`${path}.part`),
        makeFolder: async () => {},
        writeText: async () => {},
        async delete(path) {
          if (!testControls.canDelete) throw new Error('EACCES');
          disk.delete(fileUri(path));
          // A closed page never gets the result.
          if (testControls.isClosed) await new Promise(() => {});
        },
        async fetch(address, path) {
          disk.add(fileUri(path));
          return testControls.hasPicture(address) ? 200 : 404;
        },
        freeSpace: async () => testControls.free,
      },
      isCompanionOnline: () => true,
      watchNetwork(listener) {
        emitNetwork = listener;
      },
      posterSources: ({ poster }) => ({ uri: poster, fallbackUri: poster && `${poster}?second` }),
      getMetadata: async (type, id) => testControls.titles.get(`${type}/${id}`) ?? null,
      storeEpisodes: async (imdbId) => void episodeLists.push(imdbId),
      requestNotificationPermission() {},
      report: (stage, failure) => reports.push(`${stage} ${failure?.type} ${failure?.code}`),
    });

  const task = (imdbId: string, profileId = 'ann') => tasks.get(`${profileId}/${imdbId}::`)!;
  return {
    storage,
    records,
    tasks,
    disk,
    reports,
    episodeLists,
    testControls,
    runApp,
    task,
    record: (imdbId: string, profileId = 'ann') => records.get(profileId, `${imdbId}::`)!,
    /** Each record's status, or its error if it failed. */
    states: (profileId = 'ann') =>
      records
        .list(profileId)
        .map(({ status, error, waitingForSlot }) => (waitingForSlot ? 'waiting' : (error ?? status))),
    finish(finished: TestTask, size = 1000): void {
      disk.add(fileUri(finished.options.path));
      finished.report.done(finished.options.path, size, size);
    },
    setConnected: (isConnected: boolean) => emitNetwork({ isConnected, isWifi: isConnected }),
  };
}
