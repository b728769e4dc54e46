import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

const INTERVAL_MS = 5000;

/** Sends "102 Processing" while a film is rendered, since players give up on a host that stays silent. */
export async function keepAliveDuring(context: Context, film: Promise<string>): Promise<string> {
  const outgoing = (context.env as HttpBindings | undefined)?.outgoing;
  const clock = setInterval(() => outgoing?.writeProcessing(), INTERVAL_MS);
  return film.finally(() => clearInterval(clock));
}
