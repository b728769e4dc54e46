import { Hono } from 'hono';
import { html } from 'hono/html';
import * as v from 'valibot';
import type { Clock } from '../clock';
import { readForm, Text } from '../http/body';
import { Refusal } from '../http/refusal';
import { createThrottle } from '../http/throttle';
import { webPage } from '../http/webPage';
import type { Accounts } from './accounts';
import type { EmailCodes } from './emailCodes';
import type { Sessions } from './sessions';

/** Each code is good for five guesses. */
const CODES_PER_ADDRESS = { limit: 3, windowMs: 15 * 60_000 };
const Trimmed = v.pipe(Text, v.trim());
const Form = v.object({ email: Trimmed, code: Trimmed, password: Text });

const NOTE = 'This Kinzo sends no mail: the code stands where it was started, on the console.';
const page = (title: string, content: unknown, note = NOTE) => webPage('Kinzo', title, content, note);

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
    html`<p>If ${email} has an account, a code is on its way.</p>
      <p role="alert">${problem}</p>
      <form method="post" action="/sites/password">
        <input type="hidden" name="email" value="${email}" />
        <label>Code <input name="code" required autofocus inputmode="numeric" autocomplete="one-time-code" /></label>
        <label>New password <input name="password" type="password" required autocomplete="new-password" /></label>
        <button>Change the password</button>
      </form>`,
  );

/** Where the app sends whoever forgot the password. It tells nobody which addresses have an account. */
export function passwordSite(clock: Clock, accounts: Accounts, emailCodes: EmailCodes, sessions: Sessions) {
  const codesSent = createThrottle(clock, CODES_PER_ADDRESS);
  const site = new Hono();
  site.get('/', (context) => context.html(askForAddress));
  site.post('/code', async (context) => {
    const { email } = await readForm(context, Form);
    try {
      codesSent.take(email.toLowerCase());
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return context.html(askForCode(email, error.message), error.status, error.headers);
    }
    const account = accounts.byEmail(email);
    if (account) emailCodes.send(account.id, account.email, 'password');
    return context.html(askForCode(email));
  });
  site.post('/', async (context) => {
    const { email, code, password } = await readForm(context, Form);
    const account = accounts.byEmail(email);
    try {
      accounts.checkPassword(password);
      // Without an account no code is the right one.
      emailCodes.use(account?.id ?? '', code, 'password');
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return context.html(askForCode(email, error.message), 400);
    }
    if (account) {
      await accounts.setPassword(account.id, password);
      sessions.endAll(account.id);
    }
    return context.html(page('The password is changed', 'Go back to Kinzo and sign in with it.', ''));
  });
  return site;
}
