import { Hono } from 'hono';

/** Headers that belong to one connection and are made anew for the next one. */
const CONNECTION_HEADERS = new Set([
  'connection',
  'content-encoding',
  'content-length',
  'keep-alive',
  'transfer-encoding',
]);

const CAUSES: [RegExp, string][] = [
  [/ENOTFOUND|EAI_AGAIN/, 'dns'],
  [/ECONNREFUSED/, 'refused'],
  [/ECONNRESET|EPIPE|UND_ERR_SOCKET/, 'reset'],
  [/ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT/, 'timeout'],
  [/CERT|TLS|SSL|UNABLE_TO_VERIFY/, 'tls'],
];

/**
 * Sends a request for the page with any headers, and hands back the real status, headers and body.
 * The wanted request stands in the headers `x-relay-*`; the answer's own facts come back the same way.
 */
export function relay(): Hono {
  const app = new Hono();
  app.post('/', async (context) => {
    const wanted = JSON.parse(decodeURIComponent(context.req.header('x-relay') ?? '{}')) as {
      url: string;
      method: string;
      headers: Record<string, string>;
      redirect: 'follow' | 'manual';
    };
    if (!/^https?:\/\//i.test(wanted.url))
      return context.json({ message: 'Only http and https', cause: 'address' }, 502);
    const hasBody = wanted.method !== 'GET' && wanted.method !== 'HEAD';
    const body = hasBody ? await context.req.arrayBuffer() : undefined;
    try {
      const answer = await fetch(wanted.url, {
        method: wanted.method,
        headers: wanted.headers,
        redirect: wanted.redirect,
        signal: context.req.raw.signal,
        ...(body?.byteLength ? { body } : {}),
      });
      const headers = Object.fromEntries([...answer.headers].filter(([name]) => !CONNECTION_HEADERS.has(name)));
      const facts = { status: answer.status, url: answer.url, headers };
      return new Response(answer.body, { headers: { 'x-relay': encodeURIComponent(JSON.stringify(facts)) } });
    } catch (error) {
      const reason = error instanceof Error && error.cause instanceof Error ? error.cause : (error as Error);
      const text = `${(reason as NodeJS.ErrnoException).code ?? ''} ${reason.message}`.trim();
      const cause = CAUSES.find(([pattern]) => pattern.test(text))?.[1] ?? 'unknown';
      return context.json({ message: text, cause }, 502);
    }
  });
  return app;
}
