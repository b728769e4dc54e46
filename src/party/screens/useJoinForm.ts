import { useEffect, useEffectEvent, useState } from 'react';
import { describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Users } from '#/ui/icons/icons';
import { useRouteParams } from '#/ui/navigation/routes';
import { openLobby } from '../openLobby';
import { shareLinkService } from '../share/shareLinkService';
import { type PartyPreview, partyConfirmCopy } from '../share/shareLinks';
import { useWatchPartyStore } from '../WatchPartyProvider';
import { watchPartyService } from '../watchPartyService';
import { linkDialog, useClipboardPartyLink } from './linkDialogs';

export type JoinFormState = ReturnType<typeof useJoinForm>;

/** Joins a party by a typed code, a link or the clipboard. */
export function useJoinForm() {
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  const link = useRouteParams<'WatchParty'>();
  const [code, setCode] = useState('');
  const [isJoining, setIsJoining] = useState(false);
  const [error, setError] = useState<string>();

  function joinByCode(typed: string): void {
    if (!typed.trim()) return;
    setIsJoining(true);
    setError(undefined);
    party
      .getState()
      .joinRoom(typed.trim().toUpperCase())
      .then(
        (result) => {
          setIsJoining(false);
          if (result && !result.pendingApproval && result.media?.imdbId) openLobby();
        },
        (failure) => {
          setIsJoining(false);
          setError(friendsErrorText(describeFriendsFailure(failure), t('Failed to join room')));
        },
      );
  }

  const myName = useAuth(({ user }) => user?.username);
  const askToJoin = useEffectEvent((linkCode: string, preview: PartyPreview | null) => {
    // If the user hosts the party and returns to it after a reload, the question doesn't name the host.
    const shown = preview && preview.hostName === myName ? { ...preview, hostName: null } : preview;
    showDialog(linkDialog(partyConfirmCopy(linkCode, shown), t('Cancel'), () => joinByCode(linkCode)));
  });
  /** Returns whether the user must still confirm. */
  const follow = useEffectEvent((linkCode: string, isConfirmed: boolean): boolean => {
    const { isInParty, roomCode } = party.getState();
    if (!isInParty) {
      setCode(linkCode);
      if (isConfirmed) joinByCode(linkCode);
      return !isConfirmed;
    }
    if (roomCode?.toUpperCase() === linkCode) openLobby();
    else
      showDialog({
        title: t('You are already in a Watch Party'),
        message: t('Leave party {value} first, then open the link to party {linkCode} again.', {
          value: roomCode ?? '',
          linkCode,
        }),
        icon: Users,
      });
    return false;
  });
  useEffect(() => {
    const { linkCode, linkConfirmed = false } = link ?? {};
    if (!linkCode || !follow(linkCode, linkConfirmed)) return;
    let isCurrent = true;
    void shareLinkService.fetchPartyPreview(linkCode).then((preview) => isCurrent && askToJoin(linkCode, preview));
    return () => {
      isCurrent = false;
    };
  }, [link]);

  const [looksAtClipboard] = useState(() => !link?.linkCode && !party.getState().isInParty);
  useClipboardPartyLink(looksAtClipboard, (copied) => {
    setCode(copied);
    joinByCode(copied);
  });

  const approved = useEffectEvent(joinByCode);
  useEffect(() => watchPartyService.on('JOIN_APPROVED', (room) => approved(room.code ?? '')), []);

  // Clears the code of a party that has ended.
  useEffect(() => {
    const ends = [
      watchPartyService.on('ROOM_CLOSED', ({ goesOn }) => !goesOn && setCode('')),
      watchPartyService.on('ROOM_LEFT', ({ wasHost }) => wasHost && setCode('')),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);

  return { code, setCode, isJoining, error, joinByCode };
}
