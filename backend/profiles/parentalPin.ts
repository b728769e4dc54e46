import type { Accounts } from '../accounts/accounts';
import { isSecret, type KeptSecret, keepSecret } from '../accounts/secrets';
import type { Input } from '../http/input';
import { textOf } from '../http/input';
import { refusal } from '../http/refusal';
import type { Caller } from '../http/signedIn';
import type { Store } from '../store/store';
import type { Profiles } from './profiles';

export type ParentalPin = ReturnType<typeof createParentalPin>;

/** One PIN for the whole account. */
export function createParentalPin(store: Store, accounts: Accounts, profiles: Profiles) {
  const pins = store.table<KeptSecret>('pins');

  /** The account's password always does, since it is the way out for whoever forgot the PIN. */
  async function checkMayChange({ accountId, profileId }: Caller, input: Input) {
    const accountPassword = textOf(input.accountPassword);
    if (accountPassword) {
      if (await accounts.isPassword(accountId, accountPassword)) return;
      throw refusal(403, 'thatAccountPasswordIsIncorrect', { code: 'INVALID_ACCOUNT_PASSWORD' });
    }
    const profile = profiles.list(accountId).find(({ id }) => id === profileId);
    if (profile?.isKid) throw refusal(403, 'aKidsProfileCanTSet', { code: 'KID_PROFILE_PIN_LOCKED' });
    const pin = pins.get(accountId, 'pin');
    if (pin && !(await isSecret(textOf(input.currentPin), pin))) throw refusal(403, 'currentPinOrAccountPasswordIs');
  }

  return {
    isSet: (accountId: string) => pins.get(accountId, 'pin') !== undefined,

    async isRight(accountId: string, pin: string): Promise<boolean> {
      return isSecret(pin, pins.get(accountId, 'pin'));
    },

    async set(caller: Caller, input: Input) {
      const pin = textOf(input.pin);
      if (!/^\d{4}$/.test(pin)) throw refusal(400, 'pinMustBeExactly4Digits');
      await checkMayChange(caller, input);
      pins.set(caller.accountId, 'pin', await keepSecret(pin));
    },

    async remove(caller: Caller, input: Input) {
      await checkMayChange(caller, input);
      pins.delete(caller.accountId, 'pin');
    },
  };
}
