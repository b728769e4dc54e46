import { fetchCompanion } from '#/platform/launch';
import { keyValueStore } from '#/platform/storage/store';
import { untilResponse } from '#/platform/untilResponse';
import {
  DOWNLOADS_PATH,
  type TransferCommand,
  type TransferReport,
  type TransferRequest,
} from '../../../device/downloads/wire';
import { followTransfer } from './transferReports';

export interface DownloadTaskOptions {
  /** A new task replaces an older one with the same id. */
  id: string;
  url: string;
  headers?: Record<string, string>;
  /** Path of the file to write, inside `documentsFolder`. */
  path: string;
  /** The file's size according to its source, if stated. */
  declaredBytes?: number;
  /** Ignored on computers, which can't tell whether their network is metered. */
  allowMetered: boolean;
  allowRoaming: boolean;
  /** Kept with the task over restarts. */
  metadata: Record<string, string>;
  /** Downloads of a group share one notification, titled `groupName`. */
  groupId: string;
  groupName: string;
}

export interface DownloadHandlers {
  begin(expectedBytes: number): void;
  /**
   * There is no internet access although the device seems online, or the companion can't be reached. The download waits
   * until that is over.
   */
  offline(isOffline: boolean): void;
  progress(received: number, total: number): void;
  done(location: string, received: number, total: number): void;
  /** `code` is an HTTP status or one of `TRANSFER_CODES`. */
  error(text: string, code?: number): void;
}

/** "PENDING" until the host has responded. */
export type DownloadState = TransferReport['state'] | 'STOPPED';

export interface DownloadTask {
  readonly id: string;
  readonly metadata: Record<string, string>;
  readonly state: DownloadState;
  readonly received: number;
  /** 0 while unknown. */
  readonly total: number;
  /** Why it failed while the app was closed. */
  readonly failure?: TransferReport['failure'];
  /** Replaces the previous handlers. Tasks from `listTasks` send events too, unless they have ended. */
  attach(handlers: DownloadHandlers): void;
  start(): void;
  /**
   * Call this in place of `start` to queue the task. It waits for `resume`, even if the app is restarted. While the app
   * is closed, the engine starts the next one whenever another ends, unless the network or the disk has failed.
   */
  hold(): void;
  pause(): void;
  resume(): void;
  /** Ends the task and deletes its partial file. */
  stop(): void;
}

interface DownloadSettings {
  progressEveryMs: number;
  /** URL that returns JSON if the internet can be reached. */
  networkCheck?: string;
  logging: boolean;
  notifications: {
    grouped: boolean;
    title: string;
    preparing: string;
    /** With "{progress}" in place of the percentage. */
    transferring: string;
    paused: string;
    finished: string;
    /** Whether a notification may show the download's name, which anybody near the device can read. */
    mayName(metadata: Record<string, string>): boolean;
    groupTitle: string;
    groupSummary(count: number): string;
  } | null;
}

export interface DownloadEngine {
  documentsFolder: string;
  configure(settings: DownloadSettings): void;
  createTask(options: DownloadTaskOptions): DownloadTask;
  /** All tasks that were not passed to `handBack`, including those of earlier runs. */
  listTasks(): Promise<DownloadTask[]>;
  /**
   * Ends the task if it is still running, and removes it from the engine. A new task with the same id continues its
   * file.
   */
  handBack(id: string): void;
}

const FOLDER_KEY = 'kinzo.downloads.folder';

/** Browsers on the same computer share a companion, so each one has its own folder. */
function findOwnFolder(): string {
  const stored = keyValueStore.getString(FOLDER_KEY);
  if (stored) return stored;
  const made = `${DOWNLOADS_PATH}/${crypto.randomUUID().slice(0, 8)}`;
  keyValueStore.set(FOLDER_KEY, made);
  return made;
}

const ownFolder = findOwnFolder();
/**
 * Whether a task belongs to another browser. The companion's task ids start with the folder of the task's browser,
 * except for tasks that an older version started.
 */
const isOthers = (id: string) => id.startsWith(`${DOWNLOADS_PATH}/`) && !id.startsWith(`${ownFolder}/`);
const plainId = (id: string) => id.replace(`${ownFolder}/`, '');

let settings: DownloadSettings | null = null;
/** Functions that remove a task from the companion, by task id. */
const forgetting = new Map<string, () => void>();

async function ask<Result>(path: string, request: object = {}): Promise<Result> {
  const { response, done } = await fetchCompanion(`/downloads/${path}`, { body: JSON.stringify(request) });
  const reply = await response.json().finally(done);
  if (!response.ok) throw Object.assign(new Error(reply.text), { code: reply.code });
  return reply;
}

/** Sends commands for one transfer in order, and retries while the companion can't be reached. */
function createCommandQueue(id: string, ticket: string) {
  let queue: Promise<unknown> = Promise.resolve();
  async function deliver(command: TransferCommand['command']): Promise<void> {
    const body = JSON.stringify({ id, ticket, command } satisfies TransferCommand);
    await untilResponse(async () => {
      const { response, done } = await fetchCompanion('/downloads/command', { body });
      await response.arrayBuffer().finally(done);
    });
  }
  return {
    after: (first: Promise<unknown>) => {
      queue = first;
    },
    send(command: TransferCommand['command']) {
      queue = queue.then(() => deliver(command));
    },
  };
}

