import { Hono } from 'hono';
import type { Clock } from '../clock';
import type { Friends } from '../friends/friends';
import type { GetCallerAddress } from '../http/callerAddress';
import { respond } from '../http/respond';
import { accountIdOf, allowGuests, type RequireAccount, type SignedInEnv } from '../http/signedIn';
import { createThrottle } from '../http/throttle';

/** Previews of party and friend links, which the app shows before it uses them. Open to anyone who has the code. */
export function shareRoutes(
  clock: Clock,
  previewParty: (code: string, accountId: string | null) => object | undefined,
  friends: Friends,
  addressOf: GetCallerAddress,
  requireSession: RequireAccount,
) {
  const lookups = createThrottle(clock, { limit: 120, windowMs: 60_000 });
  const routes = new Hono<SignedInEnv>();
  routes.use((context, next) => {
    lookups.take(addressOf(context));
    return next();
  });
  routes.get('/party/:code', allowGuests(requireSession), (context) =>
    respond(context, previewParty(context.req.param('code'), accountIdOf(context)) ?? { status: 'unknown' }),
  );
  routes.get('/friend/:code', (context) => {
    const owner = friends.codes.ownerOf(context.req.param('code').toUpperCase());
    return respond(
      context,
      owner ? { status: 'ok', displayName: friends.appearanceOf(owner).username } : { status: 'unknown' },
    );
  });
  return routes;
}
