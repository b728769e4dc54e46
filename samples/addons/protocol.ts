import { type Context, Hono } from 'hono';

interface AddonRequest {
  type: string;
  id: string;
  /** The last path step before ".json": `skip=20`, `videoHash=..&filename=..`. */
  extra: URLSearchParams;
  origin: string;
}

type Result = object | null | Promise<object | null>;

export interface Addon {
  manifest(origin: string): { name: string; description: string };
  catalog?(request: AddonRequest): Result;
  meta?(request: AddonRequest): Result;
  stream?(request: AddonRequest): Result;
  subtitles?(request: AddonRequest): Result;
}

const RESOURCES = ['catalog', 'meta', 'stream', 'subtitles'] as const;

function readRequest(context: Context): { resource: string | undefined; request: AddonRequest } {
  const { pathname, origin } = new URL(context.req.url);
  const steps = pathname
    .replace(/\.json$/, '')
    .split('/')
    .slice(2);
  const [resource, type, id, extra] = steps;
  return {
    resource,
    request: {
      type: decodeURIComponent(type ?? ''),
      id: decodeURIComponent(id ?? ''),
      // In add-on URLs a plus sign is not a space.
      extra: new URLSearchParams((extra ?? '').replaceAll('+', '%2B')),
      origin,
    },
  };
}

/** Serves an add-on under its base path. Anything unknown is a 404, as with real add-ons. */
export function serveAddon(addon: Addon): Hono {
  const app = new Hono();
  app.get('/manifest.json', (context) => context.json(addon.manifest(new URL(context.req.url).origin)));
  app.get('*', async (context) => {
    const { resource, request } = readRequest(context);
    const name = RESOURCES.find((one) => one === resource);
    const result = name && context.req.path.endsWith('.json') ? await addon[name]?.(request) : null;
    return result ? context.json(result) : context.json({ err: 'not found' }, 404);
  });
  return app;
}
