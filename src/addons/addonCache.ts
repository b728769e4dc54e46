import { createSingleFlight, setBounded } from '#/core/caching';
import { type CachePolicy, cacheDecision, cacheServesOnError } from './protocol/addonProtocolHelpers';

interface Entry<Value> {
  value: Value;
  /** When the response arrived, in epoch milliseconds. */
  at: number;
  policy: CachePolicy;
}

export interface CacheReadOptions {
  /**
   * If false, waits for a new response in place of a stale entry, and throws if the request fails. For callers that cache
   * the result themselves: they would count stale data as new.
   */
  acceptsStale?: boolean;
}

export type Cacheable<Value> = { value: Value; policy: CachePolicy } | null;

const ageOf = ({ at }: Entry<unknown>): number => (Date.now() - at) / 1000;

/**
 * Caches responses of add-ons for as long as their cache hints allow. Stale entries are served while a new response is
 * fetched, and older ones only if the request fails. Concurrent calls for a key share one request.
 *
 * Above `capacity`, the oldest entry is dropped.
 */
export function createAddonCache<Value>(capacity = Number.POSITIVE_INFINITY) {
  let entries = new Map<string, Entry<Value>>();
  let share = createSingleFlight<Cacheable<Value>>();

  function load(key: string, request: () => Promise<Cacheable<Value>>): Promise<Cacheable<Value>> {
    const entriesAtStart = entries;
    return share(key, async () => {
      const loaded = await request();
      // A load that began before `clear` must not replace a newer entry.
      if (loaded && (entries === entriesAtStart || !entries.has(key))) {
        setBounded(entries, key, { value: loaded.value, policy: loaded.policy, at: Date.now() }, capacity);
      }
      return loaded;
    });
  }

  return {
    /** Returns null if `request` finds nothing, and throws if it fails, unless a stale entry may still be served. */
    async get(
      key: string,
      request: () => Promise<Cacheable<Value>>,
      { acceptsStale = true }: CacheReadOptions = {},
    ): Promise<Value | null> {
      const cached = entries.get(key);
      // An entry from the future counts as expired: the device's clock was set back, so the entry's age is unknown.
      const decision = cached && cached.at <= Date.now() ? cacheDecision(cached.policy, ageOf(cached)) : 'expired';
      if (cached && decision === 'fresh') return cached.value;
      const loading = load(key, request);
      if (!acceptsStale) return (await loading)?.value ?? null;
      if (cached && decision === 'revalidate') {
        // A failed refresh is ignored, since the next call tries again.
        loading.catch(() => {});
        return cached.value;
      }
      const canServeStale = () => cached && cacheServesOnError(cached.policy, ageOf(cached));
      try {
        const loaded = await loading;
        if (loaded) return loaded.value;
        if (cached && canServeStale()) return cached.value;
        if (entries.get(key) === cached) entries.delete(key);
        return null;
      } catch (error) {
        if (cached && canServeStale()) return cached.value;
        throw error;
      }
    },
    peek: (key: string): Value | undefined => entries.get(key)?.value,
    /** Running requests continue. Their results are cached unless there is a newer entry by then. */
    clear(): void {
      entries = new Map();
      share = createSingleFlight();
    },
  };
}
