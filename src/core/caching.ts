/** All who ask for a key while its load runs share that load. Nothing is kept once it has ended. */
export function createSingleFlight<Value>() {
  const running = new Map<string, Promise<Value>>();
  return (key: string, load: () => Promise<Value>): Promise<Value> => {
    const shared = running.get(key) ?? load().finally(() => running.delete(key));
    running.set(key, shared);
    return shared;
  };
}

/** Stores the entry as the newest. Beyond the capacity, those stored longest ago go. */
export function setBounded<Key, Value>(entries: Map<Key, Value>, key: Key, value: Value, capacity: number): void {
  entries.delete(key);
  entries.set(key, value);
  for (const oldest of entries.keys()) {
    if (entries.size <= capacity) break;
    entries.delete(oldest);
  }
}
