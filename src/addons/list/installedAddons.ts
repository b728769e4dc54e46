import { readActiveSettings } from '#/core/settings/storedSettings';
import type { KeyValueStorage } from '#/core/storage';
import { isRecord } from '#/core/values/records';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { checkedFields, number, text, texts } from '../checkedFields';
import { collapseDuplicateAddons, renumbered, upsertInstalledAddon, withProfileSwitches } from './addonListOps';
import { type AddonSeed, atPresentAddress, DEFAULT_ADDON_SEEDS, seedOf } from './defaultAddonSeeds';
import { readManifest } from './manifestParsing';

const LIST_KEY = 'installedAddons';
const UPDATED_KEY = 'addonsListUpdatedAt';
const UNSENT_KEY = 'addonsListUnsent';
const FETCHED_SEED_KEY = 'kinzo.defaultAddon.v1';
const seededKey = (userKey: string) => `addonsDefaultsSeeded_v1_${userKey}`;

const ENTRY_FIELDS = { id: text, manifestUrl: text, sortOrder: number, disabledCapabilities: texts };

/** A list from the device or the account. A manifest that can't be read is left empty, for the repair to find. */
export function readInstalledAddons(value: unknown): InstalledAddon[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).map((entry) => {
    const manifest = readManifest(entry.manifest) ?? { id: '' };
    const enabled = entry.enabled !== false;
    const isAsStored = entry.manifest === manifest && entry.enabled === enabled;
    return checkedFields<InstalledAddon>(isAsStored ? entry : { ...entry, manifest, enabled }, ENTRY_FIELDS);
  });
}

const isoNow = () => new Date().toISOString();

/**
 * The device's list of add-ons. Every operation reads the stored list, changes it and saves it in one go, so that
 * whatever was saved meanwhile is never lost.
 */
export function createInstalledAddons(
  storage: KeyValueStorage,
  fetchManifest: (manifestUrl: string) => Promise<AddonManifest>,
) {
  /** The list is long and asked for with every title: the same stored text is read only once. */
  let last: { stored: string | null; list: InstalledAddon[] } = { stored: null, list: [] };

  function getInstalledAddons(): InstalledAddon[] {
    const stored = storage.getItem(LIST_KEY);
    if (stored !== last.stored) {
      const fetched = storage.getJSON<AddonSeed>(FETCHED_SEED_KEY);
      const list = readInstalledAddons(storage.getJSON(LIST_KEY)).map((addon) => atPresentAddress(addon, fetched));
      last = { stored, list };
    }
    return last.list;
  }

  function saveInstalledAddons(list: InstalledAddon[]): void {
    storage.setJSON(LIST_KEY, list);
    storage.setItem(UPDATED_KEY, isoNow());
  }

  function changeAddon(id: string, change: (addon: InstalledAddon) => Partial<InstalledAddon>): InstalledAddon[] {
    const list = getInstalledAddons();
    if (!list.some((addon) => addon.id === id)) return list;
    const changed = list.map((addon) => (addon.id === id ? { ...addon, ...change(addon) } : addon));
    saveInstalledAddons(changed);
    return changed;
  }

  return {
    getInstalledAddons,
    saveInstalledAddons,

    /** The list with the switches of the active profile. */
    getActiveAddons(): InstalledAddon[] {
      const ids = readActiveSettings(storage)?.disabledAddonIds;
      return withProfileSwitches(getInstalledAddons(), Array.isArray(ids) ? ids : []);
    },

    getListUpdatedAt: () => storage.getItem(UPDATED_KEY) ?? undefined,

    /** Whether the list has a change that the account has not got. */
    isListUnsent: () => storage.getItem(UNSENT_KEY) !== null,
    setListUnsent: (isUnsent: boolean) =>
      isUnsent ? storage.setItem(UNSENT_KEY, '1') : storage.removeItem(UNSENT_KEY),

    /** The user's key is the account's id, or "guest". */
    hasSeededDefaults: (userKey: string) => storage.getItem(seededKey(userKey)) !== null,
    markDefaultsSeeded: (userKey: string) => storage.setItem(seededKey(userKey), isoNow()),

    buildDefaultAddons(): InstalledAddon[] {
      const installedAt = isoNow();
      return DEFAULT_ADDON_SEEDS.map((seed, sortOrder) => ({ ...seed, sortOrder, installedAt }));
    },

    getMissingDefaultSeeds: (list: readonly InstalledAddon[]): AddonSeed[] =>
      DEFAULT_ADDON_SEEDS.filter(
        (seed) => !list.some(({ id, manifestUrl }) => id === seed.id || manifestUrl === seed.manifestUrl),
      ),

    /** Keeps, on this device alone, what the add-on at a seed's address says of itself. Answers whether that is news. */
    async learnSeedManifest(seed: AddonSeed): Promise<boolean> {
      const manifest = { ...(await fetchManifest(seed.manifestUrl)), id: seed.id, seededAs: seed.id };
      const text = JSON.stringify({ ...seed, manifest });
      if (text === storage.getItem(FETCHED_SEED_KEY)) return false;
      storage.setItem(FETCHED_SEED_KEY, text);
      last = { stored: null, list: [] };
      return true;
    },

    /** A failure to get the manifest reaches the caller, with nothing changed. */
    async installAddon(manifestUrl: string, given?: AddonManifest): Promise<InstalledAddon> {
      const fetched = given ?? (await fetchManifest(manifestUrl));
      const before = getInstalledAddons();
      const old = before.find((addon) => addon.manifestUrl === manifestUrl);
      const seed = old && seedOf(old);
      const manifest = seed ? { ...fetched, seededAs: seed.id } : fetched;
      const { list, addon } = upsertInstalledAddon(before, manifestUrl, manifest, (id) => ({
        id,
        manifestUrl,
        manifest,
        enabled: true,
        sortOrder: before.length,
        installedAt: isoNow(),
        disabledCapabilities: [],
      }));
      saveInstalledAddons(list);
      return addon;
    },

    collapseDuplicates(list: InstalledAddon[]) {
      const collapsed = collapseDuplicateAddons(list);
      if (collapsed.removed > 0) saveInstalledAddons(collapsed.list);
      return collapsed;
    },

    removeAddon: (id: string) =>
      saveInstalledAddons(renumbered(getInstalledAddons().filter((addon) => addon.id !== id))),

    toggleAddon(id: string, enabled: boolean): void {
      changeAddon(id, () => ({ enabled }));
    },

    toggleAddonCapability: (id: string, capability: string): InstalledAddon[] =>
      changeAddon(id, ({ disabledCapabilities = [] }) => ({
        disabledCapabilities: disabledCapabilities.includes(capability)
          ? disabledCapabilities.filter((name) => name !== capability)
          : [...disabledCapabilities, capability],
      })),

    /** Add-ons that are not named leave the list. */
    reorderAddons(ids: readonly string[]): void {
      const list = getInstalledAddons();
      const named = ids.flatMap((id, sortOrder) => {
        const addon = list.find((one) => one.id === id);
        return addon ? [{ ...addon, sortOrder }] : [];
      });
      saveInstalledAddons(named);
    },
  };
}
