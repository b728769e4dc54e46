import { Hono, type MiddlewareHandler } from 'hono';

/**
 * Routes that control the samples in tests, only with KINZO_TEST=1. All take POST with JSON.
 *
 *   /test/next      { path, status?, body?, headers?, delayMs?, times? }
 *                   Sets the next response, or the next `times`, for all paths that begin with `path`. `body` may be
 *                   text or JSON. Without `status` and `body`, the real response is sent after `delayMs`.
 *   /test/pictures  { on: boolean }   false: every image is a 404
 *   /test/reset     {}                resets everything
 *   GET /test/requests                the requested paths since the last reset, oldest first
 */
export interface PlannedResponse {
  path: string;
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  delayMs?: number;
  times?: number;
}

const PICTURES = /^\/(artwork|episode-art|kitsu|tmdb|simkl|imdb|video-site|logos)\//;

export function createTestControls(onReset?: () => void): {
  routes: Hono;
  intercept: MiddlewareHandler;
  reset(): void;
} {
  let planned: (PlannedResponse & { times: number })[] = [];
  let requests: string[] = [];
  let hasPictures = true;

  const routes = new Hono();
  routes.post('/next', async (context) => {
    const next = await context.req.json<PlannedResponse>();
    planned.push({ ...next, times: next.times ?? 1 });
    return context.json({});
  });
  routes.post('/pictures', async (context) => {
    hasPictures = (await context.req.json<{ on: boolean }>()).on;
    return context.json({});
  });
  const reset = () => {
    planned = [];
    requests = [];
    hasPictures = true;
    onReset?.();
  };
  routes.post('/reset', (context) => {
    reset();
    return context.json({});
  });
  routes.get('/requests', (context) => context.json(requests));

  const intercept: MiddlewareHandler = async (context, next) => {
    const { pathname } = new URL(context.req.url);
    if (pathname.startsWith('/test/') || context.req.method === 'OPTIONS') return next();
    requests.push(pathname);
    if (!hasPictures && PICTURES.test(pathname)) return context.notFound();
    const response = planned.find((candidate) => pathname.startsWith(candidate.path));
    if (!response) return next();
    response.times--;
    planned = planned.filter((candidate) => candidate.times > 0);
    if (response.delayMs) await new Promise((resolve) => setTimeout(resolve, response.delayMs));
    if (response.status === undefined && response.body === undefined) return next();
    const isText = typeof response.body === 'string';
    const type = isText ? 'text/plain; charset=utf-8' : 'application/json';
    return new Response(isText ? (response.body as string) : JSON.stringify(response.body ?? {}), {
      status: response.status ?? 200,
      headers: { 'content-type': type, ...response.headers },
    });
  };
  return { routes, intercept, reset };
}
