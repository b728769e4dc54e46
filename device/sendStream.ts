import { pipeline, type Readable } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { Context } from 'hono';

/**
 * Responds with a stream. If `body` fails, the connection is closed, so that the response doesn't look complete. If the
 * client disconnects, `body` is destroyed.
 */
export function sendStream(context: Context, body: Readable, headers: Record<string, string>, status = 200): Response {
  const { outgoing } = context.env as HttpBindings;
  outgoing.writeHead(status, headers);
  outgoing.flushHeaders();
  pipeline(body, outgoing, () => {});
  return RESPONSE_ALREADY_SENT;
}
