import type { Clock } from '#/core/clock';
import { getOrCreateSyncDeviceId } from '#/core/deviceId';
import type { ApiClient, ApiEnvelope } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import { CHANGES_POLL_MS, SOCKET_KEEP_ALIVE_MS } from '#/core/requests/retryDelays';
import type { KeyValueStorage } from '#/core/storage';
import { createTimer } from '#/core/timer';
import { asRecord } from '#/core/values/records';
import type { Unsubscribe } from '#/platform/subscription';
import { createSyncSocket, type SyncSocketServices } from './reconnectingSocket';
import type { SyncEvent, SyncRevision, SyncSnapshot } from './syncRecords';

/** Throws or rejects if the event was not applied. */
type SyncHandler = (event: SyncEvent) => void | Promise<void>;

/** Another device's request to be signed in to a media server, or the new status of such a request. */
export type HandoffNotice =
  { kind: 'request'; requestId: string } | { kind: 'update'; requestId: string; status: unknown };

interface SyncEngineServices extends Pick<SyncSocketServices, 'openSocket' | 'getToken'> {
  api: ApiClient;
  storage: KeyValueStorage;
  /** Monotonic, since it orders requests and responses. */
  clock: Clock;
  getUserId(): string | null;
  /** The active profile's id on the backend. */
  getProfileId(): string | null;
  emitHandoff(notice: HandoffNotice): void;
  /** Called each time the socket has connected. */
  noteConnected(): void;
  appVersion?: string;
}

/** A queued request for changes or a snapshot. */
interface Read {
  isSnapshot: boolean;
  done: Promise<void>;
}

interface RevisionPage {
  data: SyncRevision[];
  /** The next page's `afterRevision`. Without it a snapshot is fetched. */
  nextRevision?: number;
  hasMore?: boolean;
}

interface ChangesResponse {
  data?: Partial<Record<'library' | 'history' | 'collections', unknown[]>> & {
    settings?: unknown;
    deletions?: { resource: string }[];
  };
  serverTime?: string;
}

const PAGE_SIZE = 100;
const MAX_PAGES = 20;
const LIST_RESOURCES = ['library', 'history', 'collection'];

const cursorKey = (profileId: string) => `kinzo.sync.revisionCursor.${profileId}`;
const lastSyncKey = (profileId: string) => `kinzo.sync.lastSyncAt.${profileId}`;

/** Whether this device has ever received a snapshot of the profile. */
export const hasSnapshot = (storage: Pick<KeyValueStorage, 'getItem'>, profileId: string): boolean =>
  storage.getItem(cursorKey(profileId)) !== null;

/** Rejects a snapshot without its lists, since records that a snapshot lacks count as deleted. */
function readSnapshot(response: ApiEnvelope): SyncSnapshot {
  const { library, history } = asRecord(response.data);
  requireField(Array.isArray(library) && Array.isArray(history), 'the lists of a profile');
  return response as unknown as SyncSnapshot;
}

function readRevisions(response: ApiEnvelope): RevisionPage {
  requireField(Array.isArray(response.data), 'a list of changes');
  return response as unknown as RevisionPage;
}

/**
 * The event for a change of an add-on, a profile or settings. Undefined for library and history changes, which share
 * one event.
 */
function accountEvent(profileId: string, revision: SyncRevision): SyncEvent | undefined {
  const { resource, resourceId, operation, data } = revision;
  const isDeleted = operation === 'delete' || !data;
  const record = data as SyncEvent['data'];
  if (resource === 'settings') return { resource, profileId, data: record };
  if (resource !== 'addon' && resource !== 'profile') return undefined;
  return {
    resource: resource === 'addon' ? 'addons' : 'profile',
    profileId: null,
    data: isDeleted ? { id: resourceId, deleted: true } : record,
  };
}

/** An event for each kind of change, with the last data, and one for each deletion. */
function accountEvents(profileId: string, revisions: readonly SyncRevision[]): SyncEvent[] {
  const events = new Map<string, SyncEvent>();
  for (const revision of revisions) {
    const event = accountEvent(profileId, revision);
    if (!event) continue;
    const { resource, data } = event;
    events.set(data?.deleted ? `${resource} ${data.id}` : resource, event);
  }
  return [...events.values()];
}

/**
 * Receives the account's changes: live over a socket, and as numbered revisions, fetched in pages. The cursor is the
 * last revision applied. It moves on once all handlers have applied a page; until then that page is fetched again.
 *
 * Requests run one at a time, since a late response would undo the changes of a newer one. Calls made during a request
 * share the next one, if they are for the same user and profile.
 */
