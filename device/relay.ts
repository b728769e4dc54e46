import { type Context, Hono } from 'hono';
import { type ExternalRequest, fetchExternal, toExternalFailure } from './externalHttp';
import { sendStream } from './sendStream';

/** The largest uploads are long lists of add-ons. */
const MAX_UPLOAD_BYTES = 64 * 1024 * 1024;

/**
 * Sends HTTP requests for the page, without a browser's restrictions. The first line of the body is the
 * `ExternalRequest` as JSON, and the rest is the body to send.
 * The header `x-relay` contains the status, URL, IP address and headers of the response, whose body is streamed.
 * Without that header, the body says why there was no response. The status is 200 even then, since browsers log others
 * as errors.
 */
export function relayRoutes(): Hono {
  const app = new Hono();
  app.post('/', async (context) => {
    const received = await readUpload(context);
    if (!received) return context.json({ message: 'The request is too large', cause: 'address' });
    const end = received.indexOf('\n');
    const wanted = JSON.parse(received.toString('utf8', 0, end === -1 ? undefined : end)) as ExternalRequest;
    const body = end === -1 ? undefined : received.subarray(end + 1);
    // Some hosts refuse requests without a user agent, so the browser's is the default.
    const browser = context.req.header('user-agent');
    const headers = { ...(browser && { 'user-agent': browser }), ...wanted.headers };
    try {
      const response = await fetchExternal({
        ...wanted,
        headers,
        signal: context.req.raw.signal,
        body,
      });
      const { body: stream, ...info } = response;
      const sent = { 'x-relay': encodeURIComponent(JSON.stringify(info)), 'cache-control': 'no-store' };
      return sendStream(context, stream, sent);
    } catch (error) {
      const { message, reason } = toExternalFailure(error);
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
    if (size > MAX_UPLOAD_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
