import type { Clock } from '#/core/clock';
import { REFUSED_WAIT_MS } from './accountWaits';

/**
 * What the account itself refused. It would say the same again, until whatever stands against it has passed: so it is sent
 * again on the next occasion, and then ever more rarely. Nothing calls for an occasion because of it. A later `version` of
 * the same thing is a new one.
 */
export function createRefusals(clock: Clock) {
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
    /** Whether it had been refused. */
    forget: (key: string) => refused.delete(key),
  };
}
