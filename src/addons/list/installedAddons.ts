import { readActiveSettings } from '#/core/settings/storedSettings';
import type { KeyValueStorage } from '#/core/storage';
import { isRecord } from '#/core/values/records';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { checkedFields, number, text, texts } from '../checkedFields';
import { type AddonEdit, applyEdits } from './addonEdits';
import { withProfileSwitches } from './addonListOps';
import { type AddonSeed, atPresentAddress, DEFAULT_ADDON_SEEDS, seedOf } from './defaultAddonSeeds';
import { readManifest } from './manifestParsing';

const LIST_KEY = 'installedAddons';
const UPDATED_KEY = 'addonsListUpdatedAt';
const UNSENT_KEY = 'addonsListUnsent';
const FETCHED_SEED_KEY = 'kinzo.defaultAddon.v1';
const seededKey = (accountId: string) => `addonsDefaultsSeeded_v1_${accountId}`;

const ENTRY_FIELDS = { id: text, manifestUrl: text, sortOrder: number, disabledCapabilities: texts };

/** A manifest that can't be read is left empty, for the repair to find. */
function readInstalledAddons(value: unknown): InstalledAddon[] {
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
  /** From the device or the account. */
  function readList(value: unknown): InstalledAddon[] {
    const fetched = storage.getJSON<AddonSeed>(FETCHED_SEED_KEY);
    return readInstalledAddons(value).map((addon) => atPresentAddress(addon, fetched));
  }

  /** The list is long and asked for with every title: the same stored text is read only once. */
  let last: { stored: string | null; list: InstalledAddon[] } = { stored: null, list: [] };

  function getInstalledAddons(): InstalledAddon[] {
    const stored = storage.getItem(LIST_KEY);
    if (stored !== last.stored) {
      last = { stored, list: readList(storage.getJSON(LIST_KEY)) };
    }
    return last.list;
  }

  function saveInstalledAddons(list: InstalledAddon[]): void {
    storage.setJSON(LIST_KEY, list);
    storage.setItem(UPDATED_KEY, isoNow());
  }

  const getUnsentEdits = (): AddonEdit[] => {
    const edits = storage.getJSON(UNSENT_KEY);
    return Array.isArray(edits) ? edits : [];
  };

  function setUnsentEdits(edits: readonly AddonEdit[]): void {
    if (edits.length > 0) storage.setJSON(UNSENT_KEY, edits);
    else storage.removeItem(UNSENT_KEY);
  }

  return {
    readList,
    getInstalledAddons,
    saveInstalledAddons,

    /** With an account the edits are kept until it has them. */
    edit(edits: readonly AddonEdit[], hasAccount: boolean): void {
      // First: an end of the page between the two must not lose them.
      if (hasAccount) setUnsentEdits([...getUnsentEdits(), ...edits]);
      saveInstalledAddons(applyEdits(getInstalledAddons(), edits));
    },
    /** For a list from before there was an account: the account gets what was added to the defaults. */
    noteGathered(): void {
      const gathered = getInstalledAddons().filter((addon) => !seedOf(addon));
      const edits = gathered.flatMap(({ id, manifestUrl, manifest, enabled }): AddonEdit[] => [
        { kind: 'restore', manifestUrl, manifest, at: isoNow() },
        ...(enabled ? [] : [{ kind: 'switch' as const, id, enabled }]),
      ]);
      setUnsentEdits([...getUnsentEdits(), ...edits]);
    },
    getUnsentEdits,
    /** The oldest ones. */
    forgetUnsentEdits: (count: number) => setUnsentEdits(getUnsentEdits().slice(count)),

    /** The list with the switches of the active profile. */
    getActiveAddons(): InstalledAddon[] {
      const ids = readActiveSettings(storage)?.disabledAddonIds;
      return withProfileSwitches(getInstalledAddons(), Array.isArray(ids) ? ids : []);
    },

    getListUpdatedAt: () => storage.getItem(UPDATED_KEY) ?? undefined,

    /** False until somebody has had add-ons here. */
    hasList: () => storage.getItem(LIST_KEY) !== null,

    hasSeededDefaults: (accountId: string) => storage.getItem(seededKey(accountId)) !== null,
    markDefaultsSeeded: (accountId: string) => storage.setItem(seededKey(accountId), isoNow()),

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
  };
}
