/*
 * Joins the party logic to the account, friend, privacy, profile and history services, and exposes
 * it over HTTP and live sockets. The services are wrapped in a directory that the parties query
 * for names, friends, visibility and progress. In the other direction, friends pull presence from
 * the parties through a callback, and changes to friendships or privacy are pushed into them. Each
 * socket becomes one connection, whose events go to `receive` until a disconnect calls `end`.
 */
import { Hono } from 'hono';
import type { Clock } from '../clock';
import type { Friends } from '../friends/friends';
import { readBody } from '../http/body';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import type { Privacy } from '../privacy/privacy';
import type { Profiles } from '../profiles/profiles';
import type { History } from '../sync/history';
import { rowKey } from '../sync/historyRow';
import type { LiveSocket } from '../sync/liveSockets';
import { createParties } from './parties';
import { NewRoom } from './partyMessages';
import type { TimerClock, UserDirectory } from './partyTypes';

interface Needs {
  clock: Clock;
  friends: Friends;
  privacy: Privacy;
  profiles: Profiles;
  history: History;
  requireAccount: RequireAccount;
}

const PLAIN_AVATAR = { color: '#888888', icon: 'user', image: null };

function createUserDirectory({ friends, privacy, profiles, history }: Needs): UserDirectory {
  // Searches only the account's own profiles, so an id from another account matches nothing and
  // can't expose that profile's progress.
  const ownProfile = (userId: string, profileId: string | null | undefined) =>
    profiles.list(userId).filter(({ id }) => id === profileId);
  return {
    friendsOf: friends.friendIdsOf,
    isBlocked: friends.isBlocked,
    describe(userId) {
      const { username, avatar } = friends.appearanceOf(userId);
      return { username, avatar: avatar ?? PLAIN_AVATAR };
    },
    showsActivity(userId, profileId) {
      const named = ownProfile(userId, profileId);
      // An unmatched id falls back to the strictest answer: with one visible and one hidden
      // profile, the result is false. An account without profiles yields true, since `every` holds
      // for an empty list.
      return (named.length > 0 ? named : profiles.list(userId)).every(
        ({ id, isKid }) => privacy.isActivityVisible(id) && (!isKid || privacy.sharesKidsActivity(userId)),
      );
    },
    progressOf(userId, { profileId, imdbId, season, episode }) {
      const [profile] = ownProfile(userId, profileId);
      // A missing profile or history row ends as `{}`, and so does a position of 0, so callers can
      // spread the result over an activity without overwriting it.
      const { currentTime, duration } = (profile && history.get(profile.id, rowKey(imdbId, season, episode))) ?? {};
      return currentTime && duration ? { progressSeconds: currentTime, durationSeconds: duration } : {};
    },
  };
}

/** Connects watch parties to accounts, friends and sockets. */
export function createPartyServer(needs: Needs) {
  const { friends, privacy, requireAccount } = needs;
  const clock: TimerClock = {
    now: needs.clock.now,
    after(ms, run) {
      // Timers of rooms must not keep the process alive.
      const timer = setTimeout(run, ms).unref();
      return () => clearTimeout(timer);
    },
  };
  const users = createUserDirectory(needs);
  const parties = createParties(clock, users);
  const { presence } = parties;

  friends.takePresenceFrom((friendId) => ({
    isOnline: presence.isOnline(friendId),
    activities: presence.activitiesOf(friendId),
    hostedParty: parties.hostedPartyOf(friendId),
  }));
  friends.onChange(({ kind, by, other }) => {
    const emit = presence.to(other);
    // The user's other devices have to update their list of friends too.
    if (kind === 'accepted' || kind === 'ended') presence.to(by)('friend:list_changed');
    // Blocks and removals send the other user no friend event from here. The final branch handles
    // `accepted`, where `other` is told the name of the user who accepted.
    if (kind === 'blocked') parties.separate(by, other);
    else if (kind === 'removed') parties.withdrawInvites(by, other);
    else if (kind === 'ended') emit('friend:list_changed');
    else if (kind === 'requested') emit('friend:request_received', { fromUsername: users.describe(by).username });
    else emit('friend:request_accepted', { username: users.describe(by).username });
  });
  privacy.onChange(parties.emitAgain);

  const routes = new Hono<SignedInEnv>();
  routes.post('/rooms', requireAccount, async (context) =>
    respond(context, parties.open(context.var.caller, await readBody(context, NewRoom))),
  );

  return {
    routes,
    preview: parties.preview,

    serve(socket: LiveSocket): void {
      const { accountId: userId, sessionId } = socket.data;
      const emit = (event: string, ...payload: unknown[]) => socket.emit(event, ...payload);
      const { receive, end } = parties.connect({ userId, sessionId, emit });
      friends.markActive(userId);
      socket.onAny(receive);
      socket.on('disconnect', (reason) => {
        // Matches both `client namespace disconnect` and `server namespace disconnect`, which are
        // deliberate ends. A `transport close` becomes `lost`, while a ping timeout is kept apart
        // as `silent`, because the last messages may not have arrived.
        const isOver = reason.endsWith('namespace disconnect');
        end(isOver ? 'closed' : reason === 'ping timeout' ? 'silent' : 'lost');
        // On shutdown the store is closing too, and can't save this.
        if (reason !== 'server shutting down') friends.markActive(userId);
      });
    },
  };
}
