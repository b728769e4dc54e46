import { Hono } from 'hono';
import { answer } from './http/answer';

/** What the app asks about the world it runs in. This backend knows of no season, no country and no newer version. */
export interface AppFacts {
  season: unknown;
  geo: unknown;
  update: Record<string, unknown>;
}

export const plainFacts: AppFacts = { season: null, geo: null, update: {} };

export function appFactsRoutes(facts: () => AppFacts) {
  const routes = new Hono();
  routes.get('/config/season', (context) => answer(context, facts().season));
  routes.get('/config/geo', (context) => answer(context, facts().geo));
  routes.get('/updates/check', (context) =>
    answer(context, {
      latestVersion: context.req.query('version') ?? '',
      hasUpdate: false,
      forceUpdate: false,
      ...facts().update,
    }),
  );
  return routes;
}
