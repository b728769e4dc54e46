import { pipeline, type Readable } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { Context } from 'hono';

/**
 * Answers with a stream at its reader's pace. A body that fails breaks the answer off, so that nobody takes it
 * for whole, and a reader that leaves ends the body.
 */
export function sendStream(context: Context, body: Readable, headers: Record<string, string>, status = 200): Response {
  const { outgoing } = context.env as HttpBindings;
  outgoing.writeHead(status, headers);
  outgoing.flushHeaders();
  pipeline(body, outgoing, () => {});
  return RESPONSE_ALREADY_SENT;
}
