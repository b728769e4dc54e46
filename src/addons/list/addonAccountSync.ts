import { createAccountTask } from '#/core/requests/accountTask';
import type { Unsubscribe } from '#/platform/subscription';
import type { InstalledAddon } from '../addonTypes';
import { applyEdits } from './addonEdits';
import { collapseDuplicateAddons } from './addonListOps';
import type { PulledAddons } from './addonListSync';
import type { AddonSeeding } from './addonSeeding';
import type { AddonStoreServices, ShownList } from './addonStoreTypes';

/**
 * Keeps the device's list of add-ons and the account's the same. The account's list is read first, what was done here and
 * has not reached the account is done to it, and if that changes anything it is sent back. So an edit never brings
 * along the rest of this device's list, however old that is.
 */
export function createAddonAccountSync(services: AddonStoreServices, shown: ShownList, seeding: AddonSeeding) {
  const { service, sync } = services;
  const { accountId, watchAccount, show } = shown;

  /** A new account begins with what a guest had gathered, or with the defaults. Later an empty list is the user's wish. */
  function listOf({ addonsSeededAt }: PulledAddons, received: InstalledAddon[], id: string): InstalledAddon[] {
    if (received.length > 0 || addonsSeededAt !== null) return collapseDuplicateAddons(received);
    const own = service.getInstalledAddons();
    return own.length > 0 || service.hasSeededDefaults(id) ? own : service.buildDefaultAddons();
  }

  async function bringTogether(): Promise<void> {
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
    // Several may cancel each other out, while a list with the first of them is still on its way.
    if (edits.length > 1 || JSON.stringify(list) !== JSON.stringify(received)) {
      await sync.pushAddons(list, pulled.readAt);
      if (!isSameAccount()) return;
    }
    service.forgetUnsentEdits(edits.length);
    const removed = edits.flatMap((edit) => (edit.kind === 'remove' ? edit.id : []));
    if (pulled.removedDefaultAddonIds) void seeding.heal([...pulled.removedDefaultAddonIds, ...removed]);
  }

  const task = createAccountTask(services, {
    name: 'Addon',
    unsent: { name: 'addons', isThere: () => accountId() !== null && service.getUnsentEdits().length > 0 },
    work: bringTogether,
    onEnd: (hasSucceeded) => show({ pullFailed: !hasSucceeded }),
  });

  return {
    sendSoon: task.runSoon,
    /** Whether the two are the same now. */
    bringTogether: task.run,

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
