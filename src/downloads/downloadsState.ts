import { createStore } from 'zustand';
import type { AddonStream } from '#/addons/addonTypes';
import type { NetworkState } from '#/core/network';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import type { DownloadStore } from './downloadStore';
import { type DownloadRecord, type DownloadRequest, type DownloadStartResult, isShownTo } from './downloadTypes';
import type { DownloadManager } from './transfers/downloadManager';

export interface DownloadsState {
  /**
   * The active profile's downloads; for a kid only those known to be for kids. The list is replaced every second while
   * a download runs, but unchanged records stay the same objects.
   */
  downloads: DownloadRecord[];
  downloadsAvailable: boolean;
  /** To render one record: `useDownloads((state) => state.getDownload(key))`. */
  getDownload(key: string): DownloadRecord | undefined;
  /** Returns the record if it is completed and its file exists. */
  getExistingDownload(key: string): Promise<DownloadRecord | null>;
  startDownload(request: Omit<DownloadRequest, 'profileId' | 'isForKids'>): Promise<DownloadStartResult>;
  pauseDownload(key: string): Promise<void>;
  resumeDownload(key: string): Promise<void>;
  /** Returns whether all records and files were deleted. */
  removeDownloads(keys: readonly string[]): Promise<boolean>;
  /** Returns "wifi-only" if the profile's setting forbids the current network. */
  retryDownload(key: string): Promise<DownloadStartResult | 'wifi-only'>;
}

interface DownloadsServices {
  records: DownloadStore;
  isAvailable: boolean;
  /** Loaded on demand, so never for profiles without downloads. */
  loadManager(): Promise<DownloadManager>;
  queryStreams(type: string, id: string): Promise<AddonStream[]>;
  isWifiOnly(): boolean;
  fetchNetworkState(): Promise<NetworkState>;
}

/** Returns `stored`, but with the objects of `held` for unchanged records. */
function keepUnchanged(held: DownloadRecord[], stored: DownloadRecord[]): DownloadRecord[] {
  const heldByText = new Map(held.map((record) => [JSON.stringify(record), record]));
  const next = stored.map((record) => heldByText.get(JSON.stringify(record)) ?? record);
  return next.length === held.length && next.every((record, index) => record === held[index]) ? held : next;
}

export function createDownloadsState(services: DownloadsServices) {
  const { records } = services;
  let profileId: string | null = null;
  let isKid = false;
  let loading: Promise<DownloadManager> | undefined;

  function refresh(): void {
    const held = store.getState().downloads;
    const stored = profileId === null ? [] : records.list(profileId);
    // Even the profile's own downloads are filtered, since it may have become a kid's after a download.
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
      // Files that could not be deleted are tried again at the next start.
      else if (!(await manager.removeDownloads(from, keysOf(from)))) return;
      records.forgetLeft(from);
    };
    await Promise.all(records.left().map(settle));
  }

  /**
   * Moves a former profile's downloads to `heir`, or deletes them if it is null. The task is stored first, so that the
   * next start resumes it if the page closes.
   */
  function leave(from: string, heir: string | null): void {
    if (keysOf(from).length === 0) return;
    records.noteLeft(from, heir);
    run<void>(undefined, settleLeft, from);
  }

  /**
   * Runs `operation` for the profile that is active at the call, even if the user switches profiles meanwhile. Returns
   * `otherwise` without a profile or manager.
   */
  async function run<Result>(
    otherwise: Result,
    operation: (manager: DownloadManager, owner: string) => Result | Promise<Result>,
    owner = profileId,
  ): Promise<Result> {
    if (owner === null || !services.isAvailable) return otherwise;
    loading ??= services.loadManager().then((manager) => {
      manager.subscribeDownloads(refresh);
      // Resumes interrupted moves before a new guest starts downloads, which would be moved too.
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

  /** Transfers of the former profile continue, and update its list. */
  function setProfile(next: string | null, isNextKid = false): void {
    if (next === profileId && isNextKid === isKid) return;
    const isOther = next !== profileId;
    // Marks the records as an adult's. Without that, all of them would be shown if the profile became a kid's.
    if (next !== null && !isNextKid) records.noteSavedByAdult(next);
    profileId = next;
    isKid = isNextKid;
    refresh();
    if (isOther && (hasRecords() || records.left().length > 0))
      run<void>(undefined, (manager, owner) => manager.reconcileDownloads(owner));
  }

  /** Loads posters and metadata that were missing when the title was downloaded. */
  function completeTitles(): void {
    if (hasRecords()) run<void>(undefined, (manager, owner) => manager.completeTitles(owner));
  }

  const adoptGuestDownloads = (newOwner: string) => leave(GUEST_PROFILE_ID, newOwner);
  /** For a deleted profile. */
  const removeAllOf = (owner: string) => leave(owner, null);

  return { store, setProfile, completeTitles, adoptGuestDownloads, removeAllOf };
}
