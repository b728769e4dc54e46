import type { Clock } from '#/core/clock';
import { getOrCreateSyncDeviceId } from '#/core/deviceId';
import type { ApiClient } from '#/core/requests/apiClient';
import type { KeyValueStorage } from '#/core/storage';
import { isoTime } from '#/core/values/times';
import type { Unsubscribe } from '#/platform/subscription';
import type { SyncEvent, SyncRevision, SyncSnapshot } from './syncRecords';
import type { OpenSyncSocket, SyncSocket } from './syncSocket';

/** One that fails has not applied the event. */
type SyncHandler = (event: SyncEvent) => void | Promise<void>;

/** A device that asks to sign in to a media server, or news of such a request. */
export type HandoffNotice =
  { kind: 'request'; requestId: string } | { kind: 'update'; requestId: string; status: unknown };

interface SyncEngineServices {
  api: ApiClient;
  storage: KeyValueStorage;
  clock: Clock;
  openSocket: OpenSyncSocket;
  getAccessToken(): string | null;
  getUserId(): string | null;
  /** The active profile as the account knows it. */
  getProfileId(): string | null;
  emitHandoff(notice: HandoffNotice): void;
  appVersion?: string | undefined;
}

interface RevisionPage {
  data?: SyncRevision[];
  /** What to ask after next. */
  nextRevision?: number;
  hasMore?: boolean;
  code?: string;
}

interface ChangesAnswer {
  data?: Partial<Record<'library' | 'history' | 'collections', unknown[]>> & {
    settings?: unknown;
    deletions?: { resource: string }[];
  };
  serverTime?: string;
}

const KEEP_ALIVE_MS = 25_000;
const GAP_POLL_MS = 30_000;
const PAGE_SIZE = 100;
const MAX_PAGES = 20;
const LIST_RESOURCES = ['library', 'history', 'collection'];

const cursorKey = (profileId: string) => `kinzo.sync.revisionCursor.${profileId}`;
const lastSyncKey = (profileId: string) => `kinzo.sync.lastSyncAt.${profileId}`;

