import { t } from '#/i18n/messages';
import type { BlockedUser, Friend, FriendActivity, FriendRequest, SentFriendRequest } from '../partyProtocol';
import type { RecentParty } from '../rules/partyExit';
import type { FriendsState, PartyInvite } from '../state/friendsState';
import { dedupeActivities, isFriendWatching } from './friendActivity';
import type { FriendsLists } from './friendsStore';

const RECENT_PARTY_WINDOW_MS = 7_200_000;

export interface ShownFriend {
  friend: Friend;
  isOnline: boolean;
  /** Empty unless the friend is watching. */
  activities: FriendActivity[];
}

export type FriendsListRow = { key: string } & (
  | { kind: 'header'; label: string }
  | { kind: 'invite'; invite: PartyInvite }
  | { kind: 'recentParty'; party: RecentParty }
  | ({ kind: 'friend' } & ShownFriend)
  | { kind: 'request'; request: FriendRequest }
  | { kind: 'sent'; sent: SentFriendRequest }
  | { kind: 'blocked'; user: BlockedUser }
  | { kind: 'inParty' | 'friendsEmpty' | 'sentEmpty' }
);

type PartyInfo = FriendsState & { isInParty: boolean; recentParty: RecentParty | null };

const header = (name: string, label: string): FriendsListRow => ({ kind: 'header', key: `h-${name}`, label });
const section = (name: string, label: string, rows: FriendsListRow[]) =>
  rows.length > 0 ? [header(name, label), ...rows] : [];

function friendRow(friend: Friend, { onlineFriends, friendActivities }: FriendsState) {
  const isOnline = friend.isOnline || onlineFriends.has(friend.userId);
  const liveActivities = friendActivities.get(friend.userId);
  const { isWatching: serverIsWatching, activities: listActivities } = friend;
  const isWatching = isFriendWatching({ liveActivities, serverIsWatching, listActivities, isOnline });
  const activities = isWatching ? dedupeActivities(liveActivities ?? listActivities) : [];
  return { kind: 'friend', key: `f-${friend.userId}`, friend, isOnline, activities } as const;
}

/** Whether a friend's card already offers to join the party, which then needs no row under "Recent party". */
export const isHostedByFriend = (friends: Friend[], code: string): boolean =>
  friends.some(({ hostedParty }) => hostedParty?.code === code);

function recentPartyRows({ recentParty: party, isInParty, friends }: PartyInfo, now: number): FriendsListRow[] {
  if (!party || isInParty || now - party.leftAt >= RECENT_PARTY_WINDOW_MS) return [];
  if (isHostedByFriend(friends, party.code)) return [];
  return [{ kind: 'recentParty', key: `rp-${party.code}`, party }];
}

function noFriendsRows({ friendsLoaded, loadError }: FriendsLists): FriendsListRow[] {
  if (!friendsLoaded) return [];
  return [
    header('friends', t('Friends')),
    ...(loadError ? [] : [{ kind: 'friendsEmpty', key: 'friends-empty' } as const]),
  ];
}

export function friendsListRows(party: PartyInfo, lists: FriendsLists, now = Date.now()): FriendsListRow[] {
  const invites = party.pendingInvites.map(
    (invite) => ({ kind: 'invite', key: `i-${invite.roomCode}`, invite }) as const,
  );
  const friends = party.friends.map((friend) => friendRow(friend, party));
  const requests = party.friendRequests
    .filter(({ status = 'pending' }) => status === 'pending')
    .map((request) => ({ kind: 'request', key: `r-${request.friendshipId}`, request }) as const);
  const sent: FriendsListRow[] = lists.sent
    .filter(({ toUserId }) => !party.friends.some(({ userId }) => userId === toUserId))
    .map((sent) => ({ kind: 'sent', key: `s-${sent.friendshipId}`, sent }));
  if (sent.length === 0 && lists.sentLoaded) sent.push({ kind: 'sentEmpty', key: 'sent-empty' });
  const blocked = lists.blocked.map((user) => ({ kind: 'blocked', key: `b-${user.userId}`, user }) as const);

  return [
    ...section('invites', t('Party invites ({length})', { length: invites.length }), invites),
    ...section('recent', t('Recent party'), recentPartyRows(party, now)),
    ...section('inparty', t('Your party'), party.isInParty ? [{ kind: 'inParty', key: 'in-party' }] : []),
    ...section(
      'watching',
      t('Watching now'),
      friends.filter(({ activities }) => activities.length > 0),
    ),
    ...section(
      'friends',
      t('All friends ({length})', { length: friends.length }),
      friends.filter(({ activities }) => activities.length === 0),
    ),
    ...(friends.length === 0 ? noFriendsRows(lists) : []),
    ...section('requests', t('Requests ({length})', { length: requests.length }), requests),
    ...section('sent', t('Sent'), sent),
    ...section('blocked', t('Blocked ({length})', { length: blocked.length }), blocked),
  ];
}
