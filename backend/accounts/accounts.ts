import { randomUUID } from 'node:crypto';
import { trimEmail } from '../../src/account/signIn/trimEmail';
import type { Clock } from '../clock';
import { LOOPBACK_ADDRESS } from '../http/callerAddress';
import { httpError, invalid } from '../http/httpError';
import { createSlowdown, createThrottle } from '../http/throttle';
import type { Store } from '../store/store';
import { type HashedSecret, hashSecret, verifySecret } from './secrets';

export interface Account {
  id: string;
  email: string;
  username: string;
  emailVerified: boolean;
  password: HashedSecret;
  language: string;
  createdAt: number;
}

const PASSWORD_GUESSES = { limit: 10, windowMs: 5 * 60_000 };
/** Limits sign-ins per network address. Password checks are slow, but a whole school may share an address. */
const SIGN_INS_OF_ONE = { limit: 100, windowMs: 5 * 60_000 };
const GUESSES_FROM_ANYWHERE = { free: 20, windowMs: 5 * 60_000, maxMs: 3000 };
const MAX_EMAIL_LENGTH = 254;
const MAX_PASSWORD_LENGTH = 128;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const CONTROL_CHARACTER = /[\p{Cc}\p{Cf}]/u;
const USERNAME = /^[A-Za-z0-9_.-]{2,32}$/;

/** The account as its own devices see it. */
export const publicAccount = ({ id, email, username, emailVerified }: Account) => ({
  id,
  email,
  username,
  emailVerified,
  sendsMail: false,
});

function checkPassword(password: string) {
  if (password.length < 8 || password.length > MAX_PASSWORD_LENGTH) {
    throw invalid('password', 'A password has 8 to 128 characters');
  }
  if (!/[a-z]/.test(password) || !/[A-Z]/.test(password) || !/\d/.test(password)) {
    throw invalid('password', 'A password needs an upper case letter, a lower case letter and a digit');
  }
}

export type Accounts = ReturnType<typeof createAccounts>;

export function createAccounts(store: Store, clock: Clock) {
  const accounts = store.table<Account>('accounts');
  const everyone = () => [...accounts.of('everyone').values()];
  const save = (account: Account) => accounts.set('everyone', account.id, account);
  function byEmail(typed: string) {
    const email = typed.trim().toLowerCase();
    return (
      everyone().find((account) => account.email === email) ??
      // Earlier versions stored invisible characters that were pasted with an address.
      everyone().find((account) => trimEmail(account.email) === email)
    );
  }
  function byUsername(typed: string) {
    const name = typed.trim().toLowerCase();
    return everyone().find((account) => account.username.toLowerCase() === name);
  }
  const guesses = createThrottle(clock, PASSWORD_GUESSES);
  const signIns = createThrottle(clock, SIGN_INS_OF_ONE);
  const slowDown = createSlowdown(clock, GUESSES_FROM_ANYWHERE);
  /** Guesses are counted per network address and email, so that others can't lock out an account's owner. */
  const guessKey = (email: string, from: string) => `${from} ${email.trim().toLowerCase()}`;
  const get = (accountId: string) => {
    const account = accounts.get('everyone', accountId);
    if (!account) throw httpError(401, 'sessionRevoked');
    return account;
  };
  /** Also false if the account's password was changed during the slow hashing. */
  async function isPasswordOf(account: Account | undefined, password: string, signal?: AbortSignal) {
    const isRight = await verifySecret(password, account?.password, signal);
    return account !== undefined && isRight && get(account.id).password === account.password;
  }

  return {
    get,
    byEmail,
    byUsername,
    unconfirmed: () => everyone().filter(({ emailVerified }) => !emailVerified),
    exists: (accountId: string) => accounts.of('everyone').has(accountId),

    async register(details: { email: string; username: string; password: string; language: string }): Promise<Account> {
      const email = details.email.trim().toLowerCase();
      const username = details.username.trim();
      const { password } = details;
      // The length comes first, since the pattern takes seconds for a very long text.
      if (email.length > MAX_EMAIL_LENGTH || !EMAIL.test(email) || CONTROL_CHARACTER.test(email)) {
        throw invalid('email', 'Enter a valid email address');
      }
      if (!USERNAME.test(username)) {
        throw invalid('username', 'A username has 2 to 32 letters, digits, dots, hyphens or underscores');
      }
      checkPassword(password);
      const hashed = await hashSecret(password);
      // Checked after hashing, since another user may have taken the name in the meantime.
      if (byEmail(email)) throw httpError(409, 'emailAlreadyRegistered');
      if (byUsername(username)) throw httpError(409, 'usernameAlreadyTaken');
      const account: Account = {
        id: randomUUID(),
        email,
        username,
        emailVerified: false,
        password: hashed,
        language: details.language,
        createdAt: clock.now(),
      };
      save(account);
      return account;
    },

    /** `from` is the caller's network address. `signal` aborts when the caller disconnects. */
    async signIn(email: string, password: string, from: string, signal: AbortSignal): Promise<Account> {
      const isPossible = email.trim().length <= MAX_EMAIL_LENGTH && password.length <= MAX_PASSWORD_LENGTH;
      if (!isPossible) throw httpError(401, 'invalidEmailOrPassword');
      if (from !== LOOPBACK_ADDRESS) signIns.take(from);
      const account = byEmail(email);
      const isRightPassword = await guesses.guess(guessKey(email, from), async () => {
        await slowDown(guessKey(email, 'anywhere'));
        return isPasswordOf(account, password, signal);
      });
      if (!account || !isRightPassword) throw httpError(401, 'invalidEmailOrPassword');
      return get(account.id);
    },

    /** Checks the password of a caller who is signed in. */
    isPassword: (accountId: string, password: string) =>
      guesses.guess(accountId, () => isPasswordOf(get(accountId), password)),
    checkPassword,
    async setPassword(accountId: string, password: string, from: string) {
      const hashed = await hashSecret(password);
      save({ ...get(accountId), password: hashed });
      guesses.reset(guessKey(get(accountId).email, from));
    },
    confirmEmail: (accountId: string) => save({ ...get(accountId), emailVerified: true }),
    remove: (accountId: string) => accounts.delete('everyone', accountId),
  };
}
