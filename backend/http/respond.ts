import type { Context } from 'hono';

export const respond = (context: Context, data: unknown = {}) => context.json({ success: true, data });

/** Has the fields both in `data` and at the top of the body, since apps read either. */
export const respondFlat = (context: Context, fields: Record<string, unknown>) =>
  context.json({ success: true, ...fields, data: fields });
