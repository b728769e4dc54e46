import type { RootRoute } from '#/ui/navigation/routes';

/** How long somebody may take to sign in and still be led to where they were going. */
export const POST_AUTH_TTL_MS = 20 * 60_000;

let pending: { destination: RootRoute; at: number } | null = null;

/** Remembers the screen that somebody was on the way to when they were asked to sign in. */
export function setPostAuthReturn(destination: RootRoute, at = Date.now()): void {
  pending = { destination, at };
}

/** The stack of screens for whoever enters the app now. The remembered screen is good for one time. */
export function takePostAuthRoutes(now = Date.now()): { index: number; routes: { name: RootRoute }[] } {
  const age = pending ? now - pending.at : -1;
  const destination = age >= 0 && age <= POST_AUTH_TTL_MS ? pending?.destination : undefined;
  pending = null;
  const routes: { name: RootRoute }[] = [{ name: 'MainTabs' }];
  if (destination) routes.push({ name: destination });
  return { index: routes.length - 1, routes };
}
