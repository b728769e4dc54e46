import { Hono } from 'hono';
import * as v from 'valibot';
import { MAX_PROFILE_NAME_LENGTH } from '../../src/account/profileLimits';
import type { Clock } from '../clock';
import { readBody, Text } from '../http/body';
import { type GetCallerAddress, LOOPBACK_ADDRESS } from '../http/callerAddress';
import { httpError } from '../http/httpError';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import type { Profiles } from '../profiles/profiles';
import { type Account, type Accounts, publicAccount } from './accounts';
import type { EmailCodes } from './emailCodes';
import type { Sessions } from './sessions';
import type { StorageQuota } from './storageQuota';

interface AccountServices {
  clock: Clock;
  accounts: Accounts;
  sessions: Sessions;
  emailCodes: EmailCodes;
  profiles: Profiles;
  storageQuota: StorageQuota;
  addressOf: GetCallerAddress;
  requireSession: RequireAccount;
  forgetAccount: (accountId: string) => void;
}

/** Limits new accounts per network address. The limit is high, since a whole school may share one address. */
const REGISTRATIONS = { limit: 100, windowMs: 3_600_000 };

const Credentials = v.object({ email: Text, password: Text });
const Registration = v.object({
  ...Credentials.entries,
  username: Text,
  uiLanguage: v.pipe(Text, v.maxLength(35)),
  profileName: Text,
});
const WithRefreshToken = v.object({ refreshToken: Text });

export function authRoutes(services: AccountServices) {
  const { clock, accounts, sessions, emailCodes, profiles, storageQuota } = services;
  const { addressOf, requireSession, forgetAccount } = services;
  const registrations = createThrottle(clock, REGISTRATIONS);
  const routes = new Hono<SignedInEnv>();
  const signedIn = async (account: Account) => ({
    user: publicAccount(account),
    tokens: await sessions.start(account.id),
  });

  function remove(accountId: string) {
    sessions.endAll(accountId);
    forgetAccount(accountId);
  }

  routes.post('/register', async (context) => {
    const from = addressOf(context);
    if (from !== LOOPBACK_ADDRESS) registrations.take(from);
    storageQuota.makeSpace(remove);
    const { uiLanguage, ...body } = await readBody(context, Registration);
    const account = await accounts.register({ ...body, language: uiLanguage });
    const profileName = body.profileName.trim().slice(0, MAX_PROFILE_NAME_LENGTH);
    if (profileName) profiles.createFirst(account.id, profileName);
    emailCodes.send(account.id, account.email);
    return respond(context, await signedIn(account));
  });

  routes.post('/login', async (context) => {
    const { email, password } = await readBody(context, Credentials);
    const account = await accounts.signIn(email, password, addressOf(context), context.req.raw.signal);
    return respond(context, await signedIn(account));
  });

  routes.post('/refresh', async (context) => {
    const token = (await readBody(context, WithRefreshToken)).refreshToken;
    if (!token) throw httpError(400, 'invalidRefreshToken');
    return respond(context, { tokens: await sessions.refresh(token) });
  });

  routes.post('/logout', async (context) => {
    sessions.endByToken((await readBody(context, WithRefreshToken)).refreshToken);
    return respond(context);
  });

  routes.post('/logout-all', requireSession, (context) => {
    sessions.endAll(context.var.caller.accountId);
    return respond(context);
  });

  routes.post('/verify-email', requireSession, async (context) => {
    const { accountId } = context.var.caller;
    const { code } = await readBody(context, v.object({ code: Text }));
    if (!accounts.get(accountId).emailVerified) {
      emailCodes.use(accountId, code, addressOf(context));
      accounts.confirmEmail(accountId);
    }
    return respond(context);
  });

  routes.post('/resend-verification', requireSession, (context) => {
    const account = accounts.get(context.var.caller.accountId);
    if (account.emailVerified) return context.json({ success: true, alreadyVerified: true });
    const retryAfterSeconds = emailCodes.sendAgain(account.id, account.email);
    return context.json({ success: true, alreadyVerified: false, retryAfterSeconds });
  });

  routes.post('/account/delete', requireSession, async (context) => {
    const { accountId } = context.var.caller;
    const { password, confirmation } = await readBody(context, v.object({ password: Text, confirmation: Text }));
    if (confirmation !== 'DELETE') {
      throw httpError(400, 'typeDeleteToConfirmYouReally', { code: 'CONFIRMATION_REQUIRED' });
    }
    if (!password) throw httpError(400, 'passwordIsRequiredToDeleteYour');
    if (!(await accounts.isPassword(accountId, password))) throw httpError(403, 'incorrectPassword');
    remove(accountId);
    return respond(context);
  });

  return routes;
}
