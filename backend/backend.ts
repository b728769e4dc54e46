import type { Server as HttpServer } from 'node:http';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { authRoutes } from './accounts/accountRoutes';
import { createAccounts } from './accounts/accounts';
import { createEmailCodes, type SendMail } from './accounts/emailCodes';
import { passwordResetSite } from './accounts/passwordResetSite';
import { createSessions } from './accounts/sessions';
import { createStorageQuota } from './accounts/storageQuota';
import { appInfoRoutes, defaultAppInfo, seasonAt } from './appInfo';
import { systemClock } from './clock';
import { boardRoutes, feedbackRoutes } from './feedback/feedbackRoutes';
import { createReports } from './feedback/reports';
import { createScreenshots } from './feedback/screenshots';
import { friendRoutes } from './friends/friendRoutes';
import { createFriends } from './friends/friends';
import { createGetCallerAddress, createGetOwnOrigin } from './http/callerAddress';
import { compressText } from './http/compressText';
import { HttpError, httpError } from './http/httpError';
import { createOriginCheck } from './http/originCheck';
import { createRequireAccount } from './http/signedIn';
import { insightsRoutes } from './insights/insightsRoutes';
import { createViewings } from './insights/viewings';
import { signInRequestRoutes } from './mediaServers/signInRequests';
import { metadataRoutes } from './metadata/metadataRoutes';
import { createGetTitles } from './metadata/titles';
import { createPartyServer } from './party/partyServer';
import { createPrivacy } from './privacy/privacy';
import { privacyRoutes } from './privacy/privacyRoutes';
import { createParentalPin } from './profiles/parentalPin';
import { createProfileOfRequest } from './profiles/profileOfRequest';
import { profileRoutes } from './profiles/profileRoutes';
import { createProfiles } from './profiles/profiles';
import { shareRoutes } from './share/shareRoutes';
import type { Database } from './store/database';
import { createStore } from './store/store';
import { createAddons } from './sync/addons';
import { createChanges } from './sync/changes';
import { createDismissals } from './sync/dismissals';
import { createHistory } from './sync/history';
import { createLibrary } from './sync/library';
import { createLiveSockets } from './sync/liveSockets';
import { createSettings } from './sync/settings';
import { syncRoutes } from './sync/syncRoutes';
import { userRoutes } from './sync/userRoutes';
import { telemetryRoutes } from './telemetry';
import { createTestControls } from './testControls';
import { createTracker, type TrackerKind } from './trackers/tracker';
import { trackerRoutes } from './trackers/trackerRoutes';
import { trackerSite } from './trackers/trackerSite';

export interface BackendOptions {
  /** Without a database, all data is in memory only. */
  database?: Database;
  /** Folder for the screenshots of feedback reports. */
  screenshotsFolder?: string;
  sendMail: SendMail;
  /** URL of the sample services (see samples/), which provide the metadata of films and series. */
  samplesUrl?: string;
  /** URL under which other computers reach the backend, through a proxy. */
  publicUrl?: string;
  withTestControls?: boolean;
}

const TRACKERS: TrackerKind[] = [
  { id: 'simkl', name: 'Simkl', shift: 0 },
  { id: 'pindle', name: 'Pindle', shift: 1 },
];

