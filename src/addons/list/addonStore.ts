import { createStore, type StoreApi } from 'zustand/vanilla';
import { isEmailVerified } from '#/core/session/authService';
import type { Unsubscribe } from '#/platform/subscription';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { type AddonInstallOutcome, addonChange, needsSetupReason } from '../links/addonSummaries';
import { describeAddonFailure } from '../protocol/addonHttp';
import { needsSetup } from '../protocol/addonProtocolHelpers';
import { createAddonAccountSync } from './addonAccountSync';
import type { AddonEdit } from './addonEdits';
import { addonUrlKey, collapseDuplicateAddons, isCapabilityDisabled, withProfileSwitches } from './addonListOps';
import { createAddonSeeding } from './addonSeeding';
import {
  AccountChangedError,
  type AddonStoreInternals,
  type AddonStoreServices,
  type AddonsState,
} from './addonStoreTypes';
import { UNFETCHED_SEED } from './defaultAddonSeeds';
import { fetchUnreadableManifests, isValidStoredManifest } from './manifestParsing';

interface ListView {
  addons: InstalledAddon[];
  /** Ids that the active profile switched off, separated by spaces. */
  ids: string;
  active: InstalledAddon[];
}

/**
 * The installed add-ons, synced with the account. The stored list is the source of truth: every operation changes it
 * through `service` and then updates the state. After an `await`, the stored list must be read again.
 */
