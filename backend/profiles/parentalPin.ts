import * as v from 'valibot';
import type { Accounts } from '../accounts/accounts';
import { type HashedSecret, hashSecret, verifySecret } from '../accounts/secrets';
import type { Clock } from '../clock';
import { Text } from '../http/body';
import { httpError } from '../http/httpError';
import type { Caller } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import type { Store } from '../store/store';
import type { Profiles } from './profiles';

const PIN_GUESSES = { limit: 10, windowMs: 5 * 60_000 };

export const PinProof = v.object({ currentPin: Text, accountPassword: Text });
type PinProof = v.InferOutput<typeof PinProof>;
export const NewPin = v.object({
  ...PinProof.entries,
  pin: v.pipe(Text, v.regex(/^\d{4}$/, 'pinMustBeExactly4Digits')),
});

export type ParentalPin = ReturnType<typeof createParentalPin>;

/** One PIN for the whole account. */
export function createParentalPin(store: Store, clock: Clock, accounts: Accounts, profiles: Profiles) {
  const pins = store.table<HashedSecret>('pins');
  const guesses = createThrottle(clock, PIN_GUESSES);
  const isSet = (accountId: string) => pins.get(accountId, 'pin') !== undefined;
  const isRight = (accountId: string, pin: string) =>
    guesses.guess(accountId, () => verifySecret(pin, pins.get(accountId, 'pin')));

  /** Announces a changed PIN by saving the main profile again, so that offline devices learn of it when they sync. */
  function emitToDevices(caller: Caller) {
    const [main] = profiles.list(caller.accountId);
    if (main) profiles.save(caller, main);
  }

  const isKid = ({ accountId, profileId }: Caller) =>
    profiles.list(accountId).some((profile) => profile.id === profileId && profile.isKid);

  /** The account's password is always enough, in case the PIN was forgotten. */
  async function checkMayChange(caller: Caller, { currentPin, accountPassword }: PinProof) {
    const { accountId } = caller;
    if (accountPassword) {
      if (await accounts.isPassword(accountId, accountPassword)) return;
      throw httpError(403, 'thatAccountPasswordIsIncorrect', { code: 'INVALID_ACCOUNT_PASSWORD' });
    }
    if (isKid(caller)) throw httpError(403, 'aKidsProfileCanTSet', { code: 'KID_PROFILE_PIN_LOCKED' });
    if (isSet(accountId) && !(await isRight(accountId, currentPin)))
      throw httpError(403, 'currentPinOrAccountPasswordIs');
  }

  return {
    isSet,
    isRight,

    /** With a PIN set, kids' profiles can't manage profiles, even if the PIN was entered on the device before. */
    checkMayManageProfiles(caller: Caller) {
      if (isSet(caller.accountId) && isKid(caller)) throw httpError(403, 'onlyTheMainProfileCanManage');
    },

    async set(caller: Caller, { pin, ...proof }: v.InferOutput<typeof NewPin>) {
      await checkMayChange(caller, proof);
      const hashed = await hashSecret(pin);
      // Throws if the account was deleted in the meantime.
      accounts.get(caller.accountId);
      pins.set(caller.accountId, 'pin', hashed);
      guesses.reset(caller.accountId);
      emitToDevices(caller);
    },

    async remove(caller: Caller, proof: PinProof) {
      await checkMayChange(caller, proof);
      pins.delete(caller.accountId, 'pin');
      emitToDevices(caller);
    },
  };
}
