/*
 * Loads a title's backend info through a cache in memory. A call returns a fresh entry if there is
 * one and otherwise goes through a single flight, so simultaneous calls for the same type and id
 * share a request. detailsExtraOutcome then decides whether the response is worth keeping.
 */
import { backendQueries } from '#/browse/backendQueries';
import { createSingleFlight, isFresh, setBounded } from '#/core/caching';
import { type DetailsExtraOutcome, detailsExtraOutcome } from './detailsExtra';

export const DETAILS_EXTRA_TTL_MS = 24 * 60 * 60 * 1000;
export const DETAILS_EXTRA_CACHE_MAX = 200;
export const DETAILS_EXTRA_RETRY_MS = 15_000;

/** Caches every response, even if it has no info. Failures aren't cached. Never rejects. */
export function createDetailsExtraLoader(
  fetch: (type: string, id: string) => Promise<{ status: number; data: unknown }>,
  now: () => number = Date.now,
) {
  const results = new Map<string, { at: number; outcome: DetailsExtraOutcome }>();
  const share = createSingleFlight<DetailsExtraOutcome>();

  return async (type: string, id: string): Promise<DetailsExtraOutcome> => {
    const key = `${type}:${id}`;
    const kept = results.get(key);
    if (kept && isFresh(kept.at, DETAILS_EXTRA_TTL_MS, now())) return kept.outcome;
    return share(key, async () => {
      // The second handler turns a rejected request into a `network` failure, which is why callers
      // needn't catch it.
      const outcome = await fetch(type, id).then(
        ({ status, data }) => detailsExtraOutcome(status, data),
        () => detailsExtraOutcome(null, null),
      );
      // The age counts from the response, not from the start of the request.
      if (outcome.kind === 'failed') console.warn(`[details-extra] could not fetch ${key}: ${outcome.reason}`);
      else setBounded(results, key, { at: now(), outcome }, DETAILS_EXTRA_CACHE_MAX);
      return outcome;
    });
  };
}

export const loadDetailsExtra = createDetailsExtraLoader(backendQueries.detailsExtra);
