import { describeFriendsFailure } from '#/core/reports/friendsFailures';
import { t } from '#/i18n/messages';
import { AlertTriangle, Check } from '#/ui/icons/icons';
import type { Friend } from '../partyProtocol';
import { classifyFriendInput, friendRequestBody, friendRequestContext } from '../rules/friendCodes';
import { inviteSentText } from '../rules/partyInvites';
import type { PartyInvite } from '../state/friendsState';
import { explainFriendsFailure, failureDialog } from './friendsFailure';
import type { FriendsServices } from './friendsStore';

export const FRIEND_LIMIT = 100;

export type FriendActions = ReturnType<typeof createFriendActions>;

/** Asking for a friendship, joining a party and inviting to one. Each ends in a dialog or in the lobby. */
export function createFriendActions(
  { api, party, showDialog, openLobby }: FriendsServices,
  reload: () => Promise<unknown>,
) {
  const warn = (title: string, message: string) => showDialog({ title, message, icon: AlertTriangle });

  async function request(body: object | null): Promise<true> {
    await api.post('/friends/request', body);
    await reload();
    showDialog({ title: t('~e8286s'), message: t('~oxjg71'), icon: Check });
    return true;
  }
  function requestFailed(error: unknown, context: string): false {
    showDialog(failureDialog(t('~n6jur8'), explainFriendsFailure('send', error, t('~2kz2ma'), context)));
    return false;
  }
  async function requestWithinLimit(body: object | null, context: string): Promise<boolean> {
    if (party.getState().friends.length < FRIEND_LIMIT)
      return request(body).catch((error) => requestFailed(error, context));
    warn(t('~lj8cap'), t('~1vwaun1'));
    return false;
  }

  async function join(code: string, waitingText = t('~1jdh5my')): Promise<true> {
    const { pendingApproval } = await party.getState().joinRoom(code);
    if (pendingApproval) showDialog({ title: t('~uyb58s'), message: waitingText, icon: Check });
    else openLobby();
    return true;
  }
  function joinFailed(error: unknown, fallback = t('~r42coz'), context?: string): false {
    showDialog(failureDialog(t('~iqto8g'), explainFriendsFailure('join_party', error, fallback, context)));
    return false;
  }

  return {
    /** Answers whether it came to something. Six characters are tried as a party's code first, then as a name. */
    async add(text: string): Promise<boolean> {
      const input = classifyFriendInput(text);
      const context = friendRequestContext(text);
      if (input.kind !== 'party') return requestWithinLimit(friendRequestBody(input), context);
      return join(input.code).catch((joinError) => {
        const noParty = () => joinFailed(joinError, undefined, context);
        if (describeFriendsFailure(joinError).network) return noParty();
        return request({ username: text.trim() }).catch((error) =>
          describeFriendsFailure(error).status === 404 ? noParty() : requestFailed(error, context),
        );
      });
    },
    sendLinkRequest: (friendCode: string) => requestWithinLimit({ friendCode }, 'kind=link len=8 bad_chars=0'),

    joinPartyCode: (code: string): Promise<boolean> => join(code).catch((error) => joinFailed(error)),
    joinInvite: ({ roomCode, fromUsername }: PartyInvite) =>
      join(roomCode, t('~1w90v0v', { fromUsername })).catch((error) => joinFailed(error, t('~16a4hpb'))),
    joinHosted({ hostedParty, username }: Friend): void {
      if (!hostedParty) return;
      join(hostedParty.code, t('~1tafzva', { username })).catch((error) => {
        warn(t('~iqto8g'), explainFriendsFailure('join_party', error, t('~jcaxt1')));
        void reload();
      });
    },
    rejoin: (code: string) =>
      join(code, t('~b8w156')).then(
        () => party.getState().isInParty && party.getState().clearRecentParty(),
        (error) => {
          party.getState().clearRecentParty();
          const message = explainFriendsFailure('join_party', error, t('~ridmmg'));
          showDialog(failureDialog(t('~1blk547'), message));
        },
      ),

    async invite({ userId, username }: Friend): Promise<void> {
      const { roomCode, media, isHost, inviteFriend } = party.getState();
      if (!roomCode) return warn(t('~kj8fo9'), t('~2677w9'));
      const outcome = await inviteFriend(userId, roomCode, media?.title ?? '');
      if (outcome.kind === 'failed') return warn(t('~1lcvtv6'), outcome.message);
      showDialog({
        title: t('~km45t'),
        message: inviteSentText(username, outcome.approvalRequired, isHost),
        icon: Check,
      });
    },
  };
}
