import { isSmallBody } from '../http/body';
import { httpError } from '../http/httpError';
import type { RequireAccount } from '../http/signedIn';
import type { Profiles } from '../profiles/profiles';
import type { Store } from '../store/store';
import type { Accounts } from './accounts';

const MEGABYTE = 1024 * 1024;
/** Limit for each account, several times what it needs after years of use. */
const OF_ONE_ACCOUNT = 128 * MEGABYTE;
/** Limit for an account whose email address isn't confirmed. The app stores data only once it is. */
const OF_ONE_UNCONFIRMED = MEGABYTE;
/** Shared limit of all such accounts, since anyone can create them. */
const OF_ALL_UNCONFIRMED = 32 * MEGABYTE;
/** Extra space for deletions, which store a little data too, and must work in a full account. */
const FOR_REMOVALS = 32 * MEGABYTE;
/** Extra space for small writes, so that a long text in a full account can still be replaced with a short one. */
const FOR_SMALL_CHANGES = 16 * MEGABYTE;

export type StorageQuota = ReturnType<typeof createStorageQuota>;

/** Limits how much data accounts can store, since all of it is in memory too. */
export function createStorageQuota(store: Store, accounts: Accounts, profiles: Profiles) {
  const sizeOf = (accountId: string) =>
    profiles.list(accountId).reduce((sum, { id }) => sum + store.sizeOf(id), store.sizeOf(accountId));

  const sizeOfUnconfirmed = () => accounts.unconfirmed().reduce((sum, { id }) => sum + sizeOf(id), 0);

  function checkSpace(accountId: string, method: string, isSmall: boolean): void {
    if (method === 'GET') return;
    const forRemovals = method === 'DELETE' ? FOR_REMOVALS : 0;
    const most = OF_ONE_ACCOUNT + (forRemovals || (isSmall ? FOR_SMALL_CHANGES : 0));
    if (sizeOf(accountId) > most) throw httpError(507, 'thisAccountIsFullRemoveSomething');
    if (accounts.get(accountId).emailVerified) return;
    // Rejects large bodies, since anyone could send many at once and fill the backend's memory.
    if (!isSmall) throw httpError(413, 'requestBodyTooLarge');
    const isFull =
      sizeOf(accountId) > OF_ONE_UNCONFIRMED + forRemovals || sizeOfUnconfirmed() > OF_ALL_UNCONFIRMED + forRemovals;
    if (isFull) throw httpError(507, 'theServerCouldNotSaveThis');
  }

  return {
    /**
     * Call this before creating an account. If unconfirmed accounts take too much space, the largest are deleted, so
     * that nobody can block registration.
     */
    makeSpace(forgetAccount: (accountId: string) => void): void {
      let size = sizeOfUnconfirmed();
      if (size <= OF_ALL_UNCONFIRMED) return;
      const sizes = accounts.unconfirmed().map(({ id }) => ({ id, size: sizeOf(id) }));
      for (const largest of sizes.sort((one, other) => other.size - one.size)) {
        if (size <= OF_ALL_UNCONFIRMED / 2) return;
        forgetAccount(largest.id);
        size -= largest.size;
      }
    },

    /** Rejects requests that may store data for an account that is full. */
    requireSpace:
      (requireSession: RequireAccount): RequireAccount =>
      (context, next) =>
        requireSession(context, async () => {
          const { caller, requireOpenSession } = context.var;
          const check = () => checkSpace(caller.accountId, context.req.method, isSmallBody(context));
          check();
          // Checks again when the body has arrived, since many requests may have passed the first check together.
          context.set('requireOpenSession', () => {
            requireOpenSession();
            check();
          });
          await next();
        }),
  };
}
