import type { Clock } from '#/core/clock';
import { REFUSED_WAIT_MS } from './retryDelays';

/**
 * Remembers what the backend refused, since a retry would mostly be refused too. The first retry may follow at once,
 * further ones after growing delays. A new `version` of the same key starts over.
 */
export function createRefusalBackoff(clock: Clock) {
  const refused = new Map<string, { version: string; wait: number; until: number }>();
  return {
    note(key: string, version = ''): void {
      const before = refused.get(key);
      const wait = before?.version === version ? Math.max(REFUSED_WAIT_MS, 2 * before.wait) : 0;
      refused.set(key, { version, wait, until: clock.now() + wait });
    },
    has: (key: string) => refused.has(key),
    isTooEarly(key: string, version = ''): boolean {
      const last = refused.get(key);
      return last?.version === version && clock.now() < last.until;
    },
    /** Returns whether the key had been refused. */
    forget: (key: string) => refused.delete(key),
  };
}
