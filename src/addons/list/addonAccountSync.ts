import { createBackendTask } from '#/core/requests/backendTask';
import type { Unsubscribe } from '#/platform/subscription';
import type { InstalledAddon } from '../addonTypes';
import { applyEdits } from './addonEdits';
import { collapseDuplicateAddons } from './addonListOps';
import type { PulledAddons } from './addonListSync';
import type { AddonSeeding } from './addonSeeding';
import type { AddonStoreInternals, AddonStoreServices } from './addonStoreTypes';

/**
 * Syncs the list of add-ons with the account: loads the account's list, applies the unsent edits, and sends the result
 * if it differs. An edit therefore never overwrites the account's list with an outdated one.
 */
export function createAddonAccountSync(
  services: AddonStoreServices,
  internals: AddonStoreInternals,
  seeding: AddonSeeding,
) {
  const { service, sync } = services;
  const { accountId, watchAccount, show } = internals;

  /** A new account starts with the guest's add-ons, or with the defaults. Later, an empty list is the user's choice. */
  function listOf({ addonsSeededAt }: PulledAddons, received: InstalledAddon[], id: string): InstalledAddon[] {
    if (received.length > 0 || addonsSeededAt !== null) return collapseDuplicateAddons(received);
    const own = service.getInstalledAddons();
    return own.length > 0 || service.hasSeededDefaults(id) ? own : service.buildDefaultAddons();
  }

  async function syncLists(): Promise<void> {
    const id = accountId();
    if (!id) return;
    const isSameAccount = watchAccount();
    const pulled = await sync.pullAddons();
    if (!isSameAccount()) return;
    const received = service.readList(pulled.addons);
    const edits = service.getUnsentEdits();
    const list = applyEdits(listOf(pulled, received, id), edits);
    service.saveInstalledAddons(list);
    service.markDefaultsSeeded(id);
    show({ listSource: 'account' });
    // Several edits are always sent, even if they cancel each other out. Otherwise, a pending request with only the
    // first edit could still take effect.
    if (edits.length > 1 || JSON.stringify(list) !== JSON.stringify(received)) {
      await sync.pushAddons(list, pulled.readAt);
      if (!isSameAccount()) return;
    }
    service.forgetUnsentEdits(edits.length);
    const removed = edits.flatMap((edit) => (edit.kind === 'remove' ? edit.id : []));
    if (pulled.removedDefaultAddonIds) void seeding.reinstallMissing([...pulled.removedDefaultAddonIds, ...removed]);
  }

  const task = createBackendTask(services, {
    name: 'Addon',
    unsent: { name: 'addons', isThere: () => accountId() !== null && service.getUnsentEdits().length > 0 },
    work: syncLists,
    onEnd: (hasSucceeded) => show({ pullFailed: !hasSucceeded }),
  });

  return {
    sendSoon: task.runSoon,
    /** Returns whether the sync succeeded. */
    syncLists: task.run,

    beginAccount(): void {
      task.reset();
      show({ pullFailed: false, listSource: 'cached' });
    },

    connect(): Unsubscribe {
      const ends = [task.connect(), services.subscribeAddonSync(async () => void (await task.run()))];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
