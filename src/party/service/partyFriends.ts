import type { Clock } from '#/core/clock';
import type { ApiClient } from '#/core/requests/apiClient';
import { localizeApiError } from '#/i18n/localizeApiError';
import type { Unsubscribe } from '#/platform/subscription';
import type { PartyEvents } from '../partyEvents';
import type { Friend, FriendActivity, FriendRequest } from '../partyProtocol';
import { type InviteOutcome, inviteOutcome } from '../rules/partyInvites';
import { asArray } from '../rules/startGate';
import { type PartyConnection, RESPONSE_TIMEOUT_MS } from './partyConnection';
import type { ServerListeners } from './partySocket';

interface FriendsServices {
  clock: Clock;
  api: Pick<ApiClient, 'get'>;
  connection: PartyConnection;
  emit: PartyEvents['emit'];
  shareablePoster(activity: FriendActivity): string | undefined;
}

interface FriendsLoadResult {
  friends: Friend[];
  requests: FriendRequest[];
  error?: unknown;
}

/** Loads and invites friends, emits their events, and shows them what the user is watching. */
export function createPartyFriends({ clock, api, connection, emit, shareablePoster }: FriendsServices) {
  const { send, ensureConnected } = connection;
  let currentActivity: FriendActivity | null = null;

  const listeners: ServerListeners = {
    'friend:presence': (presence) => emit('FRIEND_PRESENCE', presence),
    'friend:online': (friend) => emit('FRIEND_ONLINE', friend),
    'friend:offline': (friend) => emit('FRIEND_OFFLINE', friend),
    'friend:activity_update': (update) => emit('FRIEND_ACTIVITY', update),
    'friend:party_started': (start) => start.userId && start.party?.code && emit('FRIEND_PARTY_STARTED', start),
    'friend:party_ended': (end) => end.userId && emit('FRIEND_PARTY_ENDED', end),
    'friend:request_received': (request) => emit('FRIEND_REQUEST', request),
    'friend:request_accepted': (friend) => emit('FRIEND_ACCEPTED', friend),
    'friend:list_changed': () => emit('FRIENDS_CHANGED', undefined),
    'friend:invite_received': (invite) => emit('PARTY_INVITE', invite),
    'friend:invite_revoked': (invite) => emit('PARTY_INVITE_REVOKED', invite),
  };

  const operations = {
    async loadFriends(): Promise<FriendsLoadResult> {
      try {
        const [friends, requests] = await Promise.all([
          api.get<Friend[]>('/friends'),
          api.get<FriendRequest[]>('/friends/requests'),
        ]);
        return { friends: asArray(friends.data.data), requests: asArray(requests.data.data) };
      } catch (error) {
        console.warn('[WatchParty] Failed to load friends:', error instanceof Error ? error.message : 'unknown');
        return { friends: [], requests: [], error };
      }
    },

    async inviteFriend(targetUserId: string, roomCode: string, mediaTitle: string): Promise<InviteOutcome> {
      ensureConnected();
      if (!connection.hasSocket()) return inviteOutcome(null);
      return new Promise((resolve) => {
        const cancel = clock.after(RESPONSE_TIMEOUT_MS, () => resolve(inviteOutcome(null)));
        send('watchparty:invite', { targetUserId, roomCode, mediaTitle }, (response) => {
          cancel();
          resolve(inviteOutcome(localizeApiError(response)));
        });
      });
    },

    /** Shows friends what the user is watching, until the returned function is called. */
    broadcastActivity(shown: FriendActivity): Unsubscribe {
      const activity = { ...shown, poster: shareablePoster(shown) };
      currentActivity = activity;
      ensureConnected();
      send('activity:update', activity);
      return () => {
        // The next screen opens before this one closes, and may have sent its own activity already.
        if (currentActivity !== activity) return;
        currentActivity = null;
        send('activity:clear');
      };
    },
  };

  return {
    listeners,
    operations,
    /** Called after a lost connection, since the backend forgets the activity when the connection ends. */
    resendActivity(): void {
      if (currentActivity) send('activity:update', currentActivity);
    },
    forgetActivity(): void {
      currentActivity = null;
    },
  };
}
