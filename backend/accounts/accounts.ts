import { randomUUID } from 'node:crypto';
import type { Clock } from '../clock';
import { invalid, refusal } from '../http/refusal';
import { createThrottle } from '../http/throttle';
import type { Store } from '../store/store';
import { isSecret, type KeptSecret, keepSecret } from './secrets';

export interface Account {
  id: string;
  email: string;
  username: string;
  emailVerified: boolean;
  password: KeptSecret;
  language: string;
  createdAt: number;
}

const PASSWORD_GUESSES = { limit: 10, windowMs: 5 * 60_000 };
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const USERNAME = /^[A-Za-z0-9_.-]{2,32}$/;

/** What others may see of an account: its own devices. */
export const publicAccount = ({ id, email, username, emailVerified }: Account) => ({
  id,
  email,
  username,
  emailVerified,
});

function checkPassword(password: string) {
  if (password.length < 8 || password.length > 128) {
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
  const byEmail = (email: string) => everyone().find((account) => account.email === email.trim().toLowerCase());
  const byUsername = (name: string) =>
    everyone().find((account) => account.username.toLowerCase() === name.trim().toLowerCase());
  // By address, so that one without an account is treated alike.
  const guesses = createThrottle(clock, PASSWORD_GUESSES);
  const isPasswordOf = (email: string, password: string) =>
    guesses.guess(email.trim().toLowerCase(), () => isSecret(password, byEmail(email)?.password));
  const get = (accountId: string) => {
    const account = accounts.get('everyone', accountId);
    if (!account) throw refusal(401, 'sessionRevoked');
    return account;
  };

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
      if (!EMAIL.test(email) || email.length > 254) throw invalid('email', 'Enter a valid email address');
      if (!USERNAME.test(username)) {
        throw invalid('username', 'A username has 2 to 32 letters, digits, dots, hyphens or underscores');
      }
      checkPassword(password);
      const kept = await keepSecret(password);
      // Looked up after the wait, since someone else may have taken the name meanwhile.
      if (byEmail(email)) throw refusal(409, 'emailAlreadyRegistered');
      if (byUsername(username)) throw refusal(409, 'usernameAlreadyTaken');
      const account: Account = {
        id: randomUUID(),
        email,
        username,
        emailVerified: false,
        password: kept,
        language: details.language,
        createdAt: clock.now(),
      };
      save(account);
      return account;
    },

    async signIn(email: string, password: string): Promise<Account> {
      const account = byEmail(email);
      const known = await isPasswordOf(email, password);
      if (!account || !known) throw refusal(401, 'invalidEmailOrPassword');
      return account;
    },

    isPassword: (accountId: string, password: string) => isPasswordOf(get(accountId).email, password),
    checkPassword,
    async setPassword(accountId: string, password: string) {
      const kept = await keepSecret(password);
      save({ ...get(accountId), password: kept });
      guesses.reset(get(accountId).email);
    },
    confirmEmail: (accountId: string) => save({ ...get(accountId), emailVerified: true }),
    remove: (accountId: string) => accounts.delete('everyone', accountId),
  };
}
