import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

const TELL_EVERY_MS = 5000;

/** Waits for a film and tells its asker that it is being made: players give up on a host that stays silent. */
export async function whileMade(context: Context, film: Promise<string>): Promise<string> {
  const outgoing = (context.env as HttpBindings | undefined)?.outgoing;
  const clock = setInterval(() => outgoing?.writeProcessing(), TELL_EVERY_MS);
  return film.finally(() => clearInterval(clock));
}