export function createAddonStore(services: AddonStoreServices) {
  const { service, account, settings } = services;
  /** Replaced whenever the account changes, so that signing out and in again counts as a change too. */
  let owner: { accountId: string | null } = { accountId: null };
  /** Whether the list belongs to a guest, or to a new account whose email address isn't confirmed yet. */
  let isGuestsList = false;
  let loads = 0;
  let hasTriedRepair = false;

  function watchAccount(): () => boolean {
    const own = owner;
    return () => own === owner;
  }

  const switchedOff = () => settings.getState().settings.disabledAddonIds ?? [];

  /** Returns the same object if nothing changed, since screens reload their sources when the list changes. */
  function viewOf(addons: InstalledAddon[], before?: ListView): ListView {
    const ids = switchedOff().join(' ');
    if (before?.addons === addons && before.ids === ids) return before;
    return { addons, ids, active: withProfileSwitches(addons, switchedOff()) };
  }
  const stored = service.getInstalledAddons();
  const single = collapseDuplicateAddons(stored);
  if (single !== stored) service.saveInstalledAddons(single);
  let shown = viewOf(service.getInstalledAddons());

  function show(more: Partial<AddonsState> = {}): void {
    shown = viewOf(service.getInstalledAddons(), shown);
    store.setState({ ...more, addons: shown.addons, activeAddons: shown.active });
    if (!hasTriedRepair && shown.addons.some(({ manifest }) => !isValidStoredManifest(manifest))) void repair();
  }

  function edit(...edits: AddonEdit[]): void {
    const hasAccount = owner.accountId !== null;
    service.edit(edits, hasAccount);
    show();
    if (hasAccount) accountSync.sendSoon();
  }

  const put = (kind: 'install' | 'update', manifestUrl: string, manifest: AddonManifest) =>
    edit({ kind, manifestUrl, manifest, at: new Date().toISOString() });

  const installedFrom = (url: string) => service.getInstalledAddons().find(({ manifestUrl }) => manifestUrl === url);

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
    const isSameAccount = watchAccount();
    return service.fetchManifest(manifestUrl).finally(() => {
      if (!isSameAccount()) throw new AccountChangedError('The account changed while an addon was fetched');
    });
  }

  /** Fetches unreadable manifests again, at most once per start of the app. */
  async function repair(): Promise<void> {
    hasTriedRepair = true;
    const isSameAccount = watchAccount();
    const repaired = await fetchUnreadableManifests(shown.addons, service.fetchManifest);
    if (!isSameAccount()) return;
    const at = new Date().toISOString();
    if (repaired.length > 0) edit(...repaired.map((one) => ({ kind: 'update' as const, ...one, at })));
  }

  function followAccount(): void {
    const { user, isGuest } = account.getState();
    // Accounts with an unconfirmed email address aren't synced: it may be mistyped, and add-on URLs may contain API
    // keys.
    const accountId = user && isEmailVerified(user) ? user.id : null;
    // A guest's new account may already have a list from another device. The add-ons that were installed here are added
    // to that list. If the guest has signed in to another account, none are left here.
    if (accountId && isGuestsList) service.queueGuestAddons();
    isGuestsList = !accountId && (isGuest || user !== null);
    if (accountId !== owner.accountId) {
      owner = { accountId };
      accountSync.beginAccount();
      if (accountId) void store.getState().pullAddons();
    }
    if (!user && isGuest) seeding.seedGuest();
  }

  function putFetched(kind: 'install' | 'update', manifestUrl: string, manifest: AddonManifest): AddonInstallOutcome {
    const previous = installedFrom(manifestUrl) ?? service.getInstalledAddons().find(({ id }) => id === manifest.id);
    // The new URL may contain another API key.
    const hasNewUrl = previous !== undefined && addonUrlKey(previous.manifestUrl) !== addonUrlKey(manifestUrl);
    put(kind, manifestUrl, manifest);
    return {
      name: manifest.name || manifest.id,
      status: hasNewUrl ? 'updated' : addonChange(previous?.manifest, manifest),
      from: previous?.manifest.version,
      to: manifest.version,
      ...(needsSetup(manifest) && { reason: needsSetupReason() }),
    };
  }

  const store: StoreApi<AddonsState> = createStore<AddonsState>(() => ({
    addons: shown.addons,
    activeAddons: shown.active,
    isLoading: false,
    pullFailed: false,
    listSource: 'cached',

    fetchManifest,
    installAddon: (manifestUrl, given) =>
      whileLoading(async () => {
        put('install', manifestUrl, given ?? (await fetchManifest(manifestUrl)));
        return installedFrom(manifestUrl)!;
      }),

    async installAddonWithOutcome(manifestUrl) {
      const manifest = await fetchManifest(manifestUrl);
      return putFetched('install', manifestUrl, manifest);
    },

    async updateAddon(manifestUrl) {
      if (!installedFrom(manifestUrl)) return undefined;
      const manifest = await fetchManifest(manifestUrl);
      return installedFrom(manifestUrl) && putFetched('update', manifestUrl, manifest);
    },

    removeAddon: (id) => edit({ kind: 'remove', id }),
    toggleAddon: (id, enabled) => edit({ kind: 'switch', id, enabled }),
    toggleAddonCapability(id, capability) {
      const addon = service.getInstalledAddons().find((one) => one.id === id);
      if (addon) edit({ kind: 'capability', id, capability, enabled: isCapabilityDisabled(addon, capability) });
    },
    reorderAddons: (ids) => edit({ kind: 'order', ids }),
    restoreDefaults: () => whileLoading(seeding.restore),

    queryAllStreams: (...query) => service.queryAllStreams(store.getState().activeAddons, ...query),
    pullAddons: () => whileLoading(accountSync.syncLists),
  }));

  const internals: AddonStoreInternals = { accountId: () => owner.accountId, watchAccount, show, fetchManifest };
  const seeding = createAddonSeeding(service, internals, edit);
  const accountSync = createAddonAccountSync(services, internals, seeding);

  function connect(): Unsubscribe {
    const ends = [
      account.subscribe(followAccount),
      settings.subscribe(() => {
        if (viewOf(shown.addons, shown) !== shown) show();
      }),
      accountSync.connect(),
    ];
    show();
    followAccount();
    if (UNFETCHED_SEED) {
      service.learnSeedManifest(UNFETCHED_SEED).then(
        (hasChanged) => hasChanged && show(),
        (error) => console.warn('[Addon] The default metadata addon did not answer:', describeAddonFailure(error)),
      );
    }
    return () => {
      for (const end of ends) end();
    };
  }

  return { store, connect };
}
