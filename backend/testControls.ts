import { Hono, type MiddlewareHandler } from 'hono';
import * as v from 'valibot';
import type { Accounts } from './accounts/accounts';
import type { SendMail } from './accounts/emailCodes';
import type { Sessions } from './accounts/sessions';
import { type AppInfo, defaultAppInfo } from './appInfo';
import type { Clock } from './clock';
import { Decision, type Reports } from './feedback/reports';
import { AnyObject, readBody, Text } from './http/body';
import { invalid } from './http/httpError';
import { respond } from './http/respond';
import type { LiveSockets } from './sync/liveSockets';
import type { TelemetryReport } from './telemetry';

/*
 * Routes that control the backend in tests, only with KINZO_TEST=1. tests/backend.ts has a typed client for them, and
 * creates accounts and further signed-in devices.
 *
 *   POST /test/answers      {path, method?, holding?, status?, body?, retryAfter?, delayMs?, times?}
 *                           Sets the response to the next requests to a path, or only to those whose body contains the
 *                           text `holding`. A path may end in "*". Without `status`, the normal response is sent after
 *                           `delayMs`. `times` defaults to 1; 0 removes what was set.
 *   GET  /test/requests     the requests since the last reset: [{method, path, status, profileId, deviceId}]
 *   POST /test/sockets/emit {email, event, payload}    sends any event to all devices of an account
 *   POST /test/sessions/end {email}                    signs an account out everywhere
 *   POST /test/clock        {advanceMs}                moves the backend's clock
 *   POST /test/facts        {season?, geo?, update?}   the data of /config/season, /config/geo and /updates/check
 *   GET  /test/emails?to=   the codes sent to an address, oldest first
 *   GET  /test/telemetry    the received reports: [{kind, body}]
 *   GET  /test/feedback     the feedback reports, newest first
 *   POST /test/feedback/:id {status?, fixedIn?, ownerNote?, isOnBoard?}  replies as the developer
 *   POST /test/reset        resets all of the above; accounts and their data stay
 */
interface TestControls {
  clock: Clock;
  sendMail: SendMail;
  onReport: (report: TelemetryReport) => void;
  appInfo: () => AppInfo;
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
const AppInfoChange = v.partial(v.object({ season: v.unknown(), geo: v.unknown(), update: AnyObject }));

export function createTestControls(): TestControls {
  let planned: PlannedResponse[] = [];
  let requests: object[] = [];
  let emails: { to: string; code: string }[] = [];
  let reports: TelemetryReport[] = [];
  let appInfo = defaultAppInfo;
  let offsetMs = 0;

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
    clock: { now: () => Date.now() + offsetMs },
    sendMail: (mail) => emails.push(mail),
    onReport: (report) => reports.push(report),
    appInfo: () => appInfo,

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
      const accountIdOf = (email: string) => {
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
        sockets.send(accountIdOf(email), event, payload);
        return respond(context);
      });

      routes.post('/sessions/end', async (context) => {
        sessions.endAll(accountIdOf((await readBody(context, OfAccount)).email));
        return respond(context);
      });

      routes.post('/clock', async (context) => {
        const { advanceMs } = await readBody(context, v.object({ advanceMs: v.number() }));
        offsetMs += advanceMs;
        return respond(context, { now: Date.now() + offsetMs });
      });
      routes.post('/facts', async (context) => {
        const {
          season = appInfo.season,
          geo = appInfo.geo,
          update = appInfo.update,
        } = await readBody(context, AppInfoChange);
        appInfo = { season, geo, update };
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
        appInfo = defaultAppInfo;
        offsetMs = 0;
        return respond(context);
      });
      return routes;
    },
  };
}
