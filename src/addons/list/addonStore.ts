import { createStore, type StoreApi } from 'zustand/vanilla';
import { isConfirmed } from '#/core/session/authService';
import type { Unsubscribe } from '#/platform/subscription';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { type AddonInstallOutcome, addonChange, needsSetupReason } from '../links/addonSummaries';
import { describeAddonFailure } from '../protocol/addonHttp';
import { needsSetup } from '../protocol/addonProtocolHelpers';
import { createAddonAccountSync } from './addonAccountSync';
import type { AddonEdit } from './addonEdits';
import { collapseDuplicateAddons, isCapabilityDisabled, withProfileSwitches } from './addonListOps';
import { createAddonSeeding } from './addonSeeding';
import { AccountChangedError, type AddonStoreServices, type AddonsState, type ShownList } from './addonStoreTypes';
import { UNKNOWN_SEED } from './defaultAddonSeeds';
import { fetchUnreadableManifests, isValidStoredManifest } from './manifestParsing';

interface ListView {
  addons: InstalledAddon[];
  /** What the active profile switched off. */
  ids: string;
  active: InstalledAddon[];
}

/**
 * The installed add-ons, in step with the account. The list itself is the stored one: every operation lets the service
 * change it and then shows what is stored, and whoever has waited for anything reads it anew.
 */
export function createAddonStore(services: AddonStoreServices) {
  const { service, account, settings } = services;
  /** Another object with every change of the account, also back to the same one. */
  let owner: { accountId: string | null } = { accountId: null };
  /** Whose address is not confirmed yet. */
  let waitingId: string | undefined;
  let loads = 0;
  let hasTriedRepair = false;

  function watchAccount(): () => boolean {
    const own = owner;
    return () => own === owner;
  }

  const switchedOff = () => settings.getState().settings.disabledAddonIds ?? [];

  /** Screens ask for sources anew when they get another list, so it is made anew only for a reason. */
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

  /** Once in a run: fetches anew what can't be read, and puts it into the list as it is by then. */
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
    // The address may be a mistyped one, and add-ons' links hold keys.
    const accountId = user && isConfirmed(user) ? user.id : null;
    // Another device may have given the account a list by now.
    if (accountId && accountId === waitingId) service.noteGathered();
    waitingId = accountId ? undefined : user?.id;
    if (accountId !== owner.accountId) {
      owner = { accountId };
      accountSync.beginAccount();
      if (accountId) void store.getState().pullAddons();
    }
    if (!user && isGuest) seeding.seedGuest();
  }

  function putFetched(kind: 'install' | 'update', manifestUrl: string, manifest: AddonManifest): AddonInstallOutcome {
    const previous = installedFrom(manifestUrl) ?? service.getInstalledAddons().find(({ id }) => id === manifest.id);
    put(kind, manifestUrl, manifest);
    return {
      name: manifest.name || manifest.id,
      status: addonChange(previous?.manifest, manifest),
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
    pullAddons: () => whileLoading(accountSync.bringTogether),
  }));

  const shownList: ShownList = { accountId: () => owner.accountId, watchAccount, show, fetchManifest };
  const seeding = createAddonSeeding(service, shownList, edit);
  const accountSync = createAddonAccountSync(services, shownList, seeding);

  /** Follows the account until the answer is called. */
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
    if (UNKNOWN_SEED) {
      service.learnSeedManifest(UNKNOWN_SEED).then(
        (isNews) => isNews && show(),
        (error) => console.warn('[Addon] The default metadata addon did not answer:', describeAddonFailure(error)),
      );
    }
    return () => {
      for (const end of ends) end();
    };
  }

  return { store, connect };
}
