import { isFresh } from '#/core/caching';
import { type Clock, systemClock } from '#/core/clock';
import { apiClient } from '#/core/requests/apiClient';
import { authService } from '#/core/session/authService';
import { type KeyValueStorage, storage } from '#/core/storage';
import { createListeners, type Unsubscribe } from '#/platform/subscription';
import { isFullImdbId } from './fullImdbId';

export interface ImdbResolveRequest {
  type: 'movie' | 'series';
  id: string;
}

const CACHE_KEY = 'kinzo.imdbResolve.v1';
const RESOLVE_ID_MAX_LENGTH = 200;
const BATCH_DELAY_MS = 80;
const MAX_BATCH_SIZE = 100;
const RETRY_AFTER_MS = 60_000;
const DAY_MS = 24 * 60 * 60 * 1000;
const RESOLVED_TTL_MS = 30 * DAY_MS;
/** Shorter than RESOLVED_TTL_MS, since a title without an IMDb id may get one later. */
const UNRESOLVABLE_TTL_MS = 3 * DAY_MS;
const MAX_CACHED = 4000;

const isResolvableId = (id: string): boolean => id.length > 0 && id.length <= RESOLVE_ID_MAX_LENGTH;

/** Everything but a film counts as a series, since the backend knows no other types. */
const kindOf = (type: unknown) => (type === 'movie' ? 'movie' : 'series');

export const resolveKey = (type: unknown, id: string): string => `${kindOf(type)}|${id}`;

interface CachedResult {
  /** Null if the title has none. */
  imdbId: string | null;
  /** Epoch milliseconds. */
  at: number;
}

interface StoredForm {
  v: 1;
  e: [key: string, imdbId: string | null, at: number][];
}

interface ImdbResolverServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  clock: Clock;
  /** Resolves to an array with one element for each title that the backend has handled. */
  fetchBatch(items: readonly ImdbResolveRequest[]): Promise<unknown>;
}

/** Parses one element of the backend's response; undefined if it has no result. */
function readResponse(element: unknown): { key: string; imdbId: string | null } | undefined {
  const { id, type, status, imdbId } = (element ?? {}) as Record<string, unknown>;
  if (typeof id !== 'string') return undefined;
  const key = resolveKey(type, id);
  if (status === 'unresolvable') return { key, imdbId: null };
  return (status === 'imdb' || status === 'resolved') && isFullImdbId(imdbId) ? { key, imdbId } : undefined;
}

/**
 * Resolves the ids of other catalogues to IMDb ids. Requests of many cards are sent in batches, and the results are
 * cached for days.
 */
export function createImdbResolver({ storage, clock, fetchBatch }: ImdbResolverServices) {
  const changed = createListeners<[]>('imdbResolver');
  const queue = new Map<string, ImdbResolveRequest>();
  const inFlight = new Set<string>();
  const failedAt = new Map<string, number>();
  let isScheduled = false;

  const isValid = ({ imdbId, at }: CachedResult) =>
    isFresh(at, imdbId ? RESOLVED_TTL_MS : UNRESOLVABLE_TTL_MS, clock.now());

  function readStored(): Map<string, CachedResult> {
    const { v, e } = storage.getJSON<Partial<StoredForm>>(CACHE_KEY) ?? {};
    const entries = v === 1 && Array.isArray(e) ? e.filter(Array.isArray) : [];
    const table = new Map<string, CachedResult>();
    for (const [key, imdbId, at] of entries) {
      const result = { imdbId: isFullImdbId(imdbId) ? imdbId : null, at };
      if (typeof key === 'string' && typeof at === 'number' && isValid(result)) table.set(key, result);
    }
    return table;
  }
  /** The oldest result comes first. */
  const table = readStored();

  function validResult(key: string): CachedResult | undefined {
    const result = table.get(key);
    return result && isValid(result) ? result : undefined;
  }

  function schedule(): void {
    if (isScheduled) return;
    isScheduled = true;
    clock.after(BATCH_DELAY_MS, () => {
      isScheduled = false;
      void flush();
    });
  }

  function keep(key: string, result: CachedResult): void {
    table.delete(key);
    table.set(key, result);
    const [oldest] = table.keys();
    if (table.size > MAX_CACHED && oldest !== undefined) table.delete(oldest);
  }

  async function flush(): Promise<void> {
    const batch = [...queue].slice(0, MAX_BATCH_SIZE);
    if (batch.length === 0) return;
    for (const [key] of batch) {
      queue.delete(key);
      inFlight.add(key);
    }
    if (queue.size > 0) schedule();

    const at = clock.now();
    // Failed ids are sent again when a card next requests them.
    const responses = await fetchBatch(batch.map(([, request]) => request)).catch(() => []);
    const found = (Array.isArray(responses) ? responses : [])
      .map(readResponse)
      .filter((result) => result !== undefined && inFlight.has(result.key)) as { key: string; imdbId: string | null }[];
    for (const { key, imdbId } of found) keep(key, { imdbId, at });
    const foundKeys = new Set(found.map(({ key }) => key));
    for (const [key] of batch) {
      inFlight.delete(key);
      if (foundKeys.has(key)) failedAt.delete(key);
      else failedAt.set(key, at);
    }
    if (found.length === 0) return;
    const stored: StoredForm = { v: 1, e: [...table].map(([key, result]) => [key, result.imdbId, result.at]) };
    storage.setJSON(CACHE_KEY, stored);
    changed.emit();
  }

  return {
    /** Null if the title has no IMDb id, undefined while it is unknown. */
    get(type: unknown, id: string): string | null | undefined {
      return id.length > RESOLVE_ID_MAX_LENGTH ? null : validResult(resolveKey(type, id))?.imdbId;
    },
    request(type: unknown, id: string): void {
      const key = resolveKey(type, id);
      const isKnown = !isResolvableId(id) || validResult(key) !== undefined || inFlight.has(key) || queue.has(key);
      if (isKnown || isFresh(failedAt.get(key) ?? Number.NEGATIVE_INFINITY, RETRY_AFTER_MS, clock.now())) return;
      queue.set(key, { type: kindOf(type), id });
      schedule();
    },
    /** Calls `listener` when there are new results. */
    subscribe: (listener: () => void): Unsubscribe => changed.add(listener),
  };
}

let resolver: ReturnType<typeof createImdbResolver> | undefined;

export function imdbResolver(): ReturnType<typeof createImdbResolver> {
  resolver ??= createImdbResolver({
    storage,
    clock: systemClock,
    async fetchBatch(items) {
      if (!authService.isAuthenticated()) throw new Error('not signed in');
      const { data } = await apiClient.post('/metadata/resolve-imdb', { items });
      return (data.data as { results?: unknown } | undefined)?.results;
    },
  });
  return resolver;
}
