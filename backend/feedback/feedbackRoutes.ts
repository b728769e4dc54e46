import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import type { Accounts } from '../accounts/accounts';
import type { Clock } from '../clock';
import { readBody } from '../http/body';
import type { GetCallerAddress } from '../http/callerAddress';
import { respond } from '../http/respond';
import { accountIdOf, allowGuests, type Caller, type RequireAccount, type SignedInEnv } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import { MAX_REPORT_BYTES, type Reports, type Sender, SentReport } from './reports';

const HOUR_MS = 3_600_000;
const Texts = v.optional(v.pipe(v.array(v.string()), v.maxLength(500)), []);
const Acknowledgement = v.object({ receipts: Texts, ids: Texts, status: v.picklist(['fixed', 'not_planned']) });

interface FeedbackServices {
  reports: Reports;
  clock: Clock;
  accounts: Accounts;
  addressOf: GetCallerAddress;
  requireSession: RequireAccount;
}

export function feedbackRoutes({ reports, clock, accounts, addressOf, requireSession }: FeedbackServices) {
  function senderOf(context: Context<SignedInEnv>): Sender {
    const accountId = accountIdOf(context);
    const isStranger = !accountId || !accounts.get(accountId).emailVerified;
    const { 'x-device-id': deviceId = '', 'x-kinzo-request': formId } = context.req.header();
    return { accountId, isStranger, deviceId, formId };
  }
  const ofOne = createThrottle(clock, { limit: 10, windowMs: HOUR_MS });
  // Strangers are counted by network address, since they can use a new device ID or account for every report.
  const ofStrangers = createThrottle(clock, { limit: 30, windowMs: HOUR_MS, text: 'feedbackIsBusyRightNowPlease' });
  const routes = new Hono<SignedInEnv>().use(allowGuests(requireSession));

  routes.post('/', async (context) => {
    const sender = senderOf(context);
    ofOne.take(sender.accountId ?? `device ${sender.deviceId}`);
    if (sender.isStranger) ofStrangers.take(addressOf(context));
    return respond(context, reports.add(await readBody(context, SentReport, MAX_REPORT_BYTES), sender));
  });
  routes.post('/status', async (context) => {
    const { receipts } = await readBody(context, v.object({ receipts: Texts }));
    return respond(context, { items: reports.statusFor(senderOf(context), receipts) });
  });
  routes.post('/ack', async (context) => {
    const { receipts, ids, status } = await readBody(context, Acknowledgement);
    reports.acknowledge(senderOf(context), receipts, ids, status);
    return respond(context);
  });
  return routes;
}

export function boardRoutes(reports: Reports, clock: Clock, requireAccount: RequireAccount) {
  const votes = createThrottle(clock, { limit: 60, windowMs: 60_000, text: 'tooManyVotesPleaseWaitA' });
  const routes = new Hono<SignedInEnv>();

  function vote(id: string, { accountId }: Caller, value: 1 | -1 | 0) {
    votes.take(accountId);
    return reports.vote(id, accountId, value);
  }

  routes.get('/', allowGuests(requireAccount), (context) =>
    respond(context, { items: reports.board(context.req.query('q') ?? '', accountIdOf(context)) }),
  );
  routes.post('/:id/vote', requireAccount, async (context) => {
    const { value } = await readBody(context, v.object({ value: v.picklist([1, -1]) }));
    return respond(context, vote(context.req.param('id'), context.var.caller, value));
  });
  routes.delete('/:id/vote', requireAccount, (context) =>
    respond(context, vote(context.req.param('id'), context.var.caller, 0)),
  );
  return routes;
}
