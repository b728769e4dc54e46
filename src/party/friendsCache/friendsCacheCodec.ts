import { type Fields, isRecord, recordsIn } from '#/core/values/records';
import type { BlockedUser, Friend, FriendRequest, PartyAvatar, SentFriendRequest } from '../partyProtocol';

const FRIENDS_CACHE_PREFIX = 'friends_cache_v1_';

export interface FriendsSnapshot {
  friends: Friend[];
  requests: FriendRequest[];
  sent: SentFriendRequest[];
  blocked: BlockedUser[];
  code: string | null;
}

/** Unchecked data from the backend. Missing fields keep their stored values. */
export type FriendsSnapshotPatch = { [Name in keyof FriendsSnapshot]?: unknown };

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

export const friendsCacheKey = (userId: unknown): string | null =>
  typeof userId === 'string' && userId.trim() ? FRIENDS_CACHE_PREFIX + userId.trim() : null;

function avatarOf({ avatar }: Fields): { avatar?: PartyAvatar | null } {
  if (avatar === null) return { avatar };
  if (!isRecord(avatar) || !isText(avatar.color) || !isText(avatar.icon)) return {};
  return { avatar: { color: avatar.color, icon: avatar.icon, image: isText(avatar.image) ? avatar.image : null } };
}

/** Skips entries without all `required` texts. Keeps only these texts and the fields that `rest` returns. */
function entriesOf<Name extends string, Rest>(list: unknown, required: Name[], rest: (entry: Fields) => Rest) {
  return recordsIn(list)
    .filter((entry) => required.every((name) => isText(entry[name])))
    .map((entry) => ({
      ...(Object.fromEntries(required.map((name) => [name, entry[name]])) as Record<Name, string>),
      ...rest(entry),
    }));
}

const requestInfo = (entry: Fields) => ({
  createdAt: isText(entry.createdAt) ? entry.createdAt : '',
  ...avatarOf(entry),
});

function snapshotOf({ friends, requests, sent, blocked, code }: FriendsSnapshotPatch): FriendsSnapshot {
  return {
    // Resets the online status and the activities, which would be outdated when the cache is read.
    friends: entriesOf(friends, ['userId', 'username', 'friendshipId'], (entry) => ({
      isOnline: false,
      activities: [],
      ...((isText(entry.lastActiveAt) || entry.lastActiveAt === null) && { lastActiveAt: entry.lastActiveAt }),
      ...(isText(entry.friendCode) && { friendCode: entry.friendCode }),
      ...(isText(entry.addedAt) && { addedAt: entry.addedAt }),
      ...avatarOf(entry),
    })),
    requests: entriesOf(requests, ['friendshipId', 'fromUserId', 'fromUsername'], (entry) => ({
      status: 'pending',
      ...requestInfo(entry),
    })),
    sent: entriesOf(sent, ['friendshipId', 'toUserId', 'toUsername'], requestInfo),
    blocked: entriesOf(blocked, ['userId', 'username'], () => ({})),
    code: isText(code) ? code : null,
  };
}

export function decodeFriendsSnapshot(text: string | null): FriendsSnapshot | null {
  try {
    const stored: unknown = JSON.parse(text ?? '');
    return isRecord(stored) ? snapshotOf(stored) : null;
  } catch {
    return null;
  }
}

export function mergeFriendsSnapshot(text: string | null, patch: FriendsSnapshotPatch): string {
  const carried = Object.entries(patch).filter(([name, value]) => value || name === 'code');
  return JSON.stringify({ v: 1, ...snapshotOf({ ...decodeFriendsSnapshot(text), ...Object.fromEntries(carried) }) });
}