export function createBackend({
  database,
  screenshotsFolder,
  sendMail,
  samplesUrl,
  publicUrl,
  withTestControls = false,
}: BackendOptions) {
  const testControls = withTestControls ? createTestControls() : undefined;
  const clock = testControls?.clock ?? systemClock;
  const store = createStore(database);
  const admits = createOriginCheck(publicUrl);
  const addressOf = createGetCallerAddress(publicUrl);
  const sockets = createLiveSockets(admits);

  const accounts = createAccounts(store, clock);
  const sessions = createSessions(store, clock, accounts, sockets.endSession);
  const emailCodes = createEmailCodes(store, clock, (mail) => {
    sendMail(mail);
    testControls?.sendMail(mail);
  });
  const requireSession = createRequireAccount(sessions);

  const changes = createChanges(store, clock, sockets);
  const profiles = createProfiles(store, clock, changes);
  const profileOf = createProfileOfRequest(profiles);
  const storageQuota = createStorageQuota(store, accounts, profiles);
  /** For routes that may store data: also rejects requests if the account is full. */
  const requireAccount = storageQuota.requireSpace(requireSession);
  const pin = createParentalPin(store, clock, accounts, profiles);
  const privacy = createPrivacy(store);
  const settings = createSettings(store, changes);
  const addons = createAddons(store, clock, changes, profiles);
  const dismissals = createDismissals(store, clock, changes);
  const library = createLibrary(store, clock, changes, dismissals);
  const history = createHistory(store, clock, changes, dismissals);
  const viewings = createViewings(store);
  const friends = createFriends(store, clock, accounts, profiles);
  const party = createPartyServer({ clock, friends, privacy, profiles, history, requireAccount: requireSession });
  const feedback = createReports(store, clock, createScreenshots(screenshotsFolder));

  const getTitles = createGetTitles(samplesUrl);

  function emptyAccount(accountId: string) {
    friends.forget(accountId);
    feedback.forget(accountId);
    for (const { id } of profiles.list(accountId)) store.forget(id);
    store.forget(accountId);
  }

  function forgetAccount(accountId: string) {
    emptyAccount(accountId);
    accounts.remove(accountId);
  }

  const app = new Hono();

  app.use(async (context, next) => {
    const { req } = context;
    if (!admits({ host: req.header('host'), origin: req.header('origin') })) return context.body(null, 403);
    await next();
  });
  app.use(
    cors({
      origin: (origin) => origin,
      allowMethods: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'],
      exposeHeaders: ['Date', 'Retry-After', 'x-dns-prefetch-control'],
      maxAge: 600,
    }),
  );
  app.use(compressText);
  app.use(async (context, next) => {
    // The app uses this date for the seasonal theme if the device's clock is more than a day off.
    context.header('Date', new Date(clock.now()).toUTCString());
    // The app recognizes the backend's own responses by this header, which a proxy's error pages lack.
    context.header('x-dns-prefetch-control', 'off');
    await store.keep(next).catch((error) => {
      console.error('The accounts cannot be written:', error);
      throw httpError(507, 'theServerCouldNotSaveThis');
    });
  });
  if (testControls) app.use(testControls.middleware);

  app.route(
    '/auth',
    authRoutes({
      clock,
      accounts,
      sessions,
      emailCodes,
      profiles,
      storageQuota,
      addressOf,
      requireSession,
      forgetAccount,
    }),
  );
  app.route('/sites/password', passwordResetSite({ clock, accounts, emailCodes, sessions, emptyAccount, addressOf }));
  app.route('/profiles', profileRoutes(profiles, pin, requireSession, requireAccount));
  app.route('/', privacyRoutes({ privacy, profiles, profileOf, requireAccount }));
  app.route(
    '/sync',
    syncRoutes({ clock, changes, profiles, settings, addons, library, history, profileOf, requireAccount }),
  );
  app.route(
    '/user',
    userRoutes({ clock, accounts, library, history, dismissals, viewings, profileOf, requireAccount }),
  );
  app.route('/metadata', metadataRoutes(getTitles, clock, requireSession));
  // Only beside the samples: with real titles, people would take the simulated trackers for the real ones.
  const isOffered = Boolean(samplesUrl);
  for (const kind of TRACKERS) {
    const tracker = createTracker(kind, { isOffered, store, clock, getTitles, history, library });
    app.route(`/${kind.id}`, trackerRoutes(tracker, profileOf, createGetOwnOrigin(publicUrl), requireAccount));
    app.route(`/sites/${kind.id}`, trackerSite(tracker));
  }
  app.route('/insights', insightsRoutes({ clock, viewings, history, getTitles, profileOf, requireAccount }));
  app.route(
    '/friends',
    friendRoutes({ clock, accounts, friends, isFindableByName: privacy.isFindableByName, requireAccount }),
  );
  app.route('/watchparty', party.routes);
  app.route('/share', shareRoutes(clock, party.preview, friends, addressOf, requireSession));
  app.route('/feedback', feedbackRoutes({ reports: feedback, clock, accounts, addressOf, requireSession }));
  app.route('/board', boardRoutes(feedback, clock, requireAccount));
  app.route('/media-servers/signin-requests', signInRequestRoutes(clock, sockets, requireSession));
  app.route('/telemetry', telemetryRoutes(testControls?.onReport));
  app.route(
    '/',
    appInfoRoutes(testControls?.appInfo ?? (() => ({ ...defaultAppInfo, season: seasonAt(clock.now()) }))),
  );
  if (testControls) app.route('/test', testControls.routes({ feedback, accounts, sessions, sockets }));

  const respondWithError = ({ body, status, headers }: HttpError) => Response.json(body, { status, headers });
  app.notFound(() => respondWithError(httpError(404, 'notFound')));
  app.onError((error, context) => {
    // The body ended early, since the caller has gone.
    const isInterrupted = 'code' in error && error.code === 'ECONNRESET';
    if (!(error instanceof HttpError || isInterrupted))
      console.error(`${context.req.method} ${encodeURI(context.req.path)}:`, error);
    const { body, status, headers } = error instanceof HttpError ? error : httpError(500, 'internalServerError');
    return context.json(body, status, headers);
  });

  return {
    app,
    /** Accepts sockets on the server that also handles the requests. */
    attachSockets: (server: HttpServer) => sockets.attach(server, sessions, party.serve),
    async close() {
      sockets.close();
      await store.close();
    },
  };
}
