import type { Context } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { Item } from './catalog';
import type { ServerState, Session } from './state';

export function refuse(status: 400 | 401 | 403 | 404 | 415): never {
  throw new HTTPException(status);
}

/** The servers ignore the case of query names. */
export function queryOf(context: Context): Record<string, string | undefined> {
  const pairs = Object.entries(context.req.queries());
  return Object.fromEntries(pairs.map(([name, values]) => [name.toLowerCase(), values.join(',')]));
}

export async function bodyOf<Body>(context: Context): Promise<Body> {
  if (!context.req.header('content-type')?.startsWith('application/json')) refuse(415);
  return context.req.json<Body>().catch(() => refuse(400));
}

/** Jellyfin 12 no longer reads the header and query names that it inherited from Emby. */
export function identityOf(context: Context, server: ServerState): { deviceId: string; token: string } {
  const takesOldNames = server.flavor === 'emby' || Number.parseInt(server.switches.version, 10) < 12;
  const old = (value: string | undefined) => (takesOldNames ? value : undefined);
  const header = context.req.header('authorization') ?? old(context.req.header('x-emby-authorization')) ?? '';
  const pairs = header.startsWith('MediaBrowser ') ? [...header.matchAll(/(\w+)="([^"]*)"/g)] : [];
  const fields = Object.fromEntries(pairs.map(([, name, value]) => [name, value]));
  const query = queryOf(context);
  const inQuery = (server.flavor === 'jellyfin' && query.apikey) || old(query.api_key);
  const isComplete = fields.Client && fields.Device && fields.Version;
  return {
    deviceId: (isComplete && fields.DeviceId) || '',
    token: fields.Token || old(context.req.header('x-emby-token')) || inQuery || '',
  };
}

/** Returns the session of the request. Refuses requests that name another user. */
export function requireSession(context: Context, server: ServerState): Session {
  const session = server.sessionOf(identityOf(context, server).token) ?? refuse(401);
  const named = context.req.param('user') ?? queryOf(context).userid;
  return named && named !== session.userId ? refuse(403) : session;
}

export function requireItem(context: Context, server: ServerState): Item {
  return server.items.get(context.req.param('item') ?? '') ?? refuse(404);
}
