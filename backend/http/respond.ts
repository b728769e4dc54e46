import type { Context } from 'hono';

export const respond = (context: Context, data: unknown = {}) => context.json({ success: true, data });

/** For callers of whom some look for the fields at the top of the body. */
export const respondFlat = (context: Context, fields: Record<string, unknown>) =>
  context.json({ success: true, ...fields, data: fields });
