import type { Context } from 'hono';

export const respond = (context: Context, data: unknown = {}) => context.json({ success: true, data });

/** Sends the fields both in `data` and at the top level of the body, since apps read them from either place. */
export const respondFlat = (context: Context, fields: Record<string, unknown>) =>
  context.json({ success: true, ...fields, data: fields });
