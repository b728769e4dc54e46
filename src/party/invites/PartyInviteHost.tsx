import { useEffect } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { useLoaded } from '#/core/useLoaded';
import { navigateFromAnywhere } from '#/ui/navigation/navigationRef';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { useTurn } from '#/ui/overlay/openOverlays';
import type { PartyJoinRequest } from '../state/roomState';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';

/**
 * Shows over whatever is open who asks to join the user's party or, outside of one, the newest invite, and else what
 * friends have answered.
 */
export function PartyInviteHost() {
  const request = useWatchParty(({ isHost, pendingJoinRequests }) => (isHost ? pendingJoinRequests[0] : undefined));
  // The lobby lists them itself.
  const isUnseen = useCurrentRoute() !== 'WatchPartyLobby';
  return (
    <>
      {request && isUnseen ? <JoinRequest request={request} /> : <Invites />}
      <KidsParty />
    </>
  );
}

/** Whoever comes late asks a host who is watching the film. */
function JoinRequest({ request }: { request: PartyJoinRequest }) {
  const { emitJoinDecision } = useWatchPartyStore().getState();
  const code = useLoaded('card', () => import('./JoinRequestCard'));
  if (!code) return null;
  return <code.JoinRequestCard request={request} onAnswer={(approve) => emitJoinDecision(request.userId, approve)} />;
}

function KidsParty() {
  const isKid = useProfiles((state) => state.activeProfile?.isKid ?? false);
  const isInParty = useWatchParty((party) => party.isInParty);
  const code = useLoaded(isKid && isInParty && 'guard', () => import('./KidPartyGuard'));
  return code ? <code.KidPartyGuard /> : null;
}

function Invites() {
  const invite = useWatchParty(({ isInParty, pendingInvites }) => (isInParty ? undefined : pendingInvites.at(-1)));
  const { acceptInvite, dismissInvite } = useWatchPartyStore().getState();
  const code = useLoaded(invite && 'card', () => import('./PartyInviteCard'));
  if (!invite) return <FriendNotices />;
  if (!code) return null;
  return (
    <code.PartyInviteCard
      invite={invite}
      onJoin={() => acceptInvite(invite.roomCode)}
      onDismiss={() => dismissInvite(invite.id)}
    />
  );
}

/** One after the other, oldest first. None disturbs a film, and the Friends screen shows by itself what they tell. */
function FriendNotices() {
  const notice = useWatchParty(({ friendNotices }) => friendNotices[0]);
  const { dismissFriendNotice } = useWatchPartyStore().getState();
  const route = useCurrentRoute();
  const isKnown = route === 'Friends';
  useEffect(() => {
    if (notice && isKnown) dismissFriendNotice(notice.id);
  }, [notice, isKnown, dismissFriendNotice]);

  const hasTurn = useTurn(notice !== undefined && !isKnown && route !== 'Player');
  const code = useLoaded(hasTurn && 'card', () => import('./FriendNoticeCard'));
  if (!hasTurn || !notice || !code) return null;
  return (
    <code.FriendNoticeCard
      key={notice.id}
      notice={notice}
      onOpen={() => navigateFromAnywhere('Friends')}
      onDismiss={() => dismissFriendNotice(notice.id)}
    />
  );
}
