import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { isRefusal } from '#/core/requests/apiFailure';
import type { BackendOnline } from '#/core/requests/backendOnline';
import type { KeyValueStorage } from '#/core/storage';
import { timeOf } from '#/core/values/times';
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
  /** Null while it is not known. */
  status: TrackerStatus | null;
  library: TrackerLibrary | null;
  items: readonly TrackerItem[];
  /** What the tracker has as in progress. */
  playbacks: readonly TrackerPlayback[] | null;
  isLoading: boolean;
  isSyncing: boolean;
  /** For the user. */
  error: string | null;
  loadStatus(): Promise<TrackerStatus | null>;
  /** `refreshIfStale` is content with lists a few minutes old, `background` does not show that it loads. */
  loadLibrary(options?: { refreshIfStale?: boolean; background?: boolean }): Promise<TrackerLibrary | null>;
  loadPlaybacks(): Promise<readonly TrackerPlayback[] | null>;
  syncNow(): Promise<unknown>;
  /** Fails when the tracker could not be told. */
  removePlaybackByContent(content: TrackerContent): Promise<void>;
  setEnabled(enabled: boolean): Promise<TrackerStatus | null>;
  setSettings(patch: TrackerSettings): Promise<void>;
  /** False when the profile is still linked. */
  disconnect(): Promise<boolean>;
}

/** Who uses the app. */
interface TrackerSession {
  accountId: string | null;
  profileId: string | null;
  /** The account's profiles are known. */
  isReady: boolean;
}

export interface TrackerStoreServices {
  descriptor: TrackerDescriptor;
  service: TrackerService;
  toItem(raw: RawTrackerItem): TrackerItem;
  storage: KeyValueStorage;
  clock: Clock;
  reach: Pick<BackendOnline, 'subscribe'>;
  watchNetwork(listener: (state: { isConnected: boolean }) => void): Unsubscribe;
  onAppStateChange(listener: (state: string) => void): Unsubscribe;
}

const NO_ITEMS: readonly TrackerItem[] = [];
const hasLists = (status: TrackerStatus) => status.connected && status.enabled && !awaitingFirstImport(status);
const NOTHING = { status: null, library: null, items: NO_ITEMS, playbacks: null, error: null };

interface Request<Loaded, Result> {
  ask(): Promise<Loaded>;
  /** Only called while the profile that asked is still the active one. */
  take(result: Loaded): Result;
  /** The message for a failure without words of its own. */
  failure: Message;
  /** The session takes care of a refused sign-in; nobody who only reads has to hear of it. */
  isReading?: boolean;
}

/**
 * One tracker, as the active profile has it. What was last seen shows at once, the rest follows. An answer that comes when
 * another profile is active is dropped.
 */
