import { type Context, Hono } from 'hono';

interface AddonRequest {
  type: string;
  id: string;
  /** The last path step before ".json": `skip=20`, `videoHash=..&filename=..`. */
  extra: URLSearchParams;
  /** Where this server is reached. */
  origin: string;
}

type Answer = object | null | Promise<object | null>;

export interface Addon {
  manifest(origin: string): { name: string; description: string };
  catalog?(request: AddonRequest): Answer;
  meta?(request: AddonRequest): Answer;
  stream?(request: AddonRequest): Answer;
  subtitles?(request: AddonRequest): Answer;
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
      // A plus sign is a plus sign here, not a blank.
      extra: new URLSearchParams((extra ?? '').replaceAll('+', '%2B')),
      origin,
    },
  };
}

/** Serves an add-on under its base path; what it does not know is a 404, as add-ons do it. */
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
