import { askDevice } from '#/platform/launch';
import { keyValueStore } from '#/platform/storage/store';
import { untilResponse } from '#/platform/untilResponse';
import {
  DOWNLOADS_NAME,
  type TransferCommand,
  type TransferOrder,
  type TransferReport,
} from '../../../device/downloads/wire';
import { followTransfer } from './transferReports';

export interface DownloadOrder {
  /** A new task takes the place of an older one with the same id. */
  id: string;
  url: string;
  headers?: Record<string, string>;
  /** The plain path of the file to write, inside `documentsFolder`. */
  path: string;
  /** A computer can't tell whether its network costs by volume, so these two change nothing here. */
  allowMetered: boolean;
  allowRoaming: boolean;
  /** Handed back with the task after a restart. */
  metadata: Record<string, string>;
  /** Downloads that are announced together, and their name. */
  groupId: string;
  groupName: string;
}

export interface DownloadHandlers {
  begin(expectedBytes: number): void;
  /**
   * The network leads nowhere, though the device believes itself online, or the companion is away. The transfer waits
   * until that is over.
   */
  offline(isOffline: boolean): void;
  progress(received: number, total: number): void;
  done(location: string, received: number, total: number): void;
  /** The code is an HTTP status, or 1001 for a file error, 1005 for redirects, 1006 for no space, 1007 for no device. */
  error(text: string, code?: number): void;
}

/** "PENDING" until the host has answered. */
export type DownloadState = TransferReport['state'] | 'STOPPED';

export interface DownloadTask {
  readonly id: string;
  readonly metadata: Record<string, string>;
  readonly state: DownloadState;
  readonly received: number;
  /** 0 while nobody knows. */
  readonly total: number;
  /** One set of handlers at a time. They hear of a task that was listed, too, while it has not ended. */
  attach(handlers: DownloadHandlers): void;
  start(): void;
  /** In place of `start`: the engine keeps it, also after the app has ended, until `resume`. */
  hold(): void;
  pause(): void;
  resume(): void;
  /** For good; what has come in is deleted. */
  stop(): void;
}

interface DownloadSettings {
  progressEveryMs: number;
  /** An address that answers with JSON wherever the internet can be reached. */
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
    /** Whether a download may be named where anybody can read it, by its metadata. */
    mayName(metadata: Record<string, string>): boolean;
    groupTitle: string;
    groupSummary(count: number): string;
  } | null;
}

export interface DownloadEngine {
  /** The folder under which downloads may be kept. */
  documentsFolder: string;
  configure(settings: DownloadSettings): void;
  createTask(order: DownloadOrder): DownloadTask;
  /** Every task that was not handed back, from this run or an earlier one. */
  listTasks(): Promise<DownloadTask[]>;
  /** Ends a task that has not ended yet, and lets the engine forget it. A new one of that id goes on with its file. */
  handBack(id: string): void;
}

const FOLDER_KEY = 'kinzo.downloads.folder';

/** One companion serves every browser of the computer, and none of them knows what the others have saved. */
function findOwnFolder(): string {
  const stored = keyValueStore.getString(FOLDER_KEY);
  if (stored) return stored;
  const made = `${DOWNLOADS_NAME}/${crypto.randomUUID().slice(0, 8)}`;
  keyValueStore.set(FOLDER_KEY, made);
  return made;
}

const ownFolder = findOwnFolder();
/** The companion knows a task by its browser's folder and its id, and one that an older version began by the id alone. */
const isOthers = (id: string) => id.startsWith(`${DOWNLOADS_NAME}/`) && !id.startsWith(`${ownFolder}/`);
const plainId = (id: string) => id.replace(`${ownFolder}/`, '');

let settings: DownloadSettings | null = null;
/** Lets the companion forget a transfer, by the task's id. */
const forgetting = new Map<string, () => void>();

async function ask<Result>(path: string, request: object = {}): Promise<Result> {
  const { response, done } = await askDevice(`/downloads/${path}`, { body: JSON.stringify(request) });
  const reply = await response.json().finally(done);
  if (!response.ok) throw Object.assign(new Error(reply.text), { code: reply.code });
  return reply;
}

