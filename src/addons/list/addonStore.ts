import { createStore, type StoreApi } from 'zustand/vanilla';
import { failureWords } from '#/core/requests/requestClient';
import type { AuthState } from '#/core/session/authStore';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import type { SettingsState } from '#/core/settings/settingsStore';
import type { AddonSyncEvent } from '#/core/syncBuses';
import type { Unsubscribe } from '#/platform/subscription';
import type { AddonService } from '../addonService';
import type { AddonManifest, AddonStream, InstalledAddon } from '../addonTypes';
import { type AddonInstallOutcome, addonChange } from '../links/addonSummaries';
import { describeAddonFailure } from '../protocol/addonHttp';
import { renumbered, withProfileSwitches } from './addonListOps';
import type { AddonListSync } from './addonListSync';
import { addonSyncId } from './addonListSync';
import { type PullRetryServices, startPullRetry } from './addonPullRetry';
import { type AddonSeed, UNKNOWN_SEED } from './defaultAddonSeeds';
import { readInstalledAddons } from './installedAddons';
import { isValidStoredManifest, repairStoredManifests } from './manifestParsing';

type QueryAllStreams = AddonService['queryAllStreams'];
type QueryArguments = Parameters<QueryAllStreams> extends [unknown, ...infer Rest] ? Rest : never;

export interface AddonsState {
  /** In the user's order, with the account's switches. */
  addons: InstalledAddon[];
  /** The same list with what the active profile switched off. */
  activeAddons: InstalledAddon[];
  isLoading: boolean;
  /** The account's list could not be read. It is being tried again. */
  pullFailed: boolean;
  listSource: 'cached' | 'account' | 'guest_default';
  installAddon(manifestUrl: string, manifest?: AddonManifest): Promise<InstalledAddon>;
  /** For several in a row: `deferSync` leaves the push to `pushAddonList` at their end. */
  installAddonWithOutcome(manifestUrl: string, options?: { deferSync?: boolean }): Promise<AddonInstallOutcome>;
  /** The same for an add-on of the list. Nothing comes of it when the user removed that one meanwhile. */
  updateAddon(manifestUrl: string, options?: { deferSync?: boolean }): Promise<AddonInstallOutcome | undefined>;
  pushAddonList(): void;
  removeAddon(id: string): void;
  toggleAddon(id: string, isOn: boolean): void;
  toggleAddonCapability(id: string, capability: string): void;
  /** Takes every id. */
  reorderAddons(ids: readonly string[]): void;
  restoreDefaults(): Promise<void>;
  queryAllStreams(...query: QueryArguments): Promise<AddonStream[]>;
  /** Whether the account answered. */
  pullAddons(): Promise<boolean>;
}

interface Watched<State> {
  getState(): State;
  subscribe(listener: () => void): Unsubscribe;
}

export interface AddonStoreServices extends Omit<PullRetryServices, 'pull'> {
  service: AddonService;
  sync: AddonListSync;
  account: Watched<Pick<AuthState, 'user' | 'isGuest'>>;
  settings: Watched<Pick<SettingsState, 'settings'>>;
  subscribeAddonSync(listener: (event: AddonSyncEvent) => void | Promise<void>): Unsubscribe;
}

interface ListView {
  addons: InstalledAddon[];
  /** What the active profile switched off. */
  ids: string;
  active: InstalledAddon[];
}

/** The user signed out or in while something was fetched for them. */
export class AccountChangedError extends Error {
  override name = 'AccountChangedError';
}

/**
 * The installed add-ons, in step with the account. The list itself is the stored one: every operation lets the service
 * change it and then shows what is stored, and whoever has waited for anything reads it anew.
 *
 * The account's list replaces the device's, but not while an edit is on its way to the account, and never by an answer
 * that was asked for before the last change or under another account. An empty one replaces nothing.
 */
