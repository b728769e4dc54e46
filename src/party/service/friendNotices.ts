import type { PartyEvents } from '../partyEvents';
import type { ServerListeners } from './partySocket';

export const friendListeners = (emit: PartyEvents['emit']): ServerListeners => ({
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
});
