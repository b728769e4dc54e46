import { type Clock, withinBudget } from '#/core/clock';
import type { Unsubscribe } from '#/platform/subscription';

/** A kind of local change that is sent to the backend. */
export interface UnsentWork {
  name: 'library' | 'settings' | 'addons';
  /** Whether any profile has unsent changes. */
  isThere(): boolean;
  /** Resolves after the last response, even if that is an error. */
  send(): Promise<unknown>;
}

const TIMEOUT_MS = 5000;

/** Registers all kinds of unsent changes, so that they can be sent before the user leaves. */
export function createUnsentWork(clock: Clock) {
  const kinds = new Set<UnsentWork>();
  return {
    addUnsent(work: UnsentWork): Unsubscribe {
      kinds.add(work);
      return () => void kinds.delete(work);
    },
    /** Sends all unsent changes at once. Resolves to the kinds that are still unsent after `TIMEOUT_MS`. */
    async sendUnsent(): Promise<UnsentWork['name'][]> {
      const waiting = () => [...kinds].filter((work) => work.isThere());
      const sent = waiting().map((work) => work.send());
      if (sent.length > 0) await withinBudget(Promise.all(sent), TIMEOUT_MS, clock);
      // Includes changes made during the wait.
      return waiting().map(({ name }) => name);
    },
  };
}
