import { Hono, type MiddlewareHandler } from 'hono';
import * as v from 'valibot';
import type { Accounts } from './accounts/accounts';
import type { SendMail } from './accounts/emailCodes';
import type { Sessions } from './accounts/sessions';
import { type AppInfo, plainInfo } from './appInfo';
import type { Clock } from './clock';
import { Decision, type Reports } from './feedback/reports';
import { AnyObject, readBody, Text } from './http/body';
import { invalid } from './http/refusal';
import { respond } from './http/respond';
import type { LiveSockets } from './sync/liveSockets';
import type { TelemetryReport } from './telemetry';

/*
 * Controls for whoever writes tests, under /test/ and only with KINZO_TEST=1. tests/backend.ts has a typed client for them,
 * and makes accounts and further signed-in devices. A "write as another device" is a call of such a device.
 *
 *   POST /test/answers      {path, method?, holding?, status?, body?, retryAfter?, delayMs?, times?}  how the next requests
 *                           to a path are answered, or those whose body holds a text; a path may end in "*". Without a
 *                           status they are answered as ever, only later. "times" is 1 when absent, 0 lifts what was set.
 *   GET  /test/requests     what was asked since the last reset: [{method, path, status, profileId, deviceId}]
 *   POST /test/sockets/emit {email, event, payload}    sends any event to all devices of an account
 *   POST /test/sessions/end {email}                    signs an account out everywhere
 *   POST /test/clock        {advanceMs}                moves the backend's clock
 *   POST /test/facts        {season?, geo?, update?}   what /config/season, /config/geo and /updates/check respond under data
 *   GET  /test/emails?to=   the codes sent to an address, oldest first
 *   GET  /test/telemetry    the reports that came in: [{kind, body}]
 *   GET  /test/feedback     the feedback that people sent, newest first
 *   POST /test/feedback/:id {status?, fixedIn?, ownerNote?, isOnBoard?}  answers it as the maker
 *   POST /test/reset        puts all of the above back; accounts and their data stay
 */
interface TestControls {
  clock: Clock;
  sendMail: SendMail;
  onReport: (report: TelemetryReport) => void;
  facts: () => AppInfo;
  middleware: MiddlewareHandler;
  routes: (services: TestControlServices) => Hono;
}

interface TestControlServices {
  feedback: Reports;
  accounts: Accounts;
  sessions: Sessions;
  sockets: LiveSockets;
}

const PlannedResponse = v.object({
  path: v.string(),
  method: v.pipe(Text, v.toUpperCase()),
  holding: Text,
  times: v.optional(v.number(), 1),
  status: v.optional(v.number()),
  body: v.nullish(v.unknown(), { success: false, error: 'Planned by a test' }),
  retryAfter: v.optional(v.pipe(v.union([v.string(), v.number()]), v.transform(String))),
  delayMs: v.optional(v.number(), 0),
});
type PlannedResponse = v.InferOutput<typeof PlannedResponse>;
const OfAccount = v.object({ email: Text });
const SocketEvent = v.object({ email: Text, event: v.string(), payload: v.optional(v.unknown()) });
const Facts = v.partial(v.object({ season: v.unknown(), geo: v.unknown(), update: AnyObject }));

export function createTestControls(): TestControls {
  let planned: PlannedResponse[] = [];
  let requests: object[] = [];
  let emails: { to: string; code: string }[] = [];
  let reports: TelemetryReport[] = [];
  let facts = plainInfo;
  let ahead = 0;

  function takePlanned(method: string, path: string, body: string): PlannedResponse | undefined {
    const plan = planned.find(
      (one) =>
        (one.method === '' || one.method === method) &&
        body.includes(one.holding) &&
        (one.path.endsWith('*') ? path.startsWith(one.path.slice(0, -1)) : path === one.path),
    );
    if (plan && --plan.times === 0) planned = planned.filter((one) => one !== plan);
    return plan;
  }

  return {
    clock: { now: () => Date.now() + ahead },
    sendMail: (mail) => emails.push(mail),
    onReport: (report) => reports.push(report),
    facts: () => facts,

    async middleware(context, next) {
      const { method, path } = context.req;
      if (path.startsWith('/test/') || method === 'OPTIONS') return next();
      const plan = takePlanned(
        method,
        path,
        planned.some(({ holding }) => holding) ? await context.req.raw.clone().text() : '',
      );
      if (plan?.delayMs) await new Promise((resolve) => setTimeout(resolve, plan.delayMs));
      if (plan?.status === undefined) await next();
      else {
        const headers: Record<string, string> = plan.retryAfter === undefined ? {} : { 'Retry-After': plan.retryAfter };
        context.res = context.json(plan.body as object, plan.status as 500, headers);
      }
      requests.push({
        method,
        path,
        status: context.res.status,
        profileId: context.req.header('x-profile-id') ?? null,
        deviceId: context.req.header('x-device-id') ?? null,
      });
    },

    routes({ feedback, accounts, sessions, sockets }) {
      const routes = new Hono();
      const accountOf = (email: string) => {
        const account = accounts.byEmail(email);
        if (!account) throw invalid('email', `No account has the address ${email}`);
        return account.id;
      };

      routes.post('/answers', async (context) => {
        const plan = await readBody(context, PlannedResponse);
        planned = planned.filter((one) => one.path !== plan.path || one.method !== plan.method);
        if (plan.times > 0) planned.push(plan);
        return respond(context);
      });
      routes.get('/requests', (context) => respond(context, requests));

      routes.post('/sockets/emit', async (context) => {
        const { email, event, payload } = await readBody(context, SocketEvent);
        sockets.send(accountOf(email), event, payload);
        return respond(context);
      });

      routes.post('/sessions/end', async (context) => {
        sessions.endAll(accountOf((await readBody(context, OfAccount)).email));
        return respond(context);
      });

      routes.post('/clock', async (context) => {
        const { advanceMs } = await readBody(context, v.object({ advanceMs: v.number() }));
        ahead += advanceMs;
        return respond(context, { now: Date.now() + ahead });
      });
      routes.post('/facts', async (context) => {
        const { season = facts.season, geo = facts.geo, update = facts.update } = await readBody(context, Facts);
        facts = { season, geo, update };
        return respond(context);
      });

      routes.get('/emails', (context) =>
        respond(
          context,
          emails.filter(({ to }) => to === context.req.query('to')),
        ),
      );
      routes.get('/telemetry', (context) => respond(context, reports));

      routes.get('/feedback', (context) => respond(context, feedback.all()));
      routes.post('/feedback/:id', async (context) => {
        feedback.decide(context.req.param('id'), await readBody(context, Decision));
        return respond(context);
      });

      routes.post('/reset', (context) => {
        planned = [];
        requests = [];
        emails = [];
        reports = [];
        facts = plainInfo;
        ahead = 0;
        return respond(context);
      });
      return routes;
    },
  };
}
