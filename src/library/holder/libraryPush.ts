import { SYNC_DEBOUNCE_MS } from '#/core/constants';
import { failureWords } from '#/core/requests/requestClient';
import type { Unsubscribe } from '#/platform/subscription';
import type { LibraryItem } from '../items/libraryItem';
import { applyLibraryRenames } from '../items/libraryRowRules';
import type { LibraryPushReply } from '../sync/libraryPushReplies';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { LibraryPull } from './libraryPull';

/**
 * Sends the library a moment after its last edit. Only titles that the account does not have as they stand here go out;
 * after a start nobody remembers which those are, and all are sent once.
 */
export function createLibraryPush(
  dependencies: LibraryDependencies,
  delivery: LibraryDelivery,
  { pullAtOnce, retryLater }: Pick<LibraryPull, 'pullAtOnce' | 'retryLater'>,
) {
  const { lists, queues, sync, clock, accountProfileId } = dependencies;
  /** Since when the account has the titles as they stand here. */
  let known = new WeakMap<LibraryItem, number>();
  const underWay = new Set<Promise<void>>();
  let endWait: Unsubscribe = () => {};

  function remember(items: Iterable<LibraryItem>): void {
    for (const item of items) if (!known.has(item)) known.set(item, clock.now());
  }

  function applyReply(profileId: string, reply: LibraryPushReply | null): void {
    const { renamed, staleRewrites } = reply ?? {};
    if (!renamed?.length) return;
    lists.change(profileId, ({ library }) => ({ library: applyLibraryRenames(library, renamed, staleRewrites) }));
    if (staleRewrites?.length && profileId === accountProfileId()) pullAtOnce();
  }

  async function send(profileId: string): Promise<void> {
    if (!queues.isLibraryDirty(profileId)) return;
    const arrived = queues.beginLibraryPush(profileId);
    const unsent = lists.of(profileId).library.filter((item) => !known.has(item));
    const reply = await sync.pushLibrary(unsent, profileId);
    remember(unsent);
    arrived();
    applyReply(profileId, reply);
  }

  /** Fails when the account did not take all of it; the library then stays marked as unsent. */
  function pushLibrary(profileId: string): Promise<void> {
    const sending = send(profileId).finally(() => underWay.delete(sending));
    underWay.add(sending);
    return sending;
  }

  async function pushLocalChanges(): Promise<void> {
    endWait();
    const profileId = accountProfileId();
    if (!profileId) return;
    try {
      await pushLibrary(profileId);
    } catch (error) {
      console.warn('[Library] Push library failed:', failureWords(error));
      retryLater();
    }
    const { failure } = await delivery.deliverSaves(profileId);
    if (failure) console.warn('[Library] Push history failed:', failureWords(failure));
  }

  return {
    /** Titles as the account has them. */
    remember,
    wasKnownAt: (item: LibraryItem, askedAt: number) => (known.get(item) ?? Number.POSITIVE_INFINITY) < askedAt,
    forgetAll(): void {
      known = new WeakMap();
    },
    pushLibrary,
    /** Sends what was changed until now. It ends with the last answer, whatever that is. */
    async flush(profileId: string): Promise<void> {
      pushLibrary(profileId).catch(() => {});
      await Promise.allSettled(underWay);
    },
    pushLocalChanges,
    schedule(): void {
      const profileId = accountProfileId();
      if (!profileId) return;
      queues.markLibraryDirty(profileId);
      endWait();
      endWait = clock.after(SYNC_DEBOUNCE_MS, () => void pushLocalChanges());
    },
    cancel: () => endWait(),
  };
}

export type LibraryPush = ReturnType<typeof createLibraryPush>;
