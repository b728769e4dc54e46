import { useLoaded } from '#/core/useLoaded';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';

/** Shows the newest invite over whatever is open, unless the user is in a party. */
export function PartyInviteHost() {
  const invite = useWatchParty(({ isInParty, pendingInvites }) => (isInParty ? undefined : pendingInvites.at(-1)));
  const { acceptInvite, dismissInvite } = useWatchPartyStore().getState();
  const code = useLoaded(invite && 'card', () => import('./PartyInviteCard'));
  if (!invite || !code) return null;
  return (
    <code.PartyInviteCard
      invite={invite}
      onJoin={() => acceptInvite(invite.roomCode)}
      onDismiss={() => dismissInvite(invite.id)}
    />
  );
}
