import { useEffect, useEffectEvent } from 'react';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { ShieldAlert } from '#/ui/icons/icons';
import { useKidCheck } from '../screens/useKidCheck';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';

/** Leaves a party whose title the active kid's profile may not see, even if it was joined from an adult's profile. */
export function KidPartyGuard() {
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  // The player and the sources screen check their titles themselves.
  const verdict = useKidCheck(useWatchParty((room) => (room.screen === 'film' ? null : room.media)));
  const refuse = useEffectEvent(() => {
    party.getState().leaveRoom();
    party.getState().clearRecentParty();
    showDialog({
      title: t('Not available on this profile'),
      message: t('This title is not available on a kid profile. Ask the account owner to switch profiles to watch it.'),
      icon: ShieldAlert,
      isQueued: true,
    });
  });
  useEffect(() => {
    if (verdict === 'refused') refuse();
  }, [verdict]);
  return null;
}
