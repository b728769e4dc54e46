import type { AddonService } from '../addonService';
import { describeAddonFailure } from '../protocol/addonHttp';
import type { AddonEdit } from './addonEdits';
import { AccountChangedError, type AddonStoreInternals } from './addonStoreTypes';
import type { AddonSeed } from './defaultAddonSeeds';

/** Installs the default add-ons for new guests, and reinstalls missing ones. */
export function createAddonSeeding(
  service: AddonService,
  internals: AddonStoreInternals,
  edit: (edit: AddonEdit) => void,
) {
  const { show, fetchManifest } = internals;
  const missingSeeds = () => service.getMissingDefaultSeeds(service.getInstalledAddons());

  /** Installs each add-on with its current manifest, and skips those that fail. */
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

    /** Reinstalls missing default add-ons, except those that the user removed. */
    async reinstallMissing(removedIds: readonly string[]): Promise<void> {
      const lost = missingSeeds().filter(({ id }) => !removedIds.includes(id));
      // Rejects only if the user has signed in or out meanwhile, which makes the installation pointless.
      await installSeeds(lost, 'Self-heal').catch(() => {});
    },

    /** Installs the default add-ons for a guest without a list. A guest who removed all add-ons has an empty list. */
    seedGuest(): void {
      if (service.hasList()) return;
      service.saveInstalledAddons(service.buildDefaultAddons());
      show({ listSource: 'guest_default' });
    },
  };
}

export type AddonSeeding = ReturnType<typeof createAddonSeeding>;
