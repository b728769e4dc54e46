import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Unsubscribe } from '#/platform/subscription';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { addonChange } from '../links/addonSummaries';
import { describeAddonFailure } from '../protocol/addonHttp';
import { createAddonAccountSync } from './addonAccountSync';
import { withProfileSwitches } from './addonListOps';
import { createAddonSeeding } from './addonSeeding';
import { AccountChangedError, type AddonStoreServices, type AddonsState, type ShownList } from './addonStoreTypes';
import { UNKNOWN_SEED } from './defaultAddonSeeds';
import { isValidStoredManifest, repairStoredManifests } from './manifestParsing';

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
  let shown = viewOf(service.collapseDuplicates(service.getInstalledAddons()).list);

  function show(more: Partial<AddonsState> = {}): void {
    shown = viewOf(service.getInstalledAddons(), shown);
    store.setState({ ...more, addons: shown.addons, activeAddons: shown.active });
    if (!hasTriedRepair && shown.addons.some(({ manifest }) => !isValidStoredManifest(manifest))) void repair();
  }

  function edit(change: () => void): void {
    change();
    show();
    accountSync.push();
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
    const isSameAccount = watchAccount();
    return service.fetchManifest(manifestUrl).finally(() => {
      if (!isSameAccount()) throw new AccountChangedError('The account changed while an addon was fetched');
    });
  }

  /** Once in a run: fetches anew what can't be read, and puts it into the list as it is by then. */
  async function repair(): Promise<void> {
    hasTriedRepair = true;
    const isSameAccount = watchAccount();
    const { list, repaired } = await repairStoredManifests(shown.addons, service.fetchManifest);
    if (repaired === 0 || !isSameAccount()) return;
    const manifests = new Map(list.map(({ manifestUrl, manifest }) => [manifestUrl, manifest]));
    const mended = service.getInstalledAddons().map((addon) => {
      const manifest = manifests.get(addon.manifestUrl);
      return manifest && !isValidStoredManifest(addon.manifest) ? { ...addon, manifest } : addon;
    });
    edit(() => service.saveInstalledAddons(mended));
  }

  function followAccount(): void {
    const { user, isGuest } = account.getState();
    const accountId = user?.id ?? null;
    if (accountId !== owner.accountId) {
      owner = { accountId };
      accountSync.beginAccount();
    }
    if (!user && isGuest) seeding.seedGuest();
    accountSync.updateRetry();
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
      if (deferSync) accountSync.noteEdit();
      else accountSync.push();
    } else if (previous?.manifestUrl !== manifestUrl) {
      // Set up anew, with other settings in its address. The outcome gives the caller no reason to push.
      accountSync.push();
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
        accountSync.push();
        return addon;
      }),

    installAddonWithOutcome: async (manifestUrl, { deferSync = false } = {}) =>
      installFetched(manifestUrl, await fetchManifest(manifestUrl), deferSync),

    async updateAddon(manifestUrl, { deferSync = false } = {}) {
      if (!isInstalled(manifestUrl)) return undefined;
      const manifest = await fetchManifest(manifestUrl);
      return isInstalled(manifestUrl) ? installFetched(manifestUrl, manifest, deferSync) : undefined;
    },

    pushAddonList: () => accountSync.push(),
    removeAddon: (id) => edit(() => service.removeAddon(id)),
    toggleAddon: (id, isOn) => edit(() => service.toggleAddon(id, isOn)),
    toggleAddonCapability: (id, capability) => edit(() => service.toggleAddonCapability(id, capability)),
    reorderAddons: (ids) => edit(() => service.reorderAddons(ids)),

    async restoreDefaults() {
      const missing = seeding.missingSeeds();
      if (missing.length === 0) return;
      await whileLoading(() => seeding.installSeeds(missing, 'Restore'));
      seeding.markSeeded();
    },

    queryAllStreams: (...query) => service.queryAllStreams(store.getState().activeAddons, ...query),
    pullAddons: () => accountSync.pullAddons(),
  }));

  const shownList: ShownList = { accountId: () => owner.accountId, watchAccount, show, fetchManifest };
  const seeding = createAddonSeeding(service, shownList, () => accountSync.push());
  const accountSync = createAddonAccountSync(services, {
    ...shownList,
    store,
    whileLoading,
    takeAccountList: seeding.takeAccountList,
  });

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
