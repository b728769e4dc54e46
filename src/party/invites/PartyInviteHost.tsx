import { useProfiles } from '#/account/ProfileProvider';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { LiveRegion } from '#/ui/text/LiveRegion';
import type { PartyJoinRequest } from '../state/roomState';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { FriendNotices } from './FriendNotices';

/** Overlay on all screens. Shows requests to join the user's party, else the newest invite, else notices about friends. */
export function PartyInviteHost() {
  const isHost = useWatchParty((party) => party.isHost);
  const request = useWatchParty(({ pendingJoinRequests }) => (isHost ? pendingJoinRequests[0] : undefined));
  // The lobby lists the requests itself.
  const isUnseen = useCurrentRoute() !== 'WatchPartyLobby';
  // Invites and notices lead to other screens, and so past the profile picker and its parental PIN.
  const hasProfile = useProfiles((state) => state.activeProfile !== null);
  return (
    <>
      {request && isUnseen ? <JoinRequest request={request} /> : hasProfile && <Invites />}
      {isHost && <JoinDecision />}
      <KidsParty />
    </>
  );
}

function JoinRequest({ request }: { request: PartyJoinRequest }) {
  const { emitJoinDecision } = useWatchPartyStore().getState();
  const code = useLoaded('card', () => import('./JoinRequestCard'));
  if (!code) return null;
  return <code.JoinRequestCard request={request} onDecide={(approve) => emitJoinDecision(request.userId, approve)} />;
}

/** Tells screen readers when the host has refused a guest, and when an admitted guest has joined. */
function JoinDecision() {
  const text = useWatchParty(({ joinDecision, participants }) => {
    if (!joinDecision) return '';
    const { userId, username, approve } = joinDecision;
    if (!approve) return t('{username} was not admitted', { username });
    return participants.some((member) => member.userId === userId) ? t('{username} joined', { username }) : '';
  });
  return <LiveRegion text={text} />;
}

function KidsParty() {
  const isKid = useProfiles((state) => state.activeProfile?.isKid ?? false);
  const isInParty = useWatchParty((party) => party.isInParty);
  const code = useLoaded(isKid && isInParty && 'guard', () => import('./KidPartyGuard'));
  return code ? <code.KidPartyGuard /> : null;
}

function Invites() {
  const isInvited = useWatchParty(({ isInParty, pendingInvites }) => !isInParty && pendingInvites.length > 0);
  const code = useLoaded(isInvited && 'card', () => import('./PartyInviteCard'));
  if (!isInvited) return <FriendNotices />;
  return code ? <code.NewestInvite /> : null;
}