/** What belongs to the whole account, or to a profile's settings, is told record by record. */
function accountEvent(profileId: string, revision: SyncRevision): SyncEvent | undefined {
  const { resource, resourceId, operation, data, changedAt: at } = revision;
  const isDeleted = operation === 'delete' || !data;
  const record = data as SyncEvent['data'];
  if (resource === 'settings') return { resource, profileId, data: record, at };
  if (resource !== 'addon' && resource !== 'profile') return undefined;
  return {
    resource: resource === 'addon' ? 'addons' : 'profile',
    profileId: null,
    data: isDeleted ? { id: resourceId, deleted: true } : record,
    at,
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
 * Keeps the device up to date with the account: news over a socket, and the numbered list of changes after the last one
 * that was applied here. That number only moves on once everybody who follows has applied a page; until then the same
 * page comes again.
 *
 * Work is shared by those who ask for it at the same time, as long as they ask for the same user and profile.
 */
export function createSyncEngine(services: SyncEngineServices) {
  const { api, storage, clock, openSocket, getAccessToken, getUserId, getProfileId, emitHandoff, appVersion } =
    services;
  const deviceId = getOrCreateSyncDeviceId(storage);
  const handlers = new Set<SyncHandler>();
  const bootstraps = new Map<string, Promise<boolean>>();
  const runs = new Map<string, Promise<void>>();
  const followUps = new Map<string, Promise<void>>();
  let socket: SyncSocket | null = null;
  let endKeepAlive: Unsubscribe = () => {};
  let endGapPoll: Unsubscribe = () => {};

  const scopeKey = () => `${getUserId() ?? '?'}:${getProfileId() ?? 'none'}`;

  function hasStoredCursor(): boolean {
    const profileId = getProfileId();
    return profileId !== null && storage.getItem(cursorKey(profileId)) !== null;
  }

  async function dispatch(events: readonly SyncEvent[]): Promise<void> {
    await Promise.all(events.flatMap((event) => [...handlers].map((handler) => handler(event))));
  }

  /** For news that nobody waits for: what fails to apply comes again with the next page. */
  function tell(event: SyncEvent): void {
    for (const handler of handlers) void (async () => handler(event))().catch(() => {});
  }

  async function takeSnapshot(reset: boolean): Promise<boolean> {
    const profileId = getProfileId();
    if (!profileId) return false;
    const askedAt = clock.now();
    const answer = await api.get('/sync/snapshot', { params: { profileId } });
    if (getProfileId() !== profileId) return false;
    const { data, serverTime, highWaterRevision } = answer.data as unknown as SyncSnapshot;
    const event = {
      resource: 'snapshot',
      profileId,
      data: { ...data, ...(reset && { reset }) },
      at: serverTime,
      askedAt,
    };
    await dispatch([event]);
    storage.setItem(lastSyncKey(profileId), serverTime);
    storage.setItem(cursorKey(profileId), String(highWaterRevision));
    return true;
  }

  /** All that the account has of the profile. With `reset` the account no longer knows where this device stood. */
  function bootstrap({ reset = false } = {}): Promise<boolean> {
    const scope = scopeKey();
    const running = bootstraps.get(scope) ?? takeSnapshot(reset).finally(() => bootstraps.delete(scope));
    bootstraps.set(scope, running);
    return running;
  }

  async function takeRevisions(): Promise<void> {
    const profileId = getProfileId();
    if (!profileId) return;
    let cursor = Number.parseInt(storage.getItem(cursorKey(profileId)) ?? '', 10);
    for (let pages = 0; pages < MAX_PAGES; pages++) {
      if (!(cursor >= 0)) return void (await bootstrap());
      const askedAt = clock.now();
      const params = { afterRevision: String(cursor), limit: String(PAGE_SIZE), profileId };
      const { data: answer, headers } = await api.get('/sync/revisions', { params });
      if (getProfileId() !== profileId) return;
      const { data: revisions = [], nextRevision, hasMore = false, code } = answer as RevisionPage;
      if (code === 'full_snapshot_required') return void (await bootstrap({ reset: true }));
      const changes = revisions.filter(({ resource }) => LIST_RESOURCES.includes(resource));
      const answeredAt = Date.parse(headers.date ?? '');
      const at = Number.isFinite(answeredAt) ? isoTime(answeredAt) : changes.at(-1)?.changedAt;
      const events = accountEvents(profileId, revisions);
      if (at && changes.length > 0) {
        events.unshift({ resource: 'revisions', profileId, data: { changes, hasMore }, at, askedAt });
      }
      await dispatch(events);
      storage.setItem(cursorKey(profileId), String(nextRevision));
      cursor = nextRevision ?? Number.NaN;
      if (!hasMore || revisions.length === 0) return;
    }
  }

  function startRun(scope: string): Promise<void> {
    const run = takeRevisions().finally(() => runs.delete(scope));
    runs.set(scope, run);
    return run;
  }

  /** What changed since. Whoever asks during a run gets the one after it, which is sure to have all until now. */
  function pullRevisions(): Promise<void> {
    const scope = scopeKey();
    const running = runs.get(scope);
    if (!running) return startRun(scope);
    const next = () => {
      followUps.delete(scope);
      return startRun(scope);
    };
    const followUp = followUps.get(scope) ?? running.then(next, next);
    followUps.set(scope, followUp);
    return followUp;
  }

  /** Tells which kinds of things changed, for a profile of which nothing has been applied yet. */
  async function pullChanges(): Promise<void> {
    const profileId = getProfileId();
    if (!profileId) return;
    const since = storage.getItem(lastSyncKey(profileId));
    const answer = (await api.get('/sync/changes', { params: { profileId, since } })).data as ChangesAnswer;
    if (getProfileId() !== profileId) return;
    const { data = {}, serverTime: at = isoTime(clock.now()) } = answer;
    storage.setItem(lastSyncKey(profileId), at);
    const deleted = new Set(data.deletions?.map(({ resource }) => resource));
    const isChanged = {
      library: !!data.library?.length || deleted.has('library'),
      history: !!data.history?.length || deleted.has('history'),
      collection: !!data.collections?.length || deleted.has('collection'),
      settings: data.settings != null,
      addons: deleted.has('addon'),
    };
    for (const [resource, changed] of Object.entries(isChanged)) {
      if (changed) tell({ resource, profileId, data: null, at });
    }
  }

  function catchUp(): void {
    // What fails is asked for again in a moment, or when the socket is back.
    const later = () => {};
    if (!hasStoredCursor()) pullChanges().catch(later);
    pullRevisions().catch(later);
  }

  function every(ms: number, run: () => void): Unsubscribe {
    let end = clock.after(ms, function again() {
      if (socket?.isConnected()) run();
      end = clock.after(ms, again);
    });
    return () => end();
  }

  function stopTimers(): void {
    endKeepAlive();
    endGapPoll();
  }

  /** Without an access token there is no socket; asking still works. */
  function connect(): void {
    if (socket || !getAccessToken()) return;
    const auth = () => ({
      token: getAccessToken() ?? '',
      platform: 'mobile',
      deviceId,
      ...(appVersion && { appVersion }),
    });
    const handoff = (payload: unknown) => {
      const { requestId, status } = (payload ?? {}) as Record<string, unknown>;
      return typeof requestId === 'string' ? { requestId, status } : undefined;
    };
    const opened = openSocket(auth, {
      connect() {
        catchUp();
        endKeepAlive();
        endKeepAlive = every(KEEP_ALIVE_MS, () => opened.send('keepalive'));
      },
      'sync:event'(payload) {
        const event = payload as SyncEvent;
        // This device's own change comes back to it.
        if (!event?.senderDeviceId || event.senderDeviceId !== deviceId) tell(event);
      },
      media_server_signin_request(payload) {
        const notice = handoff(payload);
        if (notice) emitHandoff({ kind: 'request', requestId: notice.requestId });
      },
      media_server_signin_update(payload) {
        const notice = handoff(payload);
        if (notice) emitHandoff({ kind: 'update', ...notice });
      },
    });
    socket = opened;
    endGapPoll = every(GAP_POLL_MS, catchUp);
  }

  return {
    connect,
    disconnect(): void {
      stopTimers();
      socket?.close();
      socket = null;
    },
    subscribe(handler: SyncHandler): Unsubscribe {
      handlers.add(handler);
      return () => handlers.delete(handler);
    },
    hasStoredCursor,
    bootstrap,
    pullRevisions,
  };
}

export type SyncEngine = ReturnType<typeof createSyncEngine>;