export function createAddonStore(services: AddonStoreServices) {
  const { service, sync, account, settings } = services;
  let accountId: string | null = null;
  /** Grows with every change of the account. */
  let generation = 0;
  /** Grows with every change of the list that did not come with the account's whole list. */
  let changes = 0;
  /** How often the user changed the account's list here, and how many of these changes were sent. */
  let edits = 0;
  let sentEdits = 0;
  /** The account's list was passed over for the sake of an edit that was still to be sent. */
  let owesPull = false;
  let pulls = 0;
  let newestPull = 0;
  let loads = 0;
  let hasTriedRepair = false;
  let isConnected = false;
  let retry: { user: unknown; end: Unsubscribe } | null = null;

  const hasUnsentEdits = () => edits > sentEdits;
  const switchedOff = () => settings.getState().settings.disabledAddonIds ?? [];

  /** Screens ask for sources anew when they get another list, so it is made anew only for a reason. */
  function viewOf(addons: InstalledAddon[], before?: ListView): ListView {
    const ids = switchedOff().join(' ');
    if (before?.addons === addons && before.ids === ids) return before;
    return { addons, ids, active: withProfileSwitches(addons, switchedOff()) };
  }
  let shown = viewOf(service.collapseDuplicates(service.getInstalledAddons()).list);

  function show(more: Partial<AddonsState> = {}): void {
    shown = viewOf(service.getInstalledAddons(), shown);
    store.setState({ ...more, addons: shown.addons, activeAddons: shown.active });
    if (!hasTriedRepair && shown.addons.some(({ manifest }) => !isValidStoredManifest(manifest))) void repair();
  }

  function noteEdit(): void {
    changes += 1;
    if (accountId) edits += 1;
  }

  /** Sends the list as it is stored by then, so that nothing which happens meanwhile is undone. */
  function push(): void {
    noteEdit();
    if (!accountId) return;
    const own = generation;
    const send = async () => {
      const sending = edits;
      try {
        await sync.pushAddons(service.getInstalledAddons(), service.getListUpdatedAt());
      } finally {
        if (own === generation) sentEdits = Math.max(sentEdits, sending);
      }
      // The account turns down a list that is older than its own, and tells nobody again what it has.
      if (own === generation && owesPull && !hasUnsentEdits()) void pullAddons();
    };
    sync.debouncedPush(send, 'addons');
  }

  function edit(change: () => void): void {
    change();
    show();
    push();
  }

  async function whileLoading<Result>(operation: () => Promise<Result>): Promise<Result> {
    loads += 1;
    store.setState({ isLoading: true });
    try {
      return await operation();
    } finally {
      loads -= 1;
      store.setState({ isLoading: loads > 0 });
    }
  }

  async function fetchManifest(manifestUrl: string): Promise<AddonManifest> {
    const own = generation;
    return service.fetchManifest(manifestUrl).finally(() => {
      if (own !== generation) throw new AccountChangedError('The account changed while an addon was fetched');
    });
  }

  /** Each with a manifest of its own day. One that fails leaves the others alone. */
  async function installSeeds(seeds: readonly AddonSeed[], what: string): Promise<void> {
    let installed = 0;
    for (const { id, manifestUrl } of seeds) {
      try {
        await service.installAddon(manifestUrl, { ...(await fetchManifest(manifestUrl)), seededAs: id });
        installed += 1;
      } catch (error) {
        if (error instanceof AccountChangedError) throw error;
        console.warn(`[Addon] ${what} of ${id} failed:`, describeAddonFailure(error));
      }
    }
    if (installed === 0) return;
    show();
    push();
  }

  const markSeeded = () => service.markDefaultsSeeded(accountId ?? GUEST_PROFILE_ID);

  function seed(more: Partial<AddonsState> = {}): void {
    service.saveInstalledAddons(service.buildDefaultAddons());
    markSeeded();
    show(more);
  }

  function takeAccountList(received: InstalledAddon[], hasAccountSeeded: boolean): void {
    if (received.length > 0) {
      const { list, removed } = service.collapseDuplicates(received);
      if (removed === 0) service.saveInstalledAddons(list);
      markSeeded();
      show();
      if (removed > 0) push();
    } else if (service.collapseDuplicates(service.getInstalledAddons()).list.length > 0) {
      markSeeded();
      push();
    } else if (hasAccountSeeded) markSeeded();
    else if (accountId && !service.hasSeededDefaults(accountId)) {
      seed();
      push();
    }
  }

  async function pull(): Promise<void> {
    pulls += 1;
    const own = { generation, changes, pull: pulls, isTooEarly: hasUnsentEdits() };
    const { addons, addonsSeededAt, removedDefaultAddonIds } = await sync.pullAddons();
    if (own.generation !== generation || own.pull < newestPull) return;
    newestPull = own.pull;
    store.setState({ listSource: 'account' });
    owesPull = hasUnsentEdits();
    if (owesPull) return;
    // The account may have answered before it got the last change.
    if (own.isTooEarly || own.changes !== changes) return pull();
    takeAccountList(readInstalledAddons(addons), addonsSeededAt !== null);
    if (!removedDefaultAddonIds || !accountId) return;
    const missing = service.getMissingDefaultSeeds(service.getInstalledAddons());
    const lost = missing.filter(({ id }) => !removedDefaultAddonIds.includes(id));
    if (lost.length > 0) await installSeeds(lost, 'Self-heal');
  }

  async function pullAddons(): Promise<boolean> {
    const own = generation;
    const finish = (pullFailed: boolean) => {
      if (own !== generation) return;
      store.setState({ pullFailed });
      updateRetry();
    };
    return whileLoading(async () => {
      try {
        await pull();
        finish(false);
        return true;
      } catch (error) {
        if (own === generation) console.warn('[Addon] Pull failed:', failureWords(error));
        finish(true);
        return false;
      }
    });
  }

  function updateRetry(): void {
    const user = isConnected && store.getState().pullFailed ? account.getState().user : null;
    if (user === (retry?.user ?? null)) return;
    retry?.end();
    retry = user && { user, end: startPullRetry({ ...services, pull: pullAddons }) };
  }

  /** Once in a run: fetches anew what can't be read, and puts it into the list as it is by then. */
  async function repair(): Promise<void> {
    hasTriedRepair = true;
    const own = generation;
    const { list, repaired } = await repairStoredManifests(shown.addons, service.fetchManifest);
    if (repaired === 0 || own !== generation) return;
    const manifests = new Map(list.map(({ manifestUrl, manifest }) => [manifestUrl, manifest]));
    const mended = service.getInstalledAddons().map((addon) => {
      const manifest = manifests.get(addon.manifestUrl);
      return manifest && !isValidStoredManifest(addon.manifest) ? { ...addon, manifest } : addon;
    });
    edit(() => service.saveInstalledAddons(mended));
  }

  async function onSyncEvent(event: AddonSyncEvent): Promise<void> {
    if (!accountId) return;
    if (event.type === 'changed') {
      await pullAddons();
      return;
    }
    const list = service.getInstalledAddons();
    const kept = list.filter((addon) => addonSyncId(addon) !== event.id);
    if (kept.length === list.length) return;
    // A pull that is under way may still bring it back.
    changes += 1;
    service.saveInstalledAddons(renumbered(kept));
    show();
  }

  function followAccount(): void {
    const { user, isGuest } = account.getState();
    const id = user?.id ?? null;
    if (id !== accountId) {
      accountId = id;
      generation += 1;
      sentEdits = edits;
      show({ pullFailed: false, listSource: 'cached' });
      if (id) void pullAddons();
    }
    if (!user && isGuest && !service.hasSeededDefaults(GUEST_PROFILE_ID)) {
      if (service.getInstalledAddons().length > 0) markSeeded();
      else seed({ listSource: 'guest_default' });
    }
    updateRetry();
  }

  async function installFetched(manifestUrl: string, manifest: AddonManifest, deferSync: boolean) {
    const before = service.getInstalledAddons();
    const previous =
      before.find((addon) => addon.manifestUrl === manifestUrl) ??
      before.find((addon) => addon.manifest.id === manifest.id);
    const installed = await service.installAddon(manifestUrl, manifest);
    show();
    const status = addonChange(previous?.manifest, installed.manifest);
    if (status !== 'unchanged') {
      if (deferSync) noteEdit();
      else push();
    } else if (previous?.manifestUrl !== manifestUrl) {
      // Set up anew, with other settings in its address. The outcome gives the caller no reason to push.
      push();
    }
    return { name: manifest.name || manifest.id, status, from: previous?.manifest.version, to: manifest.version };
  }

  const isInstalled = (url: string) => service.getInstalledAddons().some(({ manifestUrl }) => manifestUrl === url);

  const store: StoreApi<AddonsState> = createStore<AddonsState>(() => ({
    addons: shown.addons,
    activeAddons: shown.active,
    isLoading: false,
    pullFailed: false,
    listSource: 'cached',

    installAddon: (manifestUrl, given) =>
      whileLoading(async () => {
        const addon = await service.installAddon(manifestUrl, given ?? (await fetchManifest(manifestUrl)));
        show();
        push();
        return addon;
      }),

    installAddonWithOutcome: async (manifestUrl, { deferSync = false } = {}) =>
      installFetched(manifestUrl, await fetchManifest(manifestUrl), deferSync),

    async updateAddon(manifestUrl, { deferSync = false } = {}) {
      if (!isInstalled(manifestUrl)) return undefined;
      const manifest = await fetchManifest(manifestUrl);
      return isInstalled(manifestUrl) ? installFetched(manifestUrl, manifest, deferSync) : undefined;
    },

    pushAddonList: push,
    removeAddon: (id) => edit(() => service.removeAddon(id)),
    toggleAddon: (id, isOn) => edit(() => service.toggleAddon(id, isOn)),
    toggleAddonCapability: (id, capability) => edit(() => service.toggleAddonCapability(id, capability)),
    reorderAddons: (ids) => edit(() => service.reorderAddons(ids)),

    async restoreDefaults() {
      const missing = service.getMissingDefaultSeeds(service.getInstalledAddons());
      if (missing.length === 0) return;
      await whileLoading(() => installSeeds(missing, 'Restore'));
      markSeeded();
    },

    queryAllStreams: (...query) => service.queryAllStreams(store.getState().activeAddons, ...query),
    pullAddons,
  }));

  /** Follows the account until the answer is called. */
  function connect(): Unsubscribe {
    isConnected = true;
    const ends = [
      account.subscribe(followAccount),
      settings.subscribe(() => {
        if (viewOf(shown.addons, shown) !== shown) show();
      }),
      services.subscribeAddonSync(onSyncEvent),
    ];
    show();
    followAccount();
    if (UNKNOWN_SEED) {
      service.learnSeedManifest(UNKNOWN_SEED).then(
        (isNews) => isNews && show(),
        (error) => console.warn('[Addon] The default metadata addon did not answer:', describeAddonFailure(error)),
      );
    }
    return () => {
      isConnected = false;
      updateRetry();
      for (const end of ends) end();
    };
  }

  return { store, connect };
}
