import type { Unsubscribe } from '#/platform/subscription';

export type AddonSyncEvent = { type: 'changed' } | { type: 'deleted'; id: string };
export interface SettingsSyncEvent {
  type: 'changed';
  /** The account's current settings, if the message contained them. */
  values: Readonly<Record<string, unknown>> | null;
  /** When `values` were requested, by `monotonicClock`. If the backend sent them unasked, when they arrived. */
  askedAt: number;
}
export type ProfileSyncEvent = { type: 'changed' } | { type: 'deleted'; id: string };

type SyncListener<Event> = (event: Event) => void | Promise<void>;

/**
 * Passes events from the sync engine to the store that owns the data. `emit` starts all listeners at once and
 * resolves when all have finished. A listener that throws is logged and counts as finished.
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
