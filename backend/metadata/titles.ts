import type { libraryResponse } from '../../samples/libraryResponse';
import { httpError } from '../http/httpError';

export type KnownTitles = ReturnType<typeof libraryResponse>;
export type KnownTitle = KnownTitles['titles'][number];

const CACHE_MS = 60_000;
const nothing: KnownTitles = { tmdbImageBase: '', titles: [], people: [], studios: [] };

/** Returns a function that fetches the metadata of the samples, and caches it for a minute. */
export function createGetTitles(samplesUrl: string | undefined) {
  let latest: Promise<KnownTitles> | undefined;
  let fetchedAt = 0;

  async function fetchTitles(): Promise<KnownTitles> {
    const response = await fetch(`${samplesUrl}/library.json`, { signal: AbortSignal.timeout(10_000) });
    if (!response.ok) throw new Error(`The samples answered ${response.status}`);
    return (await response.json()) as KnownTitles;
  }

  return async (): Promise<KnownTitles> => {
    if (!samplesUrl) return nothing;
    if (!latest || Date.now() - fetchedAt > CACHE_MS) {
      fetchedAt = Date.now();
      latest = fetchTitles();
    }
    try {
      return await latest;
    } catch {
      latest = undefined;
      throw httpError(503, 'idLookupIsTemporarilyUnavailable');
    }
  };
}

export type GetTitles = ReturnType<typeof createGetTitles>;
