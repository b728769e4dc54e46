import { hasUsualSize } from '../http/body';
import { refusal } from '../http/refusal';
import type { RequireAccount } from '../http/signedIn';
import type { Profiles } from '../profiles/profiles';
import type { Store } from '../store/store';
import type { Accounts } from './accounts';

const MEGABYTE = 1024 * 1024;
/** Several times what years of watching leave. */
const OF_ONE_ACCOUNT = 128 * MEGABYTE;
/** Anybody can make accounts. The app lets nobody in before the address is confirmed, so theirs hold next to nothing. */
const OF_ALL_UNCONFIRMED = 32 * MEGABYTE;
/** Removing something leaves a note of it, and must still be possible after the largest list went beyond the limit. */
const FOR_REMOVALS = 32 * MEGABYTE;
/** Long texts are emptied by writing short ones in their place. */
const FOR_SMALL_CHANGES = 16 * MEGABYTE;

export type Allowance = ReturnType<typeof createAllowance>;

/** How much may be kept here: all of it is in memory too. */
export function createAllowance(store: Store, accounts: Accounts, profiles: Profiles) {
  const sizeOf = (accountId: string) =>
    profiles.list(accountId).reduce((sum, { id }) => sum + store.sizeOf(id), store.sizeOf(accountId));

  const sizeOfUnconfirmed = () => accounts.unconfirmed().reduce((sum, { id }) => sum + sizeOf(id), 0);

  return {
    /** Before an account is made. Whoever fills the unconfirmed accounts must not keep others from making one. */
    makeRoom(forgetAccount: (accountId: string) => void): void {
      let size = sizeOfUnconfirmed();
      if (size <= OF_ALL_UNCONFIRMED) return;
      const sizes = accounts.unconfirmed().map(({ id }) => ({ id, size: sizeOf(id) }));
      for (const largest of sizes.sort((one, other) => other.size - one.size)) {
        if (size <= OF_ALL_UNCONFIRMED / 2) return;
        forgetAccount(largest.id);
        size -= largest.size;
      }
    },

    /** Refuses what may leave something with an account that is full. */
    requireRoom:
      (requireSession: RequireAccount): RequireAccount =>
      (context, next) =>
        requireSession(context, async () => {
          const { method } = context.req;
          const { accountId } = context.var.caller;
          if (method !== 'GET') {
            const isSmall = hasUsualSize(context);
            const forRemovals = method === 'DELETE' ? FOR_REMOVALS : 0;
            const most = OF_ONE_ACCOUNT + (forRemovals || (isSmall ? FOR_SMALL_CHANGES : 0));
            if (sizeOf(accountId) > most) throw refusal(507, 'thisAccountIsFullRemoveSomething');
            if (!accounts.get(accountId).emailVerified) {
              // Many large ones that never end would fill the memory too.
              if (!isSmall) throw refusal(413, 'requestBodyTooLarge');
              if (sizeOfUnconfirmed() > OF_ALL_UNCONFIRMED + forRemovals)
                throw refusal(507, 'theServerCouldNotSaveThis');
            }
          }
          await next();
        }),
  };
}
