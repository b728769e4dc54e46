import type { MiddlewareHandler } from 'hono';

const LOOPBACK_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/;

/**
 * A foreign host name that resolves to loopback, or a page of another origin, gets nothing:
 * the companion reaches whatever the user's computer can.
 */
export const onlyThisComputer: MiddlewareHandler = async (context, next) => {
  const host = context.req.header('host') ?? '';
  const origin = context.req.header('origin');
  if (!LOOPBACK_HOST.test(host)) return context.text('Forbidden', 403);
  if (origin !== undefined && origin !== `http://${host}`) return context.text('Forbidden', 403);
  await next();
};
