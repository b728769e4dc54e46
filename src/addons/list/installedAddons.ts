import { readActiveSettings } from '#/core/settings/storedSettings';
import type { KeyValueStorage } from '#/core/storage';
import { isRecord } from '#/core/values/records';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { number, sanitizeFields, text, texts } from '../sanitizeFields';
import { type AddonEdit, applyEdits } from './addonEdits';
import { withProfileSwitches } from './addonListOps';
import { type AddonSeed, DEFAULT_ADDON_SEEDS, seedOf, withCurrentUrl } from './defaultAddonSeeds';
import { readManifest } from './manifestParsing';

const LIST_KEY = 'installedAddons';
const UPDATED_KEY = 'addonsListUpdatedAt';
const UNSENT_KEY = 'addonsListUnsent';
const FETCHED_SEED_KEY = 'kinzo.defaultAddon.v1';
const seededKey = (accountId: string) => `addonsDefaultsSeeded_v1_${accountId}`;

const ENTRY_FIELDS = { id: text, manifestUrl: text, sortOrder: number, disabledCapabilities: texts };

/** Unreadable manifests become `{ id: '' }`, and are fetched again later. */
function readInstalledAddons(value: unknown): InstalledAddon[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).map((entry) => {
    const manifest = readManifest(entry.manifest) ?? { id: '' };
    const enabled = entry.enabled !== false;
    const isAsStored = entry.manifest === manifest && entry.enabled === enabled;
    return sanitizeFields<InstalledAddon>(isAsStored ? entry : { ...entry, manifest, enabled }, ENTRY_FIELDS);
  });
}

const isoNow = () => new Date().toISOString();

/**
 * The device's list of add-ons. Every operation reads, changes and saves the stored list synchronously, so that no
 * other change is lost.
 */
export function createInstalledAddons(
  storage: KeyValueStorage,
  fetchManifest: (manifestUrl: string) => Promise<AddonManifest>,
) {
  /** Parses a list from the device or the account. */
  function readList(value: unknown): InstalledAddon[] {
    const fetched = storage.getJSON<AddonSeed>(FETCHED_SEED_KEY);
    return readInstalledAddons(value).map((addon) => withCurrentUrl(addon, fetched));
  }

  /** Caches the parsed list, since it is long and needed for every title. */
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

    /** With an account, the edits are also queued until they are synced. */
    edit(edits: readonly AddonEdit[], hasAccount: boolean): void {
      // Queued first, so that they aren't lost if the page is closed in between.
      if (hasAccount) setUnsentEdits([...getUnsentEdits(), ...edits]);
      saveInstalledAddons(applyEdits(getInstalledAddons(), edits));
    },
    /** Queues a guest's own add-ons for the new account, without the defaults. */
    queueGuestAddons(): void {
      const ownAddons = getInstalledAddons().filter((addon) => !seedOf(addon));
      const edits = ownAddons.flatMap(({ id, manifestUrl, manifest, enabled }): AddonEdit[] => [
        { kind: 'restore', manifestUrl, manifest, at: isoNow() },
        ...(enabled ? [] : [{ kind: 'switch' as const, id, enabled }]),
      ]);
      setUnsentEdits([...getUnsentEdits(), ...edits]);
    },
    getUnsentEdits,
    /** Removes the oldest edits. */
    forgetUnsentEdits: (count: number) => setUnsentEdits(getUnsentEdits().slice(count)),

    /** The list, in which add-ons that the active profile switched off are disabled. */
    getActiveAddons(): InstalledAddon[] {
      const ids = readActiveSettings(storage)?.disabledAddonIds;
      return withProfileSwitches(getInstalledAddons(), Array.isArray(ids) ? ids : []);
    },

    getListUpdatedAt: () => storage.getItem(UPDATED_KEY) ?? undefined,

    /** False until a list is first saved on this device. */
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

    /** Fetches a default add-on's manifest and stores it, on this device only. Returns whether it changed. */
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
