import { createStore } from 'zustand';
import type { AddonStream } from '#/addons/addonTypes';
import type { NetworkState } from '#/core/network';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import type { DownloadStore } from './downloadStore';
import { type DownloadRecord, type DownloadRequest, type DownloadStartResult, isShownTo } from './downloadTypes';
import type { DownloadManager } from './transfers/downloadManager';

export interface DownloadsState {
  /**
   * The active profile's; for a kid those that are known to be for kids. The list changes every second while something
   * loads; a record only when it has changed.
   */
  downloads: DownloadRecord[];
  downloadsAvailable: boolean;
  /** To draw a record, select it: `useDownloads((state) => state.getDownload(key))`. */
  getDownload(key: string): DownloadRecord | undefined;
  /** The record, when it is completed and its file is still there. */
  getExistingDownload(key: string): Promise<DownloadRecord | null>;
  startDownload(request: Omit<DownloadRequest, 'profileId' | 'isForKids'>): Promise<DownloadStartResult>;
  pauseDownload(key: string): Promise<void>;
  resumeDownload(key: string): Promise<void>;
  /** Answers whether nothing of them is left. */
  removeDownloads(keys: readonly string[]): Promise<boolean>;
  /** "wifi-only" when the profile's setting forbids the present network. */
  retryDownload(key: string): Promise<DownloadStartResult | 'wifi-only'>;
}

interface DownloadsServices {
  records: DownloadStore;
  isAvailable: boolean;
  /** Whoever has no downloads never loads the code that runs them. */
  loadManager(): Promise<DownloadManager>;
  queryStreams(type: string, id: string): Promise<AddonStream[]>;
  isWifiOnly(): boolean;
  fetchNetworkState(): Promise<NetworkState>;
}

/** The stored list, with the objects of `held` wherever nothing differs. */
function keepUnchanged(held: DownloadRecord[], stored: DownloadRecord[]): DownloadRecord[] {
  const heldByText = new Map(held.map((record) => [JSON.stringify(record), record]));
  const next = stored.map((record) => heldByText.get(JSON.stringify(record)) ?? record);
  return next.length === held.length && next.every((record, place) => record === held[place]) ? held : next;
}

export function createDownloadsState(services: DownloadsServices) {
  const { records } = services;
  let profileId: string | null = null;
  let isKid = false;
  let loading: Promise<DownloadManager> | undefined;

  function refresh(): void {
    const held = store.getState().downloads;
    const stored = profileId === null ? [] : records.list(profileId);
    // A profile may have become a kid's after something was saved in it.
    const downloads = keepUnchanged(
      held,
      stored.filter((record) => isShownTo(isKid, record)),
    );
    if (downloads !== held) store.setState({ downloads });
  }

  const keysOf = (owner: string) => records.list(owner).map(({ key }) => key);
  const hasRecords = () => profileId !== null && records.list(profileId).length > 0;

  async function settleLeft(manager: DownloadManager): Promise<void> {
    const settle = async ([from, heir]: [string, string | null]) => {
      if (heir) await manager.moveDownloads(from, heir);
      // What the disk does not let go is tried again at the next start.
      else if (!(await manager.removeDownloads(from, keysOf(from)))) return;
      records.forgetLeft(from);
    };
    await Promise.all(records.left().map(settle));
  }

  /** Noted first: the page may be closed before it is done, and the next start goes on with it. */
  function leave(from: string, heir: string | null): void {
    if (keysOf(from).length === 0) return;
    records.noteLeft(from, heir);
    run<void>(undefined, settleLeft, from);
  }

  /** An operation stays with the profile that it began for. Without a profile or the manager, `otherwise` answers. */
  async function run<Result>(
    otherwise: Result,
    operation: (manager: DownloadManager, owner: string) => Result | Promise<Result>,
    owner = profileId,
  ): Promise<Result> {
    if (owner === null || !services.isAvailable) return otherwise;
    loading ??= services.loadManager().then((manager) => {
      manager.subscribeDownloads(refresh);
      // Before a later guest adds to those of the last one.
      void settleLeft(manager);
      return manager;
    });
    const manager = await loading.catch(() => {
      console.warn('[downloads] the download manager could not be loaded');
      loading = undefined;
    });
    return manager ? operation(manager, owner) : otherwise;
  }

  const store = createStore<DownloadsState>((_set, get) => ({
    downloads: [],
    downloadsAvailable: services.isAvailable,
    getDownload: (key) => get().downloads.find((record) => record.key === key),
    getExistingDownload: async (key) =>
      get().getDownload(key) ? run(null, (manager, owner) => manager.getExistingDownload(owner, key)) : null,
    startDownload(request) {
      const isForKids = isKid || undefined;
      return run('unavailable', (manager, owner) => manager.startDownload({ ...request, isForKids, profileId: owner }));
    },
    pauseDownload: (key) => run<void>(undefined, (manager, owner) => manager.pauseDownload(owner, key)),
    resumeDownload: (key) => run<void>(undefined, (manager, owner) => manager.resumeDownload(owner, key)),
    removeDownloads: (keys) => run(false, (manager, owner) => manager.removeDownloads(owner, keys)),
    retryDownload(key) {
      const wifiOnly = services.isWifiOnly();
      return run<DownloadStartResult | 'wifi-only'>('unavailable', async (manager, owner) => {
        const { isConnected, isWifi } = await services.fetchNetworkState();
        if (wifiOnly && isConnected && !isWifi) return 'wifi-only';
        return manager.retryDownload(owner, key, { wifiOnly, queryStreams: services.queryStreams });
      });
    },
  }));

  /** Transfers of the profile before go on, and write to its list. */
  function setProfile(next: string | null, isNextKid = false): void {
    if (next === profileId && isNextKid === isKid) return;
    const isOther = next !== profileId;
    // So that these are not taken for a kid's own once the profile is a kid's.
    if (next !== null && !isNextKid) records.noteSavedByAdult(next);
    profileId = next;
    isKid = isNextKid;
    refresh();
    if (isOther && (hasRecords() || records.left().length > 0))
      run<void>(undefined, (manager, owner) => manager.reconcileDownloads(owner));
  }

  /** For when the network is back: what could not be had of a title when it was saved. */
  function completeTitles(): void {
    if (hasRecords()) run<void>(undefined, (manager, owner) => manager.completeTitles(owner));
  }

  const adoptGuestDownloads = (newOwner: string) => leave(GUEST_PROFILE_ID, newOwner);
  /** Of a profile that is gone. */
  const removeAllOf = (owner: string) => leave(owner, null);

  return { store, setProfile, completeTitles, adoptGuestDownloads, removeAllOf };
}
