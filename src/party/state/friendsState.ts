import { t } from '#/i18n/messages';
import type { Heard } from '../partyEvents';
import type { Friend, FriendActivity, FriendRequest, HostedParty, PartyAvatar } from '../partyProtocol';
import { listOf } from '../rules/startGate';

export interface PartyInvite {
  /** The room's code. */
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
  /** When it arrived here, ISO 8601. */
  createdAt: string;
}

/** What a friend has asked or answered. */
export interface FriendNotice {
  id: string;
  title: string;
  message: string;
  /** The name of whoever waits for an answer. */
  askedBy?: string;
}

export interface FriendsState {
  friends: Friend[];
  friendRequests: FriendRequest[];
  onlineFriends: ReadonlySet<string>;
  friendActivities: ReadonlyMap<string, FriendActivity[]>;
  /** Oldest first. */
  pendingInvites: PartyInvite[];
}

export const friendsOf = (friends: Friend[], friendRequests: FriendRequest[]) => ({
  friends,
  friendRequests,
  onlineFriends: new Set(friends.filter(({ isOnline }) => isOnline).map(({ userId }) => userId)),
  friendActivities: new Map(
    friends.flatMap(({ userId, activities }) => (activities?.length ? [[userId, activities] as const] : [])),
  ),
});

/**
 * A request may have been answered on another device. The list says nothing of one that has come since it was asked for:
 * `told` are those from before.
 */
export const withoutAnswered = (notices: FriendNotice[], received: FriendNotice[], requests: FriendRequest[]) =>
  notices.filter(
    (notice) =>
      !notice.askedBy ||
      !received.includes(notice) ||
      requests.some(({ fromUsername }) => fromUsername === notice.askedBy),
  );

const changeFriends = (friends: Friend[], userIds: string[], change: Partial<Friend>): Friend[] =>
  friends.map((friend) => (userIds.includes(friend.userId) ? { ...friend, ...change } : friend));

export const withOnline = ({ friends, onlineFriends }: FriendsState, userIds: string[]) => ({
  friends: changeFriends(friends, userIds, { isOnline: true }),
  onlineFriends: new Set([...onlineFriends, ...userIds]),
});

export const withActivities = (state: FriendsState, userId: string, activities: FriendActivity[]) => ({
  friendActivities: new Map(state.friendActivities).set(userId, listOf(activities)),
});

export const withOffline = (state: FriendsState, userId: string) => ({
  friends: changeFriends(state.friends, [userId], { isOnline: false }),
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

export function withInvite({ pendingInvites }: FriendsState, invite: Heard<'friend:invite_received'>, now: number) {
  const { roomCode: id, imdbId = null, mediaType = null, season = null, episode = null, poster = null } = invite;
  if (!id || pendingInvites.some((pending) => pending.id === id)) return {};
  const createdAt = new Date(now).toISOString();
  return {
    pendingInvites: [...pendingInvites, { ...invite, id, imdbId, mediaType, season, episode, poster, createdAt }],
  };
}
