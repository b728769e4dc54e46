import { t } from '#/i18n/messages';
import type { EventPayload } from '../partyEvents';
import type { Friend, FriendActivity, FriendRequest, HostedParty, PartyAvatar } from '../partyProtocol';
import { asArray } from '../rules/startGate';

export interface PartyInvite {
  /** Same as `roomCode`. */
  id: string;
  roomCode: string;
  fromUserId: string;
  fromUsername: string;
  fromAvatar: PartyAvatar;
  mediaTitle: string;
  imdbId: string | null;
  mediaType: string | null;
  season: number | null;
  episode: number | null;
  poster: string | null;
  /** Time of arrival on this device, ISO 8601. */
  createdAt: string;
}

/** A new friend request, or an accepted one. */
export interface FriendNotice {
  id: string;
  title: string;
  message: string;
  /** For a friend request, its sender's username. */
  requestedBy?: string;
}

export interface FriendsState {
  friends: Friend[];
  friendRequests: FriendRequest[];
  onlineFriends: ReadonlySet<string>;
  friendActivities: ReadonlyMap<string, FriendActivity[]>;
  /** Oldest first. */
  pendingInvites: PartyInvite[];
}

export const withFriends = (friends: Friend[], friendRequests: FriendRequest[]) => ({
  friends,
  friendRequests,
  onlineFriends: new Set(friends.filter(({ isOnline }) => isOnline).map(({ userId }) => userId)),
  friendActivities: new Map(
    friends.flatMap(({ userId, activities }) => (activities?.length ? [[userId, activities] as const] : [])),
  ),
});

/**
 * Removes notices of friend requests that were answered on another device. Notices newer than `noticesBefore` stay,
 * since `requests` was loaded before they arrived.
 */
export const withoutAnswered = (notices: FriendNotice[], noticesBefore: FriendNotice[], requests: FriendRequest[]) =>
  notices.filter(
    (notice) =>
      !notice.requestedBy ||
      !noticesBefore.includes(notice) ||
      requests.some(({ fromUsername }) => fromUsername === notice.requestedBy),
  );

const changeFriends = (friends: Friend[], userIds: string[], change: Partial<Friend>): Friend[] =>
  friends.map((friend) => (userIds.includes(friend.userId) ? { ...friend, ...change } : friend));

export const withOnline = ({ friends, onlineFriends }: FriendsState, userIds: string[]) => ({
  friends: changeFriends(friends, userIds, { isOnline: true }),
  onlineFriends: new Set([...onlineFriends, ...userIds]),
});

export const withActivities = (state: FriendsState, userId: string, activities: FriendActivity[]) => ({
  friendActivities: new Map(state.friendActivities).set(userId, asArray(activities)),
});

export const withOffline = (state: FriendsState, userId: string, now: number) => ({
  friends: changeFriends(state.friends, [userId], { isOnline: false, lastActiveAt: new Date(now).toISOString() }),
  onlineFriends: new Set([...state.onlineFriends].filter((id) => id !== userId)),
  ...withActivities(state, userId, []),
});

export function withHostedParty({ friends }: FriendsState, userId: string, party: HostedParty | null) {
  const hostedParty = party && {
    code: party.code,
    title: party.title || t('A watch party'),
    poster: party.poster ?? null,
    mediaType: party.mediaType || 'movie',
    approvalRequired: party.approvalRequired === true,
  };
  return { friends: changeFriends(friends, [userId], { hostedParty }) };
}

export function withInvite(
  { pendingInvites }: FriendsState,
  invite: EventPayload<'friend:invite_received'>,
  now: number,
) {
  const { roomCode: id, imdbId = null, mediaType = null, season = null, episode = null, poster = null } = invite;
  if (!id || pendingInvites.some((pending) => pending.id === id)) return {};
  const createdAt = new Date(now).toISOString();
  return {
    pendingInvites: [...pendingInvites, { ...invite, id, imdbId, mediaType, season, episode, poster, createdAt }],
  };
}
