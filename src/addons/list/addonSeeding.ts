import type { AddonService } from '../addonService';
import { describeAddonFailure } from '../protocol/addonHttp';
import type { AddonEdit } from './addonEdits';
import { AccountChangedError, type ShownList } from './addonStoreTypes';
import type { AddonSeed } from './defaultAddonSeeds';

/** Gives a new guest the default add-ons, once, and brings back those that were lost. */
export function createAddonSeeding(service: AddonService, list: ShownList, edit: (edit: AddonEdit) => void) {
  const { show, fetchManifest } = list;
  const missingSeeds = () => service.getMissingDefaultSeeds(service.getInstalledAddons());

  /** Each with a manifest of its own day. One that fails leaves the others alone. */
  async function installSeeds(seeds: readonly AddonSeed[], what: string): Promise<void> {
    for (const { id, manifestUrl } of seeds) {
      try {
        const manifest = { ...(await fetchManifest(manifestUrl)), seededAs: id };
        edit({ kind: 'restore', manifestUrl, manifest, at: new Date().toISOString() });
      } catch (error) {
        if (error instanceof AccountChangedError) throw error;
        console.warn(`[Addon] ${what} of ${id} failed:`, describeAddonFailure(error));
      }
    }
  }

  return {
    restore: () => installSeeds(missingSeeds(), 'Restore'),

    /** Without those that the user removed. */
    async heal(removedIds: readonly string[]): Promise<void> {
      const lost = missingSeeds().filter(({ id }) => !removedIds.includes(id));
      // The account that lacked them is no longer shown.
      await installSeeds(lost, 'Self-heal').catch(() => {});
    },

    /** One who removed everything has an empty list. */
    seedGuest(): void {
      if (service.hasList()) return;
      service.saveInstalledAddons(service.buildDefaultAddons());
      show({ listSource: 'guest_default' });
    },
  };
}

export type AddonSeeding = ReturnType<typeof createAddonSeeding>;
