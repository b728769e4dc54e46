import { Hono, type MiddlewareHandler } from 'hono';

/**
 * Controls for tests, answered only with KINZO_TEST=1. All take POST with JSON.
 *
 *   /test/next      { path, status?, body?, headers?, delayMs?, times? }
 *                   The next answers (one, or `times`) to addresses whose path begins with `path`. `body` may be text or
 *                   JSON; without `status` and `body` the real answer is sent, only later. "Retry-After" is a header.
 *   /test/pictures  { on: boolean }   off: every picture is a 404
 *   /test/reset     {}                everything as it was at the start
 *   GET /test/requests                the paths asked for since the last reset, oldest first
 */
export interface NextAnswer {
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
  let planned: (NextAnswer & { times: number })[] = [];
  let requests: string[] = [];
  let hasPictures = true;

  const routes = new Hono();
  routes.post('/next', async (context) => {
    const next = await context.req.json<NextAnswer>();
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
    const answer = planned.find((candidate) => pathname.startsWith(candidate.path));
    if (!answer) return next();
    answer.times--;
    planned = planned.filter((candidate) => candidate.times > 0);
    if (answer.delayMs) await new Promise((resolve) => setTimeout(resolve, answer.delayMs));
    if (answer.status === undefined && answer.body === undefined) return next();
    const isText = typeof answer.body === 'string';
    const type = isText ? 'text/plain; charset=utf-8' : 'application/json';
    return new Response(isText ? (answer.body as string) : JSON.stringify(answer.body ?? {}), {
      status: answer.status ?? 200,
      headers: { 'content-type': type, ...answer.headers },
    });
  };
  return { routes, intercept, reset };
}
