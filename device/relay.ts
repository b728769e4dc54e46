import { type Context, Hono } from 'hono';
import { type ExternalRequest, externalFailure, fetchExternal } from './externalHttp';
import { sendStream } from './sendStream';

/** What the page sends up with a request: settings backups and pictures at most. */
const MAX_UPLOAD = 64 * 1024 * 1024;

/**
 * Sends a request for the page with any headers, and hands back the real status, headers and body.
 * The wanted request is the first line of the body, as JSON, and what follows is the body to send.
 * The answer's facts stand in the header `x-relay`; the body streams, so its reader sets the pace. Without the header
 * the body says why there was no answer. That is no failure of the companion, which a browser would log as an error.
 */
export function relay(): Hono {
  const app = new Hono();
  app.post('/', async (context) => {
    const received = await readUpload(context);
    if (!received) return context.json({ message: 'The request is too large', cause: 'address' });
    const end = received.indexOf('\n');
    const wanted = JSON.parse(received.toString('utf8', 0, end === -1 ? undefined : end)) as ExternalRequest;
    const body = end === -1 ? undefined : received.subarray(end + 1);
    // Some hosts turn away whoever doesn't say what they are, so the browser's own word stands in.
    const browser = context.req.header('user-agent');
    const headers = { ...(browser && { 'user-agent': browser }), ...wanted.headers };
    try {
      const response = await fetchExternal({
        ...wanted,
        headers,
        signal: context.req.raw.signal,
        ...(body ? { body } : {}),
      });
      const info = { status: response.status, url: response.url, headers: response.headers };
      const sent = { 'x-relay': encodeURIComponent(JSON.stringify(info)), 'cache-control': 'no-store' };
      return sendStream(context, response.body, sent);
    } catch (error) {
      const { message, reason } = externalFailure(error);
      return context.json({ message, cause: reason });
    }
  });
  return app;
}

async function readUpload(context: Context): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of context.req.raw.body ?? []) {
    size += chunk.length;
    if (size > MAX_UPLOAD) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
