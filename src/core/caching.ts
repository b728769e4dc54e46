/** All who ask for a key while its load runs share that load. Nothing is kept once it has ended. */
export function createSingleFlight<Value>() {
  const running = new Map<string, Promise<Value>>();
  return (key: string, load: () => Promise<Value>): Promise<Value> => {
    const shared = running.get(key) ?? load().finally(() => running.delete(key));
    running.set(key, shared);
    return shared;
  };
}

/**
 * Whether something may still be used, by when it was noted, in epoch milliseconds. Nothing is from the future: the clock
 * was ahead then, and nobody can tell how old it is.
 */
export const isFresh = (at: number, forMs: number, now: number): boolean => at <= now && now - at < forMs;

/** Stores the entry as the newest. Beyond the capacity, those stored longest ago go. */
export function setBounded<Key, Value>(entries: Map<Key, Value>, key: Key, value: Value, capacity: number): void {
  entries.delete(key);
  entries.set(key, value);
  for (const oldest of entries.keys()) {
    if (entries.size <= capacity) break;
    entries.delete(oldest);
  }
}
