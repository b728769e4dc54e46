import { Hono } from 'hono';
import { answer } from '../http/answer';
import { bodyOf, textOf } from '../http/input';
import { refusal } from '../http/refusal';
import type { RequireAccount, SignedIn } from '../http/signedIn';
import type { Profiles } from '../profiles/profiles';
import { type Account, type Accounts, publicAccount } from './accounts';
import type { EmailCodes } from './emailCodes';
import type { Sessions } from './sessions';

export interface AccountServices {
  accounts: Accounts;
  sessions: Sessions;
  emailCodes: EmailCodes;
  profiles: Profiles;
  requireAccount: RequireAccount;
  /** Deletes all that the account has, in every family. */
  forgetAccount: (accountId: string) => void;
}

export function authRoutes(services: AccountServices) {
  const { accounts, sessions, emailCodes, profiles, requireAccount, forgetAccount } = services;
  const routes = new Hono<SignedIn>();
  const signedIn = (account: Account) => ({ user: publicAccount(account), tokens: sessions.start(account.id) });

  routes.post('/register', async (context) => {
    const body = await bodyOf(context);
    const account = await accounts.register({
      email: textOf(body.email),
      username: textOf(body.username),
      password: textOf(body.password),
      language: textOf(body.uiLanguage),
    });
    const profileName = textOf(body.profileName).trim().slice(0, 50);
    if (profileName) profiles.createFirst(account.id, profileName);
    emailCodes.send(account.id, account.email);
    return answer(context, signedIn(account));
  });

  routes.post('/login', async (context) => {
    const body = await bodyOf(context);
    return answer(context, signedIn(await accounts.signIn(textOf(body.email), textOf(body.password))));
  });

  routes.post('/refresh', async (context) => {
    const token = textOf((await bodyOf(context)).refreshToken);
    if (!token) throw refusal(400, 'invalidRefreshToken');
    return answer(context, { tokens: sessions.refresh(token) });
  });

  routes.post('/logout', async (context) => {
    sessions.endByToken(textOf((await bodyOf(context)).refreshToken));
    return answer(context);
  });

  routes.post('/logout-all', requireAccount, (context) => {
    sessions.endAll(context.var.caller.accountId);
    return answer(context);
  });

  routes.post('/verify-email', requireAccount, async (context) => {
    const { accountId } = context.var.caller;
    const code = textOf((await bodyOf(context)).code);
    if (!accounts.get(accountId).emailVerified) {
      emailCodes.use(accountId, code);
      accounts.confirmEmail(accountId);
    }
    return answer(context);
  });

  routes.post('/resend-verification', requireAccount, (context) => {
    const account = accounts.get(context.var.caller.accountId);
    if (account.emailVerified) return context.json({ success: true, alreadyVerified: true });
    const retryAfterSeconds = emailCodes.sendAgain(account.id, account.email);
    return context.json({ success: true, alreadyVerified: false, retryAfterSeconds });
  });

  routes.post('/account/delete', requireAccount, async (context) => {
    const { accountId } = context.var.caller;
    const { password, confirmation } = await bodyOf(context);
    if (confirmation !== 'DELETE') {
      throw refusal(400, 'typeDeleteToConfirmYouReally', { code: 'CONFIRMATION_REQUIRED' });
    }
    if (!textOf(password)) throw refusal(400, 'passwordIsRequiredToDeleteYour');
    if (!(await accounts.isPassword(accountId, textOf(password)))) throw refusal(403, 'incorrectPassword');
    sessions.endAll(accountId);
    forgetAccount(accountId);
    return answer(context);
  });

  return routes;
}
