import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import type { AddonService } from '../addonService';
import type { InstalledAddon } from '../addonTypes';
import { describeAddonFailure } from '../protocol/addonHttp';
import type { PulledAddons } from './addonListSync';
import { AccountChangedError, type AddonsState, type ShownList } from './addonStoreTypes';
import type { AddonSeed } from './defaultAddonSeeds';
import { readInstalledAddons } from './installedAddons';

/** Gives a new guest or account the default add-ons, once, and brings back those that were lost. */
export function createAddonSeeding(service: AddonService, list: ShownList, push: () => void) {
  const { accountId, show, fetchManifest } = list;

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

  const markSeeded = () => service.markDefaultsSeeded(accountId() ?? GUEST_PROFILE_ID);

  function seed(more: Partial<AddonsState> = {}): void {
    service.saveInstalledAddons(service.buildDefaultAddons());
    markSeeded();
    show(more);
  }

  /** An empty list from the account replaces nothing. */
  function replaceOrSeed(received: InstalledAddon[], hasAccountSeeded: boolean): void {
    const id = accountId();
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
    else if (id && !service.hasSeededDefaults(id)) {
      seed();
      push();
    }
  }

  async function takeAccountList({ addons, addonsSeededAt, removedDefaultAddonIds }: PulledAddons): Promise<void> {
    replaceOrSeed(readInstalledAddons(addons), addonsSeededAt !== null);
    if (!removedDefaultAddonIds || !accountId()) return;
    const lost = missingSeeds().filter(({ id }) => !removedDefaultAddonIds.includes(id));
    if (lost.length > 0) await installSeeds(lost, 'Self-heal');
  }

  function seedGuest(): void {
    if (service.hasSeededDefaults(GUEST_PROFILE_ID)) return;
    if (service.getInstalledAddons().length > 0) markSeeded();
    else seed({ listSource: 'guest_default' });
  }

  const missingSeeds = () => service.getMissingDefaultSeeds(service.getInstalledAddons());

  return { missingSeeds, installSeeds, markSeeded, takeAccountList, seedGuest };
}
