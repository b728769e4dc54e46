/*
 * Tells clients which server they have found, and starts and ends their sessions. Both flavors
 * share public information, users and signing in by password, while Quick Connect exists only for
 * Jellyfin. There, one device initiates a request, a signed-in user authorizes it, and the first
 * device exchanges its secret for a session. The requests are kept in ServerState between these
 * calls. Routes are written in lower case because servers.ts lowers the path before matching.
 */
import { randomBytes, randomInt } from 'node:crypto';
import type {
  AuthenticateUserByName,
  AuthenticationResult,
  PublicSystemInfo,
  QuickConnectDto,
  QuickConnectResult,
  UserDto,
} from '@jellyfin/sdk/lib/generated-client/models';
import { type Context, Hono } from 'hono';
import { bodyOf, identityOf, queryOf, refuse, requireSession } from './request';
import type { QuickConnectRequest, ServerState } from './state';

/**
 * Ten minutes, after which `pending` no longer finds the request.
 */
const QUICK_CONNECT_MS = 600_000;

function publicInfo({ flavor, id, name, addresses, switches }: ServerState) {
  const both = { Id: id, ServerName: name, Version: switches.version };
  if (flavor === 'emby') return { ...both, LocalAddresses: addresses, RemoteAddresses: [] };
  return {
    ...both,
    LocalAddress: addresses[0],
    ProductName: 'Jellyfin Server',
    StartupWizardCompleted: switches.isSetUp,
  } satisfies PublicSystemInfo;
}

/** Routes for the server's public information, its users, and signing in and out. */
export function signInRoutes(server: ServerState): Hono {
  const app = new Hono();
  // The id must be one of this server's users, as there is no fallback for an unknown one.
  const userDto = (id: string): UserDto => {
    const { name, password } = server.users.find((user) => user.id === id)!;
    return { Id: id, Name: name, ServerId: server.id, HasPassword: password !== '' };
  };
  // Refuses an empty device id as well as a missing one, since sessions are told apart by user and
  // device.
  const requireDevice = (context: Context) => identityOf(context, server).deviceId || refuse(400);
  const signIn = (userId: string, deviceId: string): AuthenticationResult => ({
    User: userDto(userId),
    AccessToken: server.startSession({ userId, deviceId }),
    ServerId: server.id,
  });

  app.get('/system/info/public', (context) => context.json(publicInfo(server)));
  app.get('/users/public', (context) => context.json(server.users.map(({ id }) => userDto(id))));
  // The id in the path isn't used: the response describes the user of the session.
  app.get('/users/:user', (context) => context.json(userDto(requireSession(context, server).userId)));
  app.post('/users/authenticatebyname', async (context) => {
    const deviceId = requireDevice(context);
    const { Username, Pw } = await bodyOf<AuthenticateUserByName>(context);
    const user = server.users.find(({ name }) => name.toLowerCase() === Username?.toLowerCase());
    // A missing password counts as an empty one, which is how Guest signs in. An unknown name and
    // a wrong password both give 401.
    return user && user.password === (Pw ?? '') ? context.json(signIn(user.id, deviceId)) : refuse(401);
  });
  app.post('/sessions/logout', (context) => {
    const session = requireSession(context, server);
    // Compares by reference, so other sessions of the same user continue.
    server.endSessions((other) => other === session);
    return context.body(null, 204);
  });
  if (server.flavor === 'emby') return app;

  // Returns the stored request itself and not a copy, since authorizing writes the user id to it.
  // Expired and unknown requests both give 404.
  const pending = (isIt: (request: QuickConnectRequest) => boolean) => {
    if (!server.switches.hasQuickConnect) refuse(401);
    return server.quickConnects.find((request) => request.expiresAt > Date.now() && isIt(request)) ?? refuse(404);
  };
  const resultOf = ({ secret, code, deviceId, userId }: QuickConnectRequest): QuickConnectResult => ({
    Secret: secret,
    Code: code,
    DeviceId: deviceId,
    Authenticated: userId !== undefined,
  });
  app.get('/quickconnect/enabled', (context) => context.json(server.switches.hasQuickConnect));
  app.post('/quickconnect/initiate', (context) => {
    if (!server.switches.hasQuickConnect) refuse(401);
    // The upper bound of randomInt is exclusive, so codes run from 100000 to 999999 and have six
    // digits.
    const request = {
      secret: randomBytes(32).toString('hex').toUpperCase(),
      code: String(randomInt(100_000, 1_000_000)),
      deviceId: requireDevice(context),
      expiresAt: Date.now() + QUICK_CONNECT_MS,
    };
    // Keeps at most 100 requests: the last 99 and the new one.
    server.quickConnects = [...server.quickConnects.slice(-99), request];
    return context.json(resultOf(request));
  });
  app.get('/quickconnect/connect', (context) =>
    context.json(resultOf(pending(({ secret }) => secret === queryOf(context).secret))),
  );
  app.post('/quickconnect/authorize', (context) => {
    const { userId } = requireSession(context, server);
    pending(({ code }) => code === queryOf(context).code).userId = userId;
    return context.json(true);
  });
  app.post('/users/authenticatewithquickconnect', async (context) => {
    const { Secret } = await bodyOf<QuickConnectDto>(context);
    const { userId, deviceId } = pending(({ secret }) => secret === Secret);
    // Before approval there is no user id, hence 404. The session belongs to the device that
    // initiated the request.
    return context.json(signIn(userId ?? refuse(404), deviceId));
  });
  return app;
}
