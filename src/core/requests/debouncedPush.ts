import { SYNC_DEBOUNCE_MS } from '#/core/constants';
import { tokenStore } from '#/core/session/tokenStore';
import { type KeyValueStorage, keyValueStorage } from '#/core/storage';
import { failureWords } from './requestClient';

export type DebouncedPush = (push: () => Promise<void>, name: string, owner?: string) => void;

/**
 * Sends the last of a burst of changes: each call starts the wait of its name anew. `owner` tells apart what several
 * profiles push under one name. What waits when the user signs out is not sent in the next one's name.
 */
export function createDebouncedPush(storage: KeyValueStorage, currentSession: () => number): DebouncedPush {
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  return (push, name, owner = '') => {
    const key = `${name}|${owner}`;
    const session = currentSession();
    clearTimeout(timers.get(key));
    const run = async () => {
      timers.delete(key);
      if (session !== currentSession()) return;
      try {
        await push();
        if (session === currentSession()) storage.setItem(`lastSync_${name}`, new Date().toISOString());
      } catch (error) {
        console.warn(`[SyncService] Debounced push failed for ${name}:`, failureWords(error));
      }
    };
    timers.set(key, setTimeout(run, SYNC_DEBOUNCE_MS));
  };
}

export const debouncedPush = createDebouncedPush(keyValueStorage, tokenStore.currentSession);