/** Commands for one transfer reach the companion in their order, be it away for a while. */
function createCommandLine(id: string, ticket: string) {
  let line: Promise<unknown> = Promise.resolve();
  async function deliver(command: TransferCommand['command']): Promise<void> {
    const body = JSON.stringify({ id, ticket, command } satisfies TransferCommand);
    await untilResponse(async () => {
      const { response, done } = await askDevice('/downloads/command', { body });
      await response.arrayBuffer().finally(done);
    });
  }
  return {
    after: (first: Promise<unknown>) => {
      line = first;
    },
    send(command: TransferCommand['command']) {
      line = line.then(() => deliver(command));
    },
  };
}

type Facts = Pick<TransferOrder, 'id' | 'ticket' | 'path' | 'notes'>;

/** A task of this run has its order, one of an earlier run what the companion knows of it. */
function makeTask(
  { id, ticket, path, notes }: Facts,
  order: TransferOrder | null,
  report?: TransferReport,
): DownloadTask {
  let state: DownloadState = report?.state ?? 'PENDING';
  let received = report?.received ?? 0;
  let total = report?.total ?? 0;
  let handlers: DownloadHandlers | null = null;
  let hasBegun = false;
  let isPaused = state === 'PAUSED';
  let isOffline = false;
  let unfollow = () => {};
  const commands = createCommandLine(id, ticket);
  forgetting.set(plainId(id), () => {
    unfollow();
    commands.send('forget');
  });

  const hasEnded = () => state === 'DONE' || state === 'FAILED' || state === 'STOPPED';

  function hear(report: TransferReport): void {
    // What was said before a pause or a resumption reached the companion is outdated.
    const isOutdated = isPaused ? report.state === 'RUNNING' || report.state === 'PENDING' : report.state === 'PAUSED';
    if (hasEnded() || isOutdated) return;
    const hasGrown = report.received > received;
    ({ state, received, total } = report);
    // A short transfer may have ended, well or badly, before anything was heard of it.
    if (!hasBegun && (state === 'RUNNING' || state === 'DONE' || (state === 'FAILED' && total > 0))) {
      hasBegun = true;
      handlers?.begin(total);
      // Whoever hears how large the file is may not want it.
      if (state === ('STOPPED' as DownloadState)) return;
    }
    if (state === 'RUNNING' && hasGrown) handlers?.progress(received, total);
    // Behind the last bytes, which came in before.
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
      // It goes on when the companion is back, and has not stalled until then.
      if (state !== 'STOPPED') hear(report ?? { id, ticket, path, notes, state, received, total, isOffline: true });
    });
  }

  function send(isHeld: boolean): void {
    follow();
    const ordered = ask('order', { ...order, isHeld }).catch(({ message, code }: Error & { code?: number }) => {
      hear({ id, ticket, path, notes, received, total, state: 'FAILED', failure: { text: message, code } });
    });
    commands.after(ordered);
  }

  return {
    id: plainId(id),
    metadata: notes,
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
      if (!order && !hasEnded()) follow();
    },
    start: () => send(false),
    hold() {
      isPaused = true;
      state = 'PAUSED';
      send(true);
    },
    pause() {
      if (hasEnded()) return;
      isPaused = true;
      state = 'PAUSED';
      commands.send('pause');
    },
    resume() {
      if (!isPaused || hasEnded()) return;
      isPaused = false;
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

/** Downloads by the companion: they go on while the page is closed, and after a restart of either. */
export const downloadEngine: DownloadEngine = {
  documentsFolder: ownFolder,
  configure(wanted) {
    settings = wanted;
  },
  createTask({ id, url, headers = {}, path, metadata, groupName }) {
    const ticket = crypto.randomUUID();
    const { networkCheck } = settings ?? {};
    const info = { id: `${ownFolder}/${id}`, ticket, path, notes: { ...metadata, groupName } };
    return makeTask(info, { ...info, url, headers, ...(networkCheck && { networkCheck }) });
  },
  async listTasks() {
    const reports = await ask<TransferReport[]>('list');
    return reports.filter(({ id }) => !isOthers(id)).map((report) => makeTask(report, null, report));
  },
  handBack(id) {
    forgetting.get(id)?.();
    forgetting.delete(id);
  },
};

/** Asks whether downloads may be announced while the page is out of sight. */
export async function requestNotifications(): Promise<void> {
  if (Notification.permission === 'default') await Notification.requestPermission();
}
