import { useEffect, useEffectEvent } from 'react';
import { t } from '#/i18n/messages';
import { type DialogRequest, useDialog } from '#/ui/dialogs/DialogProvider';
import { Users } from '#/ui/icons/icons';
import { takeClipboardPartyLink } from '../share/shareLinkService';
import type { ConfirmCopy } from '../share/shareLinks';
import { useWatchPartyStore } from '../WatchPartyProvider';

/** Asks before a link is used, or explains why it can't be. */
export function linkDialog(copy: ConfirmCopy, cancel: string, onPress: () => void): DialogRequest {
  const { title, message, confirm, blocked } = copy;
  return { title, message, icon: Users, actions: blocked ? [] : [{ label: cancel }, { label: confirm, onPress }] };
}

/** Offers to join a party whose link is on the clipboard, once `isWanted` is true. */
export function useClipboardPartyLink(isWanted: boolean, join: (code: string) => void): void {
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  const ask = useEffectEvent((code: string, copy: ConfirmCopy) =>
    showDialog({ ...linkDialog(copy, t('Not now'), () => join(code)), isQueued: true }),
  );
  useEffect(() => {
    if (!isWanted) return;
    let isOpen = true;
    const { roomCode } = party.getState();
    void takeClipboardPartyLink(roomCode).then((offer) => {
      if (offer && isOpen && party.getState().roomCode === roomCode) ask(offer.code, offer.copy);
    });
    return () => {
      isOpen = false;
    };
  }, [isWanted, party]);
}
