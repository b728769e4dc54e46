import type { Unsubscribe } from '#/platform/subscription';

export type AddonSyncEvent = { type: 'changed' } | { type: 'deleted'; id: string };
export interface SettingsSyncEvent {
  type: 'changed';
  /** The settings as the account has them now, when the message carried them. */
  values: Readonly<Record<string, unknown>> | null;
  /** They are no older than this, by the steady clock. */
  askedAt: number;
}
export type ProfileSyncEvent = { type: 'changed' } | { type: 'deleted'; id: string };

type SyncListener<Event> = (event: Event) => void | Promise<void>;

/**
 * Carries news from the account's sync engine to the holder that owns the data. Emitting starts every listener at once
 * and ends when all have finished; one that fails is logged and counts as finished.
 */
function createSyncBus<Event>(tag: string) {
  const listeners = new Set<SyncListener<Event>>();
  const run = async (listener: SyncListener<Event>, event: Event) => {
    try {
      await listener(event);
    } catch (error) {
      console.warn(`[${tag}] listener threw:`, error instanceof Error ? error.message : 'unknown');
    }
  };
  return {
    subscribe(listener: SyncListener<Event>): Unsubscribe {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    async emit(event: Event): Promise<void> {
      await Promise.all([...listeners].map((listener) => run(listener, event)));
    },
  };
}

export const { subscribe: subscribeAddonSync, emit: emitAddonSync } = createSyncBus<AddonSyncEvent>('AddonSync');
export const { subscribe: subscribeSettingsSync, emit: emitSettingsSync } =
  createSyncBus<SettingsSyncEvent>('SettingsSync');
export const { subscribe: subscribeProfileSync, emit: emitProfileSync } =
  createSyncBus<ProfileSyncEvent>('ProfileSync');
