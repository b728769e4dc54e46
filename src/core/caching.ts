/** Concurrent loads of the same key share one promise. Results aren't cached. */
export function createSingleFlight<Value>() {
  const running = new Map<string, Promise<Value>>();
  return (key: string, load: () => Promise<Value>): Promise<Value> => {
    const shared = running.get(key) ?? load().finally(() => running.delete(key));
    running.set(key, shared);
    return shared;
  };
}

/**
 * Whether data from the time `at` may still be used. If that time is in the future, the clock was wrong: the data's age
 * is unknown, and it doesn't count as fresh.
 */
export const isFresh = (at: number, forMs: number, now: number): boolean => at <= now && now - at < forMs;

/** Stores the entry as the newest. Removes the oldest entries beyond `capacity`. */
export function setBounded<Key, Value>(entries: Map<Key, Value>, key: Key, value: Value, capacity: number): void {
  entries.delete(key);
  entries.set(key, value);
  for (const oldest of entries.keys()) {
    if (entries.size <= capacity) break;
    entries.delete(oldest);
  }
}
