import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import type { Clock } from '../clock';
import { answer } from '../http/answer';
import { readBody } from '../http/body';
import type { Caller, RequireAccount, SignedIn } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import { type Reports, type Sender, SentReport } from './reports';

const HOUR_MS = 3_600_000;
const Texts = v.optional(v.pipe(v.array(v.string()), v.maxLength(500)), []);
const Acknowledgement = v.object({ receipts: Texts, ids: Texts, status: v.picklist(['fixed', 'not_planned']) });

/** Guests pass. A token that is sent must hold, so that the app renews one that has run out. */
const allowGuests =
  (requireAccount: RequireAccount): RequireAccount =>
  (context, next) =>
    context.req.header('authorization') ? requireAccount(context, next) : next();

const senderOf = (context: Context<SignedIn>): Sender => ({
  accountId: (context.var.caller as Caller | undefined)?.accountId ?? null,
  deviceId: context.req.header('x-device-id') ?? '',
});

export function feedbackRoutes(reports: Reports, clock: Clock, requireAccount: RequireAccount) {
  const ofOne = createThrottle(clock, { limit: 10, windowMs: HOUR_MS });
  // A guest can name a new device for every report.
  const ofGuests = createThrottle(clock, { limit: 100, windowMs: HOUR_MS, text: 'feedbackIsBusyRightNowPlease' });
  const routes = new Hono<SignedIn>().use(allowGuests(requireAccount));

  routes.post('/', async (context) => {
    const sent = await readBody(context, SentReport);
    const sender = senderOf(context);
    ofOne.take(sender.accountId ?? `device ${sender.deviceId}`);
    if (!sender.accountId) ofGuests.take('everyone');
    return answer(context, reports.add(sent, sender));
  });
  routes.post('/status', async (context) => {
    const { receipts } = await readBody(context, v.object({ receipts: Texts }));
    return answer(context, { items: reports.statusFor(senderOf(context), receipts) });
  });
  routes.post('/ack', async (context) => {
    const { receipts, ids, status } = await readBody(context, Acknowledgement);
    reports.acknowledge(senderOf(context), receipts, ids, status);
    return answer(context);
  });
  return routes;
}

export function boardRoutes(reports: Reports, clock: Clock, requireAccount: RequireAccount) {
  const votes = createThrottle(clock, { limit: 60, windowMs: 60_000, text: 'tooManyVotesPleaseWaitA' });
  const routes = new Hono<SignedIn>();

  function vote(id: string, { accountId }: Caller, value: 1 | -1 | 0) {
    votes.take(accountId);
    return reports.vote(id, accountId, value);
  }

  routes.get('/', allowGuests(requireAccount), (context) =>
    answer(context, { items: reports.board(context.req.query('q') ?? '', senderOf(context).accountId) }),
  );
  routes.post('/:id/vote', requireAccount, async (context) => {
    const { value } = await readBody(context, v.object({ value: v.picklist([1, -1]) }));
    return answer(context, vote(context.req.param('id'), context.var.caller, value));
  });
  routes.delete('/:id/vote', requireAccount, (context) =>
    answer(context, vote(context.req.param('id'), context.var.caller, 0)),
  );
  return routes;
}
