import { Hono } from 'hono';
import * as v from 'valibot';
import type { Accounts } from '../accounts/accounts';
import { type Clock, isoTime } from '../clock';
import { readBody, Text } from '../http/body';
import { httpError } from '../http/httpError';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import type { Friends } from './friends';

interface Needs {
  clock: Clock;
  accounts: Accounts;
  friends: Friends;
  isFindableByName(accountId: string): boolean;
  requireAccount: RequireAccount;
}

const NewRequest = v.object({ friendCode: Text, username: Text });

export function friendRoutes({ clock, accounts, friends, isFindableByName, requireAccount }: Needs) {
  // Failed requests count too, so that nobody can guess codes or names.
  const requests = createThrottle(clock, { limit: 30, windowMs: 3_600_000, text: 'tooManyFriendRequestsFromThis' });

  function addressee({ friendCode, username }: v.InferOutput<typeof NewRequest>, by: string): string | undefined {
    if (!friendCode && username.trim()) {
      // The settings show the name as "@anna".
      const id = accounts.byUsername(username.trim().replace(/^@/, ''))?.id;
      return id && (id === by || isFindableByName(id)) ? id : undefined;
    }
    const code = friendCode.toUpperCase().replace(/[\s-]/g, '');
    if (!/^[A-Z0-9]{8}$/.test(code)) throw httpError(400, 'enterTheFriendS8Character');
    if (/[01IO]/.test(code)) throw httpError(400, 'friendCodesNeverUse01');
    return friends.codes.ownerOf(code);
  }

  const routes = new Hono<SignedInEnv>();
  const read = (path: string, of: (accountId: string) => unknown) =>
    routes.get(path, requireAccount, (context) => respond(context, of(context.var.caller.accountId)));

  read('/', (accountId) =>
    friends.list(accountId, 'friends').map(({ id, userId, since }) => {
      const presence = friends.presenceOf(userId);
      const lastActiveAt = friends.lastActiveAt(userId);
      return {
        userId,
        friendshipId: id,
        ...friends.appearanceOf(userId),
        ...presence,
        isWatching: presence.activities.length > 0,
        addedAt: isoTime(since),
        lastActiveAt: lastActiveAt && isoTime(lastActiveAt),
      };
    }),
  );
  read('/requests', (accountId) =>
    friends.list(accountId, 'received').map(({ id, userId, since }) => {
      const { username, avatar } = friends.appearanceOf(userId);
      const createdAt = isoTime(since);
      return { friendshipId: id, fromUserId: userId, fromUsername: username, status: 'pending', createdAt, avatar };
    }),
  );
  read('/sent', (accountId) =>
    friends.list(accountId, 'sent').map(({ id, userId, since }) => {
      const { username, avatar } = friends.appearanceOf(userId);
      return { friendshipId: id, toUserId: userId, toUsername: username, createdAt: isoTime(since), avatar };
    }),
  );
  read('/blocked', (accountId) =>
    friends.blockedBy(accountId).map((userId) => ({ userId, username: accounts.get(userId).username })),
  );
  read('/code', (accountId) => ({ friendCode: friends.codes.of(accountId) }));

  routes.post('/request', requireAccount, async (context) => {
    const { accountId } = context.var.caller;
    const body = await readBody(context, NewRequest);
    // Anyone can make unconfirmed accounts, and fill a user's list of requests with them.
    if (!accounts.get(accountId).emailVerified) {
      throw httpError(403, 'confirmYourEmailAddressFirst', { code: 'EMAIL_NOT_VERIFIED' });
    }
    requests.take(accountId);
    const other = addressee(body, accountId);
    if (!other) throw httpError(404, 'userNotFound');
    return respond(context, { status: friends.request(accountId, other) });
  });
  for (const action of ['accept', 'decline', 'cancel', 'block', 'unblock'] as const) {
    routes.post(`/${action}/:id`, requireAccount, (context) => {
      friends[action](context.var.caller.accountId, context.req.param('id'));
      return respond(context);
    });
  }
  routes.delete('/:id', requireAccount, (context) => {
    friends.remove(context.var.caller.accountId, context.req.param('id'));
    return respond(context);
  });
  return routes;
}
