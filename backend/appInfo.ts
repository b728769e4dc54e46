import { Hono } from 'hono';
import { isoTime } from './clock';
import { respond } from './http/respond';

/** The seasonal theme, the country and the latest app version. This backend knows no country and no newer version. */
export interface AppInfo {
  season: unknown;
  geo: unknown;
  update: Record<string, unknown>;
}

export const defaultAppInfo: AppInfo = { season: null, geo: null, update: {} };

/** The winter theme is available from 1 December to 6 January. */
export function seasonAt(now: number) {
  const today = isoTime(now).slice(0, 10);
  const year = Number(today.slice(0, 4)) - (today.slice(5, 7) === '01' ? 1 : 0);
  const season = { id: `winter-${year}`, start: `${year}-12-01`, end: `${year + 1}-01-06`, picks: [] };
  return season.start <= today && today <= season.end ? season : null;
}

export function appInfoRoutes(info: () => AppInfo) {
  const routes = new Hono();
  routes.get('/config/season', (context) => respond(context, info().season));
  routes.get('/config/geo', (context) => respond(context, info().geo));
  routes.get('/updates/check', (context) =>
    respond(context, {
      latestVersion: context.req.query('version') ?? '',
      hasUpdate: false,
      forceUpdate: false,
      ...info().update,
    }),
  );
  return routes;
}