export function createTrackerStore(services: TrackerStoreServices) {
  const { descriptor, service, toItem, storage, clock } = services;
  const { id } = descriptor;
  /** Another object once answers that are still on their way no longer count. */
  let session: TrackerSession = { accountId: null, profileId: null, isReady: false };
  let isOnline = true;
  let wasOffline = false;
  let endImportPolling: Unsubscribe = () => {};

  /** The backend's client speaks for the profile that the device has stored. */
  const canAsk = () => !!session.profileId && storage.getItem('activeProfileId') === session.profileId;

  const showLibrary = (library: TrackerLibrary | null) => ({
    library,
    items: library?.items?.map(toItem) ?? NO_ITEMS,
  });

  function wordsOf(error: unknown, fallback: Message): string {
    const said = (error as { response?: { data?: { message?: unknown } } } | null)?.response?.data?.message;
    return typeof said === 'string' && said ? said : apiErrorMessage(error, t(fallback, { name: descriptor.name }));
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
      if (asked === session && !isSilent) store.setState({ error: wordsOf(error, failure) });
      return null;
    }
  }

  /** Shows that something runs, for as long as its profile is the active one. */
  async function shown<Result>(flag: 'isLoading' | 'isSyncing', run: () => Promise<Result>): Promise<Result> {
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
    // What was read before, or while the first import ran, is empty.
    if (before && !hasLists(before) && hasLists(status)) {
      void loadLibrary({ background: true });
      void loadPlaybacks();
    }
    return status;
  }

  const loadStatus = (): Promise<TrackerStatus | null> =>
    request({ ask: service.getStatus, take, failure: message('Failed to load {name} status'), isReading: true });

  function isStale(library: TrackerLibrary | null): boolean {
    const refreshedAt = timeOf(library?.refreshedAt);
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
          // Linked or left elsewhere, as with a code that was typed after its page here was closed.
          const { status } = store.getState();
          if (status && status.connected !== library.connected) void loadStatus();
          return library;
        },
        failure: message('Failed to load {name} library'),
        isReading: true,
      });
    return background || !canAsk() ? load() : shown('isLoading', load);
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

  /** The tracker's news, and then all that is shown of it. */
  async function sync(force: boolean): Promise<unknown> {
    if (!session.accountId || !isOnline || !canAsk()) return null;
    store.setState({ error: null });
    const orNothing = <Result>(result: Promise<Result>) => result.catch(() => undefined);
    return shown('isSyncing', () =>
      request({
        async ask() {
          const response = await service.syncNow({ force });
          const [library, status, playing] = await Promise.all([
            orNothing(service.getLibrary()),
            orNothing(service.getStatus()),
            orNothing(service.getPlaybacks()),
          ]);
          return { answer: response, library, status, playing };
        },
        take({ answer: response, library, status, playing }) {
          const playbacks = playing && (playing.playbacks ?? []);
          store.setState({
            ...(library && showLibrary(library)),
            ...(status && { status }),
            ...(playbacks && { playbacks }),
          });
          if (library || playbacks) {
            const news = { ...(library && { library }), ...(playbacks && { playbacks }) };
            writeTrackerCache(storage, id, session.profileId, news);
          }
          return response;
        },
        failure: message('{name} sync failed'),
        isReading: true,
      }),
    );
  }

  /** The link is asked how it stands when the answer to a change got lost. `found` gives the answer if that was made. */
  async function orFound<Result>(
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
        orFound(enabled ? service.enable() : service.disable(), (status) => status.enabled === enabled && status),
      take(status) {
        if (!enabled) {
          beginAnew(session);
          clearTrackerCache(storage, id, session.profileId);
        }
        return take(status);
      },
      failure: message('Failed to update {name} sync'),
    });

  async function setSettings(patch: TrackerSettings): Promise<void> {
    await request({
      ask: () =>
        orFound(service.setSettings(patch), ({ settings = {} }) => {
          const isSet = ([name, value]: [string, unknown]) => settings[name as keyof TrackerSettings] === value;
          return Object.entries(patch).every(isSet) && { settings };
        }),
      take({ settings }) {
        const { status } = store.getState();
        store.setState({ status: status && { ...status, settings }, error: null });
        // They decide what the tracker's lists hold here.
        void loadLibrary({ background: true });
      },
      failure: message('Failed to save {name} settings'),
    });
  }

  async function disconnect(): Promise<boolean> {
    const asked = session;
    await request({
      async ask() {
        await orFound(
          service.disconnect().then(() => true),
          ({ connected }) => !connected,
        );
        clearTrackerCache(storage, id, asked.profileId);
        // What still waited was for this account, and the next link may be to another.
        if (id === 'simkl') storage.removeItem(SIMKL_WRITES_KEY + asked.profileId);
      },
      take() {
        beginAnew(session);
        void loadStatus();
      },
      failure: message('Failed to disconnect {name}'),
    });
    // The end of a link begins a new session, and so does another profile, which has no use for the answer.
    return asked !== session;
  }

  /** With nothing to show. Whatever still runs is dropped, and no longer says when it ends. */
  function beginAnew(next: TrackerSession): void {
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

  /** Sees how the link stands, and now and then has the tracker's news fetched. */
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
      beginAnew(next);
      const cached = next.accountId ? readTrackerCache(storage, id, next.profileId) : null;
      if (cached?.library) store.setState({ ...showLibrary(cached.library), playbacks: cached.playbacks });
    }
    void check();
  }

  /** Follows the account, the network and the user's presence until the answer is called. */
  function connect(): Unsubscribe {
    const ends = [
      services.watchNetwork(({ isConnected }) => {
        isOnline = isConnected;
        wasOffline ||= !isConnected;
      }),
      services.reach.subscribe(() => {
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