export function createSyncEngine(services: SyncEngineServices) {
  const { api, storage, clock, getUserId, getProfileId, emitHandoff, appVersion } = services;
  const deviceId = getOrCreateSyncDeviceId(storage);
  const handlers = new Set<SyncHandler>();
  /** By user and profile: `last` resolves when the last request has ended, `next` has not begun yet. */
  const reads = new Map<string, { last: Promise<void>; next: Read | null }>();
  const gapPoll = createTimer(clock);
  const keepAlive = createTimer(clock);
  let isOver = false;

  const scopeKey = () => `${getUserId() ?? '?'}:${getProfileId() ?? 'none'}`;

  async function dispatch(events: readonly SyncEvent[]): Promise<void> {
    await Promise.all(events.flatMap((event) => [...handlers].map((handler) => handler(event))));
  }

  /** Doesn't wait for the handlers. An event that was not applied arrives again with the next page of revisions. */
  function emit(event: SyncEvent): void {
    for (const handler of handlers) void (async () => handler(event))().catch(() => {});
  }

  const isCurrent = (profileId: string) => !isOver && getProfileId() === profileId;

  async function takeSnapshot(): Promise<void> {
    const profileId = getProfileId();
    if (!profileId) return;
    const askedAt = clock.now();
    const response = await api.get('/sync/snapshot', { params: { profileId } });
    if (!isCurrent(profileId)) return;
    const { data, serverTime, highWaterRevision } = readSnapshot(response.data);
    await dispatch([{ resource: 'snapshot', profileId, data: { ...data }, askedAt }]);
    storage.setItem(lastSyncKey(profileId), serverTime);
    storage.setItem(cursorKey(profileId), String(highWaterRevision));
  }

  async function takeRevisions(): Promise<void> {
    const profileId = getProfileId();
    if (!profileId) return;
    let cursor = Number.parseInt(storage.getItem(cursorKey(profileId)) ?? '', 10);
    for (let pages = 0; pages < MAX_PAGES; pages++) {
      if (!(cursor >= 0)) return takeSnapshot();
      const askedAt = clock.now();
      const params = { afterRevision: String(cursor), limit: String(PAGE_SIZE), profileId };
      const { data: response } = await api.get('/sync/revisions', { params });
      if (!isCurrent(profileId)) return;
      if (response.code === 'full_snapshot_required') return takeSnapshot();
      const { data: revisions, nextRevision, hasMore = false } = readRevisions(response);
      const changes = revisions.filter(({ resource }) => LIST_RESOURCES.includes(resource));
      const events = accountEvents(profileId, revisions).map((event) => ({ ...event, askedAt }));
      if (changes.length > 0) events.unshift({ resource: 'revisions', profileId, data: { changes }, askedAt });
      await dispatch(events);
      storage.setItem(cursorKey(profileId), String(nextRevision));
      cursor = nextRevision ?? Number.NaN;
      if (!hasMore || revisions.length === 0) return;
    }
  }

  function read(isSnapshot: boolean): Promise<void> {
    const scope = scopeKey();
    const queue = reads.get(scope) ?? { last: Promise.resolve(), next: null };
    reads.set(scope, queue);
    if (queue.next) {
      queue.next.isSnapshot ||= isSnapshot;
      return queue.next.done;
    }
    const own: Read = { isSnapshot, done: Promise.resolve() };
    queue.next = own;
    own.done = queue.last.then(async () => {
      queue.next = null;
      if (scopeKey() === scope) await (own.isSnapshot ? takeSnapshot() : takeRevisions());
    });
    queue.last = own.done.catch(() => {});
    return own.done;
  }

  /** For a profile without a cursor: asks which resources have changed, and emits an event for each. */
  async function pullChanges(): Promise<void> {
    const profileId = getProfileId();
    if (!profileId || hasSnapshot(storage, profileId)) return;
    const since = storage.getItem(lastSyncKey(profileId));
    const response = (await api.get('/sync/changes', { params: { profileId, since } })).data as ChangesResponse;
    if (!isCurrent(profileId)) return;
    const { data = {}, serverTime } = response;
    if (serverTime) storage.setItem(lastSyncKey(profileId), serverTime);
    const deleted = new Set(data.deletions?.map(({ resource }) => resource));
    const isChanged = {
      library: !!data.library?.length || deleted.has('library'),
      history: !!data.history?.length || deleted.has('history'),
      collection: !!data.collections?.length || deleted.has('collection'),
      settings: data.settings != null,
      addons: deleted.has('addon'),
    };
    for (const [resource, changed] of Object.entries(isChanged)) {
      if (changed) emit({ resource, profileId, data: null });
    }
  }

  /** Failed requests are repeated by the next poll, or when the socket reconnects. */
  const ignoreFailure = () => {};

  function receiveHandoff(payload: unknown) {
    const { requestId, status } = (payload ?? {}) as Record<string, unknown>;
    return typeof requestId === 'string' ? { requestId, status } : undefined;
  }

  const socket = createSyncSocket({
    ...services,
    deviceId,
    auth: { platform: 'mobile', deviceId, ...(appVersion && { appVersion }) },
    listeners: {
      connect() {
        keepAlive.repeat(SOCKET_KEEP_ALIVE_MS, () => socket.send('keepalive'));
        services.noteConnected();
      },
      'sync:event'(payload) {
        const event = payload as SyncEvent;
        // Ignores this device's own changes, which the backend also sends back.
        if (event?.senderDeviceId && event.senderDeviceId === deviceId) return;
        if (event?.resource !== 'settings') emit(event);
        // Settings are fetched, since the event's values may be older than those that were fetched meanwhile.
        else if (event.profileId == null || event.profileId === getProfileId()) read(false).catch(ignoreFailure);
      },
      media_server_signin_request(payload) {
        const notice = receiveHandoff(payload);
        if (notice) emitHandoff({ kind: 'request', requestId: notice.requestId });
      },
      media_server_signin_update(payload) {
        const notice = receiveHandoff(payload);
        if (notice) emitHandoff({ kind: 'update', ...notice });
      },
    },
  });

  function closeGap(): void {
    if (!socket.isConnected()) return;
    pullChanges().catch(ignoreFailure);
    read(false).catch(ignoreFailure);
  }

  return {
    connect(): void {
      socket.open();
      gapPoll.repeat(CHANGES_POLL_MS, closeGap);
    },
    disconnect(): void {
      isOver = true;
      gapPoll.cancel();
      keepAlive.cancel();
      socket.close();
    },
    subscribe(handler: SyncHandler): Unsubscribe {
      handlers.add(handler);
      return () => handlers.delete(handler);
    },
    isLiveSince: socket.isLiveSince,
    /** Fetches a full snapshot of the profile. */
    bootstrap: () => read(true),
    /** Fetches the changes since the last one applied. */
    pullRevisions: () => read(false),
  };
}

export type SyncEngine = ReturnType<typeof createSyncEngine>;
