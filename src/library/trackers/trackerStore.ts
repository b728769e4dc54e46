import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { isRefusal } from '#/core/requests/apiFailure';
import type { BackendOnline } from '#/core/requests/backendOnline';
import type { KeyValueStorage } from '#/core/storage';
import { parseTime } from '#/core/values/times';
import { type Message, message, t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import { failureStatus } from '../failureStatus';
import { SIMKL_WRITES_KEY } from '../queues/simklWriteQueue';
import { pollFirstImport } from './account/trackerPolling';
import { AUTO_SYNC_MS, autoSyncAllowed, clearTrackerCache, readTrackerCache, writeTrackerCache } from './trackerCache';
import type { RawTrackerItem, TrackerItem } from './trackerItems';
import {
  awaitingFirstImport,
  type TrackerDescriptor,
  type TrackerSettings,
  type TrackerStatus,
} from './trackerRegistry';
import type { TrackerContent, TrackerLibrary, TrackerPlayback, TrackerService } from './trackerServices';

export interface TrackerState {
  /** Null until it has loaded. */
  status: TrackerStatus | null;
  library: TrackerLibrary | null;
  items: readonly TrackerItem[];
  /** Titles in progress on the tracker. */
  playbacks: readonly TrackerPlayback[] | null;
  isLoading: boolean;
  isSyncing: boolean;
  error: string | null;
  loadStatus(): Promise<TrackerStatus | null>;
  /** `refreshIfStale` skips the request if the lists are recent. `background` leaves `isLoading` unset. */
  loadLibrary(options?: { refreshIfStale?: boolean; background?: boolean }): Promise<TrackerLibrary | null>;
  loadPlaybacks(): Promise<readonly TrackerPlayback[] | null>;
  syncNow(): Promise<unknown>;
  /** Rejects if the request fails. */
  removePlaybackByContent(content: TrackerContent): Promise<void>;
  setEnabled(enabled: boolean): Promise<TrackerStatus | null>;
  setSettings(patch: TrackerSettings): Promise<void>;
  /** Resolves to false if the profile is still linked. */
  disconnect(): Promise<boolean>;
}

interface TrackerSession {
  accountId: string | null;
  profileId: string | null;
  /** Whether the account's profiles have loaded. */
  isReady: boolean;
}

export interface TrackerStoreServices {
  descriptor: TrackerDescriptor;
  service: TrackerService;
  toItem(raw: RawTrackerItem): TrackerItem;
  storage: KeyValueStorage;
  clock: Clock;
  backendOnline: Pick<BackendOnline, 'subscribe'>;
  watchNetwork(listener: (state: { isConnected: boolean }) => void): Unsubscribe;
  onAppStateChange(listener: (state: string) => void): Unsubscribe;
}

const NO_ITEMS: readonly TrackerItem[] = [];
const hasLists = (status: TrackerStatus) => status.connected && status.enabled && !awaitingFirstImport(status);
const NOTHING = { status: null, library: null, items: NO_ITEMS, playbacks: null, error: null };

interface Request<Loaded, Result> {
  ask(): Promise<Loaded>;
  /** Called unless the session has changed since the request. */
  take(result: Loaded): Result;
  /** The message for an error that has none. */
  failure: Message;
  /** For reads, a 401 is not shown, since the session handles it. */
  isReading?: boolean;
}

/**
 * The state of one tracker for the active profile. Cached data is shown until new data has loaded. Responses that
 * arrive after a profile switch are ignored.
 */
export function createTrackerStore(services: TrackerStoreServices) {
  const { descriptor, service, toItem, storage, clock } = services;
  const { id } = descriptor;
  /** Replaced when the profile changes or the tracker is paused or unlinked, to ignore pending responses. */
  let session: TrackerSession = { accountId: null, profileId: null, isReady: false };
  let isOnline = true;
  let wasOffline = false;
  let endImportPolling: Unsubscribe = () => {};

  /** Requests are sent for the stored `activeProfileId`, which may not be this session's profile yet. */
  const canAsk = () => !!session.profileId && storage.getItem('activeProfileId') === session.profileId;

  const showLibrary = (library: TrackerLibrary | null) => ({
    library,
    items: library?.items?.map(toItem) ?? NO_ITEMS,
  });

  function messageOf(error: unknown, fallback: Message): string {
    const sent = (error as { response?: { data?: { message?: unknown } } } | null)?.response?.data?.message;
    return typeof sent === 'string' && sent ? sent : apiErrorMessage(error, t(fallback, { name: descriptor.name }));
  }

  async function request<Loaded, Result>({
    ask,
    take,
    failure,
    isReading = false,
  }: Request<Loaded, Result>): Promise<Result | null> {
    const asked = session;
    if (!asked.accountId || (isReading && !canAsk())) return null;
    try {
      const result = await ask();
      return asked === session ? take(result) : null;
    } catch (error) {
      const isSilent = isReading && failureStatus(error) === 401;
      if (asked === session && !isSilent) store.setState({ error: messageOf(error, failure) });
      return null;
    }
  }

  /** Sets `flag` while `run` is pending. After a session change, the new session's flag is left alone. */
  async function withFlag<Result>(flag: 'isLoading' | 'isSyncing', run: () => Promise<Result>): Promise<Result> {
    const asked = session;
    store.setState({ [flag]: true });
    const result = await run();
    if (asked === session) store.setState({ [flag]: false });
    return result;
  }

  function take(status: TrackerStatus): TrackerStatus {
    const { status: before } = store.getState();
    store.setState({ status, error: null });
    if (awaitingFirstImport(status) && !awaitingFirstImport(before)) {
      endImportPolling();
      endImportPolling = pollFirstImport(clock, loadStatus);
    }
    // Loads the lists again, since they were empty until the first import ended or syncing was resumed.
    if (before && !hasLists(before) && hasLists(status)) {
      void loadLibrary({ background: true });
      void loadPlaybacks();
    }
    return status;
  }

  const loadStatus = (): Promise<TrackerStatus | null> =>
    request({ ask: service.getStatus, take, failure: message('Failed to load {name} status'), isReading: true });

  function isStale(library: TrackerLibrary | null): boolean {
    const refreshedAt = parseTime(library?.refreshedAt);
    return refreshedAt === undefined || clock.now() - refreshedAt > AUTO_SYNC_MS;
  }

  async function loadLibrary({ refreshIfStale = false, background = false } = {}): Promise<TrackerLibrary | null> {
    const { library: held } = store.getState();
    if (refreshIfStale && session.accountId && !isStale(held)) return held;
    const load = () =>
      request({
        ask: service.getLibrary,
        take(library) {
          store.setState({ ...showLibrary(library), error: null });
          writeTrackerCache(storage, id, session.profileId, { library });
          // Updates the status if the account was linked or unlinked meanwhile, such as on another device.
          const { status } = store.getState();
          if (status && status.connected !== library.connected) void loadStatus();
          return library;
        },
        failure: message('Failed to load {name} library'),
        isReading: true,
      });
    return background || !canAsk() ? load() : withFlag('isLoading', load);
  }

  const loadPlaybacks = () =>
    request({
      ask: service.getPlaybacks,
      take({ playbacks = [] }) {
        store.setState({ playbacks, error: null });
        writeTrackerCache(storage, id, session.profileId, { playbacks });
        return playbacks;
      },
      failure: message('Failed to load {name} progress'),
      isReading: true,
    });

  /** Syncs the backend with the tracker, then loads all data again. */
  async function sync(force: boolean): Promise<unknown> {
    if (!session.accountId || !isOnline || !canAsk()) return null;
    store.setState({ error: null });
    const orNothing = <Result>(result: Promise<Result>) => result.catch(() => undefined);
    return withFlag('isSyncing', () =>
      request({
        async ask() {
          const response = await service.syncNow({ force });
          const [library, status, playing] = await Promise.all([
            orNothing(service.getLibrary()),
            orNothing(service.getStatus()),
            orNothing(service.getPlaybacks()),
          ]);
          return { response, library, status, playing };
        },
        take({ response, library, status, playing }) {
          const playbacks = playing && (playing.playbacks ?? []);
          store.setState({
            ...(library && showLibrary(library)),
            ...(status && { status }),
            ...(playbacks && { playbacks }),
          });
          if (library || playbacks) {
            const loaded = { ...(library && { library }), ...(playbacks && { playbacks }) };
            writeTrackerCache(storage, id, session.profileId, loaded);
          }
          return response;
        },
        failure: message('{name} sync failed'),
        isReading: true,
      }),
    );
  }

  /** If the response to a change is lost, `found` checks the status for the change, and returns the result or false. */
  async function orFoundInStatus<Result>(
    asked: Promise<Result>,
    found: (status: TrackerStatus) => Result | false,
  ): Promise<Result> {
    try {
      return await asked;
    } catch (failure) {
      const status = isRefusal(failure) ? null : await service.getStatus().catch(() => null);
      const result = status && found(status);
      if (!result) throw failure;
      return result;
    }
  }

  const setEnabled = (enabled: boolean) =>
    request({
      ask: () =>
        orFoundInStatus(
          enabled ? service.enable() : service.disable(),
          (status) => status.enabled === enabled && status,
        ),
      take(status) {
        if (!enabled) {
          reset(session);
          clearTrackerCache(storage, id, session.profileId);
        }
        return take(status);
      },
      failure: message('Failed to update {name} sync'),
    });

  async function setSettings(patch: TrackerSettings): Promise<void> {
    await request({
      ask: () =>
        orFoundInStatus(service.setSettings(patch), ({ settings = {} }) => {
          const isSet = ([name, value]: [string, unknown]) => settings[name as keyof TrackerSettings] === value;
          return Object.entries(patch).every(isSet) && { settings };
        }),
      take({ settings }) {
        const { status } = store.getState();
        store.setState({ status: status && { ...status, settings }, error: null });
        // The backend's lists depend on the settings.
        void loadLibrary({ background: true });
      },
      failure: message('Failed to save {name} settings'),
    });
  }

  async function disconnect(): Promise<boolean> {
    const asked = session;
    await request({
      async ask() {
        await orFoundInStatus(
          service.disconnect().then(() => true),
          ({ connected }) => !connected,
        );
        clearTrackerCache(storage, id, asked.profileId);
        // Deletes the queued writes, since the next linked account may be another one.
        if (id === 'simkl') storage.removeItem(SIMKL_WRITES_KEY + asked.profileId);
      },
      take() {
        reset(session);
        void loadStatus();
      },
      failure: message('Failed to disconnect {name}'),
    });
    // `reset` replaces the session once the account is unlinked. A profile switch does too, but then the result is
    // unused.
    return asked !== session;
  }

  /** Clears the state and ignores the responses of pending requests. */
  function reset(next: TrackerSession): void {
    session = { ...next };
    endImportPolling();
    store.setState({ ...NOTHING, isLoading: false, isSyncing: false });
  }

  const store = createStore<TrackerState>(() => ({
    ...NOTHING,
    isLoading: false,
    isSyncing: false,
    loadStatus,
    loadLibrary,
    loadPlaybacks,
    syncNow: () => sync(true),
    async removePlaybackByContent(content) {
      await service.removePlaybackByContent(content);
      await loadPlaybacks();
    },
    setEnabled,
    setSettings,
    disconnect,
  }));

  /** Loads the status, and syncs if the last automatic sync was a while ago. */
  async function check(): Promise<void> {
    const asked = session;
    const { accountId, profileId, isReady } = asked;
    if (!accountId || !profileId || !isReady || !isOnline) return;
    const status = await loadStatus();
    if (!status?.connected || !autoSyncAllowed(storage, id, profileId, clock.now())) return;
    await sync(false);
    if (asked === session) await loadLibrary();
  }

  function setSession(next: TrackerSession): void {
    const { accountId, profileId, isReady } = session;
    if (next.accountId === accountId && next.profileId === profileId) {
      if (next.isReady === isReady) return;
      session.isReady = next.isReady;
    } else {
      reset(next);
      const cached = next.accountId ? readTrackerCache(storage, id, next.profileId) : null;
      if (cached?.library) store.setState({ ...showLibrary(cached.library), playbacks: cached.playbacks });
    }
    void check();
  }

  /** Checks the tracker on reconnect and when the user returns. Returns a function that stops this. */
  function connect(): Unsubscribe {
    const ends = [
      services.watchNetwork(({ isConnected }) => {
        isOnline = isConnected;
        wasOffline ||= !isConnected;
      }),
      services.backendOnline.subscribe(() => {
        if (!isOnline || !(wasOffline || store.getState().error)) return;
        wasOffline = false;
        void check();
      }),
      services.onAppStateChange((state) => {
        if (state === 'active') void check();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }

  return { store, setSession, connect };
}
