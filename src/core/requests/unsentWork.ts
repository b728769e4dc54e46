import { type Clock, withinBudget } from '#/core/clock';
import type { Unsubscribe } from '#/platform/subscription';

/** One kind of what is done here and then sent to the account. */
export interface UnsentWork {
  name: 'library' | 'settings' | 'addons';
  /** Something of it has not reached the account, whoever watches by now. */
  isThere(): boolean;
  /** Ends with the last answer, whatever that is. */
  send(): Promise<unknown>;
}

/** Whoever leaves waits this long at most. */
const TIMEOUT_MS = 5000;

/** Knows all who keep something for the account, so that it can have everything before somebody leaves. */
export function createUnsentWork(clock: Clock) {
  const kinds = new Set<UnsentWork>();
  return {
    /** Until the answer is called. */
    addUnsent(work: UnsentWork): Unsubscribe {
      kinds.add(work);
      return () => void kinds.delete(work);
    },
    /** Sends at once what waits for its moment. The answer names what the account has not got in good time. */
    async sendUnsent(): Promise<UnsentWork['name'][]> {
      const waiting = () => [...kinds].filter((work) => work.isThere());
      const sent = waiting().map((work) => work.send());
      if (sent.length > 0) await withinBudget(Promise.all(sent), TIMEOUT_MS, clock);
      // Also what was done during the wait.
      return waiting().map(({ name }) => name);
    },
  };
}