/** `transfer` is the request for a new task, or the companion's report of one from before the app was restarted. */
function makeTask(transfer: TransferRequest | TransferReport): DownloadTask {
  const { id, ticket, path, notes } = transfer;
  const isNew = 'url' in transfer;
  let state: DownloadState = isNew ? 'PENDING' : transfer.state;
  let received = isNew ? 0 : transfer.received;
  let total = isNew ? 0 : transfer.total;
  let handlers: DownloadHandlers | null = null;
  let hasBegun = false;
  let isOffline = false;
  let unfollow = () => {};
  const commands = createCommandQueue(id, ticket);
  forgetting.set(plainId(id), () => {
    unfollow();
    commands.send('forget');
  });

  const hasEnded = () => state === 'DONE' || state === 'FAILED' || state === 'STOPPED';

  function onReport(report: TransferReport): void {
    // Ignores reports sent before the companion received the last `pause` or `resume`.
    const isOutdated =
      state === 'PAUSED' ? report.state === 'RUNNING' || report.state === 'PENDING' : report.state === 'PAUSED';
    if (hasEnded() || isOutdated) return;
    const hasGrown = report.received > received;
    ({ state, received, total } = report);
    // The first report of a short transfer may say that it has ended. `begin` is called all the same.
    if (!hasBegun && (state === 'RUNNING' || state === 'DONE' || (state === 'FAILED' && total > 0))) {
      hasBegun = true;
      handlers?.begin(total);
      // The `begin` handler may have stopped the task.
      if (state === ('STOPPED' as DownloadState)) return;
    }
    if (state === 'RUNNING' && hasGrown) handlers?.progress(received, total);
    // After `progress`, since those bytes arrived before the connection was lost.
    if (isOffline !== Boolean(report.isOffline)) {
      isOffline = !isOffline;
      handlers?.offline(isOffline);
    }
    if (!hasEnded()) return;
    unfollow();
    if (state === 'DONE') {
      handlers?.done(path, received, total);
      if (state === 'DONE') announceEnd(id, notes);
    } else handlers?.error(report.failure?.text ?? '', report.failure?.code);
  }

  function follow(): void {
    unfollow();
    unfollow = followTransfer(ticket, settings?.progressEveryMs, (report) => {
      // The companion can't be reached. The transfer continues when it is back, so this isn't a failure.
      if (state !== 'STOPPED') onReport(report ?? { id, ticket, path, notes, state, received, total, isOffline: true });
    });
  }

  function send(isHeld: boolean): void {
    follow();
    const sent = ask('order', { ...transfer, isHeld }).catch(({ message, code }: Error & { code?: number }) => {
      onReport({ id, ticket, path, notes, received, total, state: 'FAILED', failure: { text: message, code } });
    });
    commands.after(sent);
  }

  return {
    id: plainId(id),
    metadata: notes,
    failure: isNew ? undefined : transfer.failure,
    get state() {
      return state;
    },
    get received() {
      return received;
    },
    get total() {
      return total;
    },
    attach(to) {
      handlers = to;
      if (!isNew && !hasEnded()) follow();
    },
    start: () => send(false),
    hold() {
      state = 'PAUSED';
      send(true);
    },
    pause() {
      if (hasEnded()) return;
      state = 'PAUSED';
      commands.send('pause');
    },
    resume() {
      if (state !== 'PAUSED') return;
      isOffline = false;
      state = 'RUNNING';
      commands.send('resume');
    },
    stop() {
      unfollow();
      state = 'STOPPED';
      commands.send('stop');
    },
  };
}

function announceEnd(id: string, notes: Record<string, string>): void {
  const texts = settings?.notifications;
  if (!texts || !document.hidden || Notification.permission !== 'granted') return;
  const name = texts.mayName(notes) ? notes.groupName : undefined;
  new Notification(name ?? texts.title, { body: texts.finished, tag: id });
}

/**
 * Downloads through the companion. They continue while the page is closed, and after a restart of the page or the
 * companion.
 */
export const downloadEngine: DownloadEngine = {
  documentsFolder: ownFolder,
  configure(wanted) {
    settings = wanted;
  },
  createTask({ id, url, headers = {}, path, declaredBytes, metadata, groupName }) {
    return makeTask({
      id: `${ownFolder}/${id}`,
      ticket: crypto.randomUUID(),
      url,
      headers,
      path,
      declaredBytes,
      notes: { ...metadata, groupName },
      networkCheck: settings?.networkCheck,
    });
  },
  async listTasks() {
    const reports = await ask<TransferReport[]>('list');
    return reports.filter(({ id }) => !isOthers(id)).map((report) => makeTask(report));
  },
  handBack(id) {
    forgetting.get(id)?.();
    forgetting.delete(id);
  },
};

export async function requestNotifications(): Promise<void> {
  if (Notification.permission === 'default') await Notification.requestPermission();
}
