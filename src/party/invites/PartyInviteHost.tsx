import { useProfiles } from '#/account/ProfileProvider';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { SpokenText } from '#/ui/text/SpokenText';
import type { PartyJoinRequest } from '../state/roomState';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { FriendNotices } from './FriendNotices';

/**
 * Shows over whatever is open who asks to join the user's party or, outside of one, the newest invite, and else what
 * friends have answered.
 */
export function PartyInviteHost() {
  const isHost = useWatchParty((party) => party.isHost);
  const request = useWatchParty(({ pendingJoinRequests }) => (isHost ? pendingJoinRequests[0] : undefined));
  // The lobby lists them itself.
  const isUnseen = useCurrentRoute() !== 'WatchPartyLobby';
  return (
    <>
      {request && isUnseen ? <JoinRequest request={request} /> : <Invites />}
      {isHost && <JoinAnswer />}
      <KidsParty />
    </>
  );
}

/** Somebody may ask to join while the host is already watching the film. */
function JoinRequest({ request }: { request: PartyJoinRequest }) {
  const { emitJoinDecision } = useWatchPartyStore().getState();
  const code = useLoaded('card', () => import('./JoinRequestCard'));
  if (!code) return null;
  return <code.JoinRequestCard request={request} onAnswer={(approve) => emitJoinDecision(request.userId, approve)} />;
}

/** What became of the host's answer: an admitted guest has still to come in. */
function JoinAnswer() {
  const text = useWatchParty(({ joinAnswer, participants }) => {
    if (!joinAnswer) return '';
    const { userId, username, approve } = joinAnswer;
    if (!approve) return t('{username} was not admitted', { username });
    return participants.some((member) => member.userId === userId) ? t('{username} joined', { username }) : '';
  });
  return <SpokenText text={text} />;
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
