import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { finished, Readable } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';
import { rangeResponse } from '../server/byteRange';

/** Sends a file, or the requested range of it. */
export async function sendFile(context: Context, path: string, type: string): Promise<Response> {
  const { size } = await stat(path);
  const { status, headers, part } = rangeResponse(path, size, context.req.header('range'));
  const head = { status, headers: { ...headers, 'content-type': type } };
  if (!part || context.req.method === 'HEAD') return new Response(null, head);
  const file = createReadStream(path, part);
  // Closes the file even if the player disconnects before the first byte.
  const outgoing = (context.env as HttpBindings | undefined)?.outgoing;
  if (outgoing) finished(outgoing, () => file.destroy());
  async function* chunks() {
    try {
      yield* file;
    } catch (error) {
      // Players often disconnect during a transfer, which the server would log as an error.
      if (!outgoing?.destroyed) throw error;
    }
  }
  return new Response(Readable.toWeb(Readable.from(chunks(), { objectMode: false })) as ReadableStream, head);
}
