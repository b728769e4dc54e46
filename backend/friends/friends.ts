import { randomUUID } from 'node:crypto';
import { FRIEND_LIMIT } from '../../src/party/partyDefaults';
import type { Accounts } from '../accounts/accounts';
import type { Clock } from '../clock';
import { httpError } from '../http/httpError';
import type { Profiles } from '../profiles/profiles';
import type { Store } from '../store/store';
import { createFriendCodes } from './friendCodes';

/** Stored twice, once for each of the two accounts, under the other's ID. */
interface Friendship {
  id: string;
  state: 'friends' | 'sent' | 'received';
  since: number;
}

interface FriendsChange {
  /** `ended`: a friendship or request has ended. If a friend was removed, a second change `removed` follows. */
  kind: 'requested' | 'accepted' | 'ended' | 'removed' | 'blocked';
  by: string;
  other: string;
}

/** A friend's live status, from their open sockets. */
interface Presence {
  isOnline: boolean;
  activities: unknown[];
  hostedParty?: unknown;
}

const MAX_PENDING = 50;

export type Friends = ReturnType<typeof createFriends>;

export function createFriends(store: Store, clock: Clock, accounts: Accounts, profiles: Profiles) {
  const friendships = store.table<Friendship>('friendships');
  const blocks = store.table<true>('blocks');
  const lastActive = store.table<number>('lastActive');
  const codes = createFriendCodes(store);
  const listeners = new Set<(change: FriendsChange) => void>();
  let presenceOf = (_friendId: string): Presence => ({ isOnline: false, activities: [] });

  function emit(kind: FriendsChange['kind'], by: string, other: string) {
    for (const listener of listeners) listener({ kind, by, other });
  }

  const list = (accountId: string, state: Friendship['state']) =>
    [...friendships.of(accountId)].flatMap(([userId, one]) =>
      one.state === state && accounts.exists(userId) ? [{ ...one, userId }] : [],
    );
  const hasBlocked = (accountId: string, other: string) => blocks.of(accountId).has(other);
  const areFriends = (one: string, other: string) => friendships.get(one, other)?.state === 'friends';

  function end(by: string, other: string) {
    if (!friendships.get(by, other)) return;
    friendships.delete(by, other);
    friendships.delete(other, by);
    emit('ended', by, other);
  }

  function checkRoomForOneMore(by: string, other: string) {
    if (list(by, 'friends').length >= FRIEND_LIMIT) throw httpError(409, 'youCanHaveUpTo100');
    if (list(other, 'friends').length >= FRIEND_LIMIT) throw httpError(409, 'thisUserCannotAcceptMoreFriends');
  }

  function befriend(by: string, other: string, id: string) {
    checkRoomForOneMore(by, other);
    const friendship: Friendship = { id, state: 'friends', since: clock.now() };
    friendships.set(by, other, friendship);
    friendships.set(other, by, friendship);
    emit('accepted', by, other);
  }

  function pending(accountId: string, state: 'sent' | 'received', friendshipId: string): string {
    const request = list(accountId, state).find(({ id }) => id === friendshipId);
    if (!request) throw httpError(404, 'friendRequestNotFoundOrAlready');
    return request.userId;
  }

  return {
    codes,
    list,
    friendIdsOf: (accountId: string) => list(accountId, 'friends').map(({ userId }) => userId),
    /** Whether either of the two has blocked the other. */
    isBlocked: (one: string, other: string) => hasBlocked(one, other) || hasBlocked(other, one),
    blockedBy: (accountId: string) => [...blocks.of(accountId).keys()].filter(accounts.exists),

    /** An account as others see it, with its main profile's avatar. */
    appearanceOf(accountId: string) {
      const [main] = profiles.list(accountId);
      return {
        username: accounts.get(accountId).username,
        avatar: main ? { color: main.avatarColor, icon: main.avatarIcon, image: main.avatarImage } : null,
      };
    },

    onChange: (listener: (change: FriendsChange) => void) => void listeners.add(listener),
    presenceOf: (friendId: string) => presenceOf(friendId),
    /** Sets the function behind `presenceOf`. The watch parties provide it, since their sockets show who is online. */
    takePresenceFrom(source: typeof presenceOf) {
      presenceOf = source;
    },
    lastActiveAt: (accountId: string) => lastActive.get(accountId, 'at'),
    markActive(accountId: string) {
      // A socket may close after its account was deleted.
      if (accounts.exists(accountId)) lastActive.set(accountId, 'at', clock.now());
    },

    /** If two users send each other requests, they become friends at once. */
    request(by: string, other: string): 'pending' | 'accepted' {
      if (by === other) throw httpError(400, 'youCannotAddYourselfAsA');
      // The error must not reveal the block.
      if (hasBlocked(other, by)) throw httpError(404, 'userNotFound');
      if (hasBlocked(by, other)) throw httpError(409, 'youHaveBlockedThisUserUnblock');
      const existing = friendships.get(by, other);
      if (existing?.state === 'friends') throw httpError(409, 'youAreAlreadyFriends');
      if (existing?.state === 'sent') throw httpError(409, 'friendRequestAlreadySent');
      if (existing) {
        befriend(by, other, existing.id);
        return 'accepted';
      }
      checkRoomForOneMore(by, other);
      if (list(by, 'sent').length >= MAX_PENDING) throw httpError(429, 'youHaveTooManyPendingFriend');
      if (list(other, 'received').length >= MAX_PENDING) throw httpError(429, 'thisUserHasTooManyPending');
      const request = { id: randomUUID(), since: clock.now() };
      friendships.set(by, other, { ...request, state: 'sent' });
      friendships.set(other, by, { ...request, state: 'received' });
      emit('requested', by, other);
      return 'pending';
    },
    accept: (by: string, friendshipId: string) => befriend(by, pending(by, 'received', friendshipId), friendshipId),
    decline: (by: string, friendshipId: string) => end(by, pending(by, 'received', friendshipId)),
    cancel: (by: string, friendshipId: string) => end(by, pending(by, 'sent', friendshipId)),
    remove(by: string, other: string) {
      if (!areFriends(by, other)) throw httpError(404, 'friendshipNotFound');
      end(by, other);
      emit('removed', by, other);
    },
    block(by: string, other: string) {
      if (by === other) throw httpError(400, 'youCannotBlockYourself');
      if (!accounts.exists(other)) throw httpError(404, 'userNotFound');
      blocks.set(by, other, true);
      end(by, other);
      emit('blocked', by, other);
    },
    unblock(by: string, other: string) {
      if (by === other) throw httpError(400, 'youCannotUnblockYourself');
      if (!hasBlocked(by, other)) throw httpError(404, 'blockNotFound');
      blocks.delete(by, other);
    },

    /** Removes an account from other users' lists before it is deleted. */
    forget(accountId: string) {
      for (const other of [...friendships.of(accountId).keys()]) end(accountId, other);
      codes.forget(accountId);
    },
  };
}
