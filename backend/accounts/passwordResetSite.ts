import { Hono } from 'hono';
import { html } from 'hono/html';
import * as v from 'valibot';
import type { Clock } from '../clock';
import { readForm, Text } from '../http/body';
import type { GetCallerAddress } from '../http/callerAddress';
import { HttpError } from '../http/httpError';
import { createThrottle } from '../http/throttle';
import { KINZO, webPage } from '../http/webPage';
import type { Account, Accounts } from './accounts';
import type { EmailCodes } from './emailCodes';
import type { Sessions } from './sessions';

const CODES_SENT = { limit: 3, windowMs: 15 * 60_000 };
const CODES_TRIED = { limit: 10, windowMs: 15 * 60_000 };
const Trimmed = v.pipe(Text, v.trim(), v.maxLength(254));
const Form = v.object({ email: Trimmed, code: Trimmed, password: Text });

const NOTE = "This account server doesn't send emails: the code is in the terminal where it was started.";
const page = (title: string, content: unknown, note = NOTE) => webPage(KINZO, title, content, note);

const askForAddress = page(
  'Choose a new password',
  html`<form method="post" action="/sites/password/code">
    <label>Email <input name="email" type="email" required autofocus autocomplete="email" /></label>
    <button>Send a code</button>
  </form>`,
);

const askForCode = (email: string, problem = '') =>
  page(
    'Choose a new password',
    html`<p>If ${email} has an account, there is a code for it.</p>
      <p role="alert">${problem}</p>
      <form method="post" action="/sites/password">
        <input type="hidden" name="email" value="${email}" />
        <label>Code <input name="code" required autofocus autocapitalize="characters" autocomplete="one-time-code" /></label>
        <label>New password <input name="password" type="password" required autocomplete="new-password" /></label>
        <button>Change the password</button>
      </form>`,
  );

interface PasswordSiteServices {
  clock: Clock;
  accounts: Accounts;
  emailCodes: EmailCodes;
  sessions: Sessions;
  /** Deletes the account's data, but not the account itself. */
  emptyAccount: (accountId: string) => void;
  addressOf: GetCallerAddress;
}

/** Web pages for choosing a new password. They don't reveal which addresses have an account. */
export function passwordResetSite({
  clock,
  accounts,
  emailCodes,
  sessions,
  emptyAccount,
  addressOf,
}: PasswordSiteServices) {
  // Counted per caller, so that nobody can lock out an account's owner.
  const codesSent = createThrottle(clock, CODES_SENT);
  const codesTried = createThrottle(clock, CODES_TRIED);
  /** Each account's latest password change, with the code that was used. */
  const changes = new Map<string, { code: string; done: Promise<void> }>();

  async function change({ id, email }: Account, password: string, from: string): Promise<void> {
    await accounts.setPassword(id, password, from);
    sessions.endAll(id);
    // If the address was never confirmed, the data in the account may be a stranger's, and is deleted.
    if (!accounts.get(id).emailVerified) {
      emptyAccount(id);
      emailCodes.send(id, email);
    }
  }

  /**
   * Whether `code` has already set this password. A double click sends the form twice, and the browser shows only the
   * second response, which must not be an error.
   */
  async function isMade(accountId: string, code: string, password: string): Promise<boolean> {
    const latest = changes.get(accountId);
    if (latest?.code !== code) return false;
    await latest.done;
    return accounts.isPassword(accountId, password);
  }

  const site = new Hono();
  site.get('/', (context) => context.html(askForAddress));
  site.post('/code', async (context) => {
    const { email } = await readForm(context, Form);
    try {
      codesSent.take(`${addressOf(context)} ${email.toLowerCase()}`);
    } catch (error) {
      if (!(error instanceof HttpError)) throw error;
      return context.html(askForCode(email, error.message), error.status, error.headers);
    }
    const account = accounts.byEmail(email);
    if (account) emailCodes.sendForPassword(account.id, account.email);
    return context.html(askForCode(email));
  });
  site.post('/', async (context) => {
    const { email, code, password } = await readForm(context, Form);
    const from = addressOf(context);
    const account = accounts.byEmail(email);
    try {
      accounts.checkPassword(password);
      codesTried.take(`${from} ${email.toLowerCase()}`);
      if (!account || !(await isMade(account.id, code, password))) {
        // Without an account, every code is rejected.
        emailCodes.redeemForPassword(account?.id ?? '', code);
        if (account) changes.set(account.id, { code, done: change(account, password, from) });
      }
    } catch (error) {
      if (!(error instanceof HttpError)) throw error;
      return context.html(askForCode(email, error.message), error.status === 429 ? 429 : 400, error.headers);
    }
    await changes.get(account?.id ?? '')?.done;
    return context.html(page('The password is changed', 'Go back to Kinzo and sign in with it.', ''));
  });
  return site;
}
