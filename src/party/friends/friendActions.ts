import { abortSignalWhile } from '#/core/abortSignalWhile';
import { describeFriendsFailure } from '#/core/reports/friendsFailures';
import { t } from '#/i18n/messages';
import { AlertTriangle, Check } from '#/ui/icons/icons';
import { FRIEND_LIMIT } from '../partyDefaults';
import type { Friend } from '../partyProtocol';
import { classifyFriendInput, friendRequestBody, friendRequestContext } from '../rules/friendCodes';
import { inviteSentText } from '../rules/partyInvites';
import type { PartyInvite } from '../state/friendsState';
import { explainFriendsFailure, failureDialog } from './friendsFailure';
import type { FriendsServices } from './friendsStore';

export type FriendActions = ReturnType<typeof createFriendActions>;

export function createFriendActions(
  { api, party, showDialog, openLobby }: FriendsServices,
  reload: () => Promise<unknown>,
) {
  const warn = (title: string, message: string) => showDialog({ title, message, icon: AlertTriangle });

  async function request(body: object | null): Promise<true> {
    await api.post('/friends/request', body);
    await reload();
    showDialog({ title: t('Request sent'), message: t('Friend request sent successfully'), icon: Check });
    return true;
  }
  function requestFailed(error: unknown, context: string): false {
    // Reloads the lists, since the request may have succeeded although its response was lost.
    void reload();
    showDialog(
      failureDialog(t('Failed'), explainFriendsFailure('send', error, t('Could not send friend request'), context)),
    );
    return false;
  }
  /** If nobody has the code in `body`, requests `name` instead. */
  async function requestWithinLimit(body: object | null, context: string, name?: string): Promise<boolean> {
    if (party.getState().friends.length < FRIEND_LIMIT)
      return request(body).catch((error) =>
        name && describeFriendsFailure(error).status === 404
          ? requestWithinLimit({ username: name }, context)
          : requestFailed(error, context),
      );
    warn(t('Friend limit'), t('You can have up to 100 friends.'));
    return false;
  }

  /** Returns false if the user stays in another party. */
  async function join(code: string, waitingText = t('Waiting for the host to let you in.')): Promise<boolean> {
    const result = await party.getState().joinRoom(code);
    if (!result) return false;
    if (!result.pendingApproval) openLobby();
    else
      showDialog({
        title: t('Asked to join'),
        message: waitingText,
        icon: Check,
        signal: abortSignalWhile(party, ({ pendingJoinCode }) => pendingJoinCode !== null),
      });
    return true;
  }
  function joinFailed(error: unknown, fallback = t('That party could not be joined.'), context?: string): false {
    showDialog(failureDialog(t("Couldn't join"), explainFriendsFailure('join_party', error, fallback, context)));
    return false;
  }

  return {
    /** Returns whether it succeeded. What looks like a code is tried as one first, then as a username. */
    async add(text: string): Promise<boolean> {
      const input = classifyFriendInput(text);
      const context = friendRequestContext(text);
      const name = text.trim();
      if (input.kind !== 'party')
        return requestWithinLimit(friendRequestBody(input), context, input.kind === 'code' ? name : undefined);
      return join(input.code).catch((joinError) => {
        const noParty = () => joinFailed(joinError, undefined, context);
        if (describeFriendsFailure(joinError).network) return noParty();
        return request({ username: name }).catch((error) =>
          describeFriendsFailure(error).status === 404 ? noParty() : requestFailed(error, context),
        );
      });
    },
    sendLinkRequest: (friendCode: string) => requestWithinLimit({ friendCode }, 'kind=link len=8 bad_chars=0'),

    joinPartyCode: (code: string): Promise<boolean> => join(code).catch((error) => joinFailed(error)),
    joinInvite: ({ roomCode, fromUsername }: PartyInvite) =>
      join(roomCode, t('Waiting for {fromUsername} to let you in.', { fromUsername })).catch((error) =>
        joinFailed(error, t('The party could not be joined.')),
      ),
    joinHosted({ hostedParty, username }: Friend): void {
      if (!hostedParty) return;
      join(hostedParty.code, t('Waiting for {username} to let you in.', { username })).catch((error) => {
        warn(t("Couldn't join"), explainFriendsFailure('join_party', error, t('That party is no longer available.')));
        void reload();
      });
    },
    rejoin: (code: string) =>
      join(code, t('Waiting for the host to let you back in.')).then(
        () => party.getState().isInParty && party.getState().clearRecentParty(),
        (error) => {
          // Keeps the party's card if the user is offline, since the party may still be running.
          if (!describeFriendsFailure(error).network) party.getState().clearRecentParty();
          const message = explainFriendsFailure('join_party', error, t('That party is no longer running.'));
          showDialog(failureDialog(t("Couldn't rejoin"), message));
        },
      ),

    async invite({ userId, username }: Friend): Promise<void> {
      const { roomCode, media, isHost, inviteFriend } = party.getState();
      if (!roomCode) return warn(t('No active party'), t('Start watching something and create a party first'));
      const outcome = await inviteFriend(userId, roomCode, media?.title ?? '');
      if (outcome.kind === 'failed') return warn(t('Could not invite'), outcome.message);
      showDialog({
        title: t('Invited'),
        message: inviteSentText(username, outcome.approvalRequired, isHost),
        icon: Check,
      });
    },
  };
}
