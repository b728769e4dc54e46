import { createSingleFlight, setBounded } from '#/core/caching';
import { type CachePolicy, cacheDecision, cacheServesOnError } from './protocol/addonProtocolHelpers';

interface Entry<Value> {
  value: Value;
  /** Epoch milliseconds. */
  at: number;
  policy: CachePolicy;
}

/** What a load yields; null when there is nothing. */
export type Loaded<Value> = { value: Value; policy: CachePolicy } | null;

const ageOf = ({ at }: Entry<unknown>): number => (Date.now() - at) / 1000;

/**
 * Answers of add-ons, kept for as long as the add-ons allow. A fresh one is served as it is, one just past its time while
 * a new one is fetched, and an older one only when no new one can be had. All who ask for the same thing share one load.
 *
 * With a `capacity`, the one that was stored longest ago goes first.
 */
export function createHintedCache<Value>(capacity = Number.POSITIVE_INFINITY) {
  let entries = new Map<string, Entry<Value>>();
  let share = createSingleFlight<Loaded<Value>>();

  function load(key: string, ask: () => Promise<Loaded<Value>>): Promise<Loaded<Value>> {
    const entriesAtStart = entries;
    return share(key, async () => {
      const loaded = await ask();
      // One that ran on while the cache was emptied must not replace a newer answer.
      if (loaded && (entries === entriesAtStart || !entries.has(key))) {
        setBounded(entries, key, { value: loaded.value, policy: loaded.policy, at: Date.now() }, capacity);
      }
      return loaded;
    });
  }

  return {
    /** Null when there is nothing. A failed load is the caller's failure, unless the old answer may still stand in. */
    async get(key: string, ask: () => Promise<Loaded<Value>>): Promise<Value | null> {
      const held = entries.get(key);
      // A clock that was put back can't tell how old an answer is.
      const decision = held && held.at <= Date.now() ? cacheDecision(held.policy, ageOf(held)) : 'expired';
      if (held && decision === 'fresh') return held.value;
      const loading = load(key, ask);
      if (held && decision === 'revalidate') {
        // The old answer is good enough for now, and the next caller tries again.
        loading.catch(() => {});
        return held.value;
      }
      const standsIn = () => held && cacheServesOnError(held.policy, ageOf(held));
      try {
        const loaded = await loading;
        if (loaded) return loaded.value;
        if (held && standsIn()) return held.value;
        if (entries.get(key) === held) entries.delete(key);
        return null;
      } catch (error) {
        if (held && standsIn()) return held.value;
        throw error;
      }
    },
    peek: (key: string): Value | undefined => entries.get(key)?.value,
    /** Loads that are under way go on. */
    clear(): void {
      entries = new Map();
      share = createSingleFlight();
    },
  };
}
