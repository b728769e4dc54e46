import { promisify } from 'node:util';
import { constants, gzip } from 'node:zlib';
import { createMiddleware } from 'hono/factory';

const pack = promisify(gzip);

/** Smaller bodies fit into a few packets, so compressing them saves no time. */
const LARGE_BYTES = 8 * 1024;

/** Compresses large texts if the client accepts gzip. A library or a list of add-ons shrinks to a tenth. */
export const compressText = createMiddleware(async (context, next) => {
  await next();
  const { res } = context;
  const isText = /json|text|xml/.test(res.headers.get('content-type') ?? '');
  if (!res.body || !isText || !/\bgzip\b/.test(context.req.header('accept-encoding') ?? '')) return;
  const body = await res.arrayBuffer();
  const isLarge = body.byteLength >= LARGE_BYTES;
  context.res = new Response(isLarge ? await pack(body, { level: constants.Z_BEST_SPEED }) : body, res);
  if (isLarge) context.header('content-encoding', 'gzip');
  context.header('vary', 'accept-encoding', { append: true });
});
