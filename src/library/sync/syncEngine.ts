import type { Clock } from '#/core/clock';
import { getOrCreateSyncDeviceId } from '#/core/deviceId';
import { CHANGES_POLL_MS, SOCKET_KEEP_ALIVE_MS } from '#/core/requests/accountWaits';
import type { ApiClient, ApiEnvelope } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import type { KeyValueStorage } from '#/core/storage';
import { createTimer } from '#/core/timer';
import { asRecord } from '#/core/values/records';
import type { Unsubscribe } from '#/platform/subscription';
import { createSyncSocket, type SyncSocketServices } from './reconnectingSocket';
import type { SyncEvent, SyncRevision, SyncSnapshot } from './syncRecords';

/** One that fails has not applied the event. */
type SyncHandler = (event: SyncEvent) => void | Promise<void>;

/** A device that asks to sign in to a media server, or changes of such a request. */
export type HandoffNotice =
  { kind: 'request'; requestId: string } | { kind: 'update'; requestId: string; status: unknown };

interface SyncEngineServices extends Pick<SyncSocketServices, 'openSocket' | 'getToken'> {
  api: ApiClient;
  storage: KeyValueStorage;
  /** Steady: what was asked and answered is ordered by it. */
  clock: Clock;
  getUserId(): string | null;
  /** The active profile as the account knows it. */
  getProfileId(): string | null;
  emitHandoff(notice: HandoffNotice): void;
  /** Told each time that the live line stands. */
  noteConnected(): void;
  appVersion?: string | undefined;
}

/** What is to be asked of the account once it is its turn. */
interface Read {
  isSnapshot: boolean;
  done: Promise<void>;
}

interface RevisionPage {
  data: SyncRevision[];
  /** What to ask after next. Without it everything is taken anew. */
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

/** What a snapshot does not name is taken for deleted, so one without its lists is none. */
function readSnapshot(response: ApiEnvelope): SyncSnapshot {
  const { library, history } = asRecord(response.data);
  requireField(Array.isArray(library) && Array.isArray(history), 'the lists of a profile');
  return response as unknown as SyncSnapshot;
}

function readRevisions(response: ApiEnvelope): RevisionPage {
  requireField(Array.isArray(response.data), 'a list of changes');
  return response as unknown as RevisionPage;
}

/** What belongs to the whole account, or to a profile's settings, is told record by record. */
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

/** Of several changes of one kind the last is enough; each deletion counts by itself. */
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
 * Keeps the device up to date with the account: changes over a socket, and the numbered list of changes after the last one
 * that was applied here. That number only moves on once everybody who follows has applied a page; until then the same
 * page comes again.
 *
 * It asks for one thing at a time, since an answer that overtakes another would take back what that one brought. Those
 * who ask meanwhile share the next question, as long as they ask for the same user and profile.
 */
export function createSyncEngine(services: SyncEngineServices) {
  const { api, storage, clock, getUserId, getProfileId, emitHandoff, appVersion } = services;
  const deviceId = getOrCreateSyncDeviceId(storage);
  const handlers = new Set<SyncHandler>();
  /** By user and profile: when the last one is over, and the one that has not begun. */
  const reads = new Map<string, { last: Promise<void>; next: Read | null }>();
  const gapPoll = createTimer(clock);
  const keepAlive = createTimer(clock);
  let isOver = false;

  const scopeKey = () => `${getUserId() ?? '?'}:${getProfileId() ?? 'none'}`;

  function hasStoredCursor(): boolean {
    const profileId = getProfileId();
    return profileId !== null && storage.getItem(cursorKey(profileId)) !== null;
  }

  async function dispatch(events: readonly SyncEvent[]): Promise<void> {
    await Promise.all(events.flatMap((event) => [...handlers].map((handler) => handler(event))));
  }

  /** For changes that nobody waits for: what fails to apply comes again with the next page. */
  function emit(event: SyncEvent): void {
    for (const handler of handlers) void (async () => handler(event))().catch(() => {});
  }

  const isCurrent = (profileId: string) => !isOver && getProfileId() === profileId;

  /** All that the account has of the profile. */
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

  /** Tells which kinds of things changed, for a profile of which nothing has been applied yet. */
  async function pullChanges(): Promise<void> {
    const profileId = getProfileId();
    if (!profileId) return;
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

  /** What fails is asked for again in a moment, or when the socket is back. */
  const later = () => {};

  function receiveHandoff(payload: unknown) {
    const { requestId, status } = (payload ?? {}) as Record<string, unknown>;
    return typeof requestId === 'string' ? { requestId, status } : undefined;
  }

  const line = createSyncSocket({
    ...services,
    deviceId,
    auth: { platform: 'mobile', deviceId, ...(appVersion && { appVersion }) },
    listeners: {
      connect() {
        keepAlive.repeat(SOCKET_KEEP_ALIVE_MS, () => line.send('keepalive'));
        services.noteConnected();
      },
      'sync:event'(payload) {
        const event = payload as SyncEvent;
        // This device's own change comes back to it.
        if (event?.senderDeviceId && event.senderDeviceId === deviceId) return;
        if (event?.resource !== 'settings') emit(event);
        // The values in it may be older than those that were read meanwhile.
        else if (event.profileId == null || event.profileId === getProfileId()) read(false).catch(later);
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
    if (!line.isConnected()) return;
    if (!hasStoredCursor()) pullChanges().catch(later);
    read(false).catch(later);
  }

  return {
    connect(): void {
      line.open();
      gapPoll.repeat(CHANGES_POLL_MS, closeGap);
    },
    disconnect(): void {
      isOver = true;
      gapPoll.cancel();
      keepAlive.cancel();
      line.close();
    },
    subscribe(handler: SyncHandler): Unsubscribe {
      handlers.add(handler);
      return () => handlers.delete(handler);
    },
    isLiveSince: line.isLiveSince,
    /** All that the account has of the profile. */
    bootstrap: () => read(true),
    /** What changed since. */
    pullRevisions: () => read(false),
  };
}

export type SyncEngine = ReturnType<typeof createSyncEngine>;
