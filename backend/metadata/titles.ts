import type { libraryResponse } from '../../samples/libraryResponse';
import { refusal } from '../http/refusal';

export type KnownTitles = ReturnType<typeof libraryResponse>;
export type KnownTitle = KnownTitles['titles'][number];

const FRESH_FOR = 60_000;
const nothing: KnownTitles = { tmdbImageBase: '', titles: [], people: [], studios: [] };

/** All films and series that this backend can tell about: those of the samples. It asks them anew every minute. */
export function createTitles(samplesUrl: string | undefined) {
  let latest: Promise<KnownTitles> | undefined;
  let askedAt = 0;

  async function ask(): Promise<KnownTitles> {
    const respond = await fetch(`${samplesUrl}/library.json`, { signal: AbortSignal.timeout(10_000) });
    if (!respond.ok) throw new Error(`The samples answered ${respond.status}`);
    return (await respond.json()) as KnownTitles;
  }

  return async (): Promise<KnownTitles> => {
    if (!samplesUrl) return nothing;
    if (!latest || Date.now() - askedAt > FRESH_FOR) {
      askedAt = Date.now();
      latest = ask();
    }
    try {
      return await latest;
    } catch {
      latest = undefined;
      throw refusal(503, 'idLookupIsTemporarilyUnavailable');
    }
  };
}

export type Titles = ReturnType<typeof createTitles>;
