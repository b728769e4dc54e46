import type { StoreApi } from 'zustand/vanilla';
import { abortSignalWhile } from '#/core/abortSignalWhile';
import { t } from '#/i18n/messages';
import type { DialogRequest } from '#/ui/dialogs/DialogProvider';
import { Users } from '#/ui/icons/icons';
import type { WatchPartyState } from './partyState';

interface Answers {
  /** Also called when the dialog closes without a choice. */
  onKeep?: () => void;
  onEnd?: () => void;
}

/** Asks a leaving host whether to end the party, since nobody else can start the film. */
export function endPartyDialog(
  party: StoreApi<WatchPartyState>,
  { onKeep = () => {}, onEnd = party.getState().leaveRoom }: Answers = {},
): DialogRequest {
  return {
    title: t('End the watch party?'),
    message: t(
      "You're hosting. Closing the room ends the party for everyone and the chat goes with it. Everyone keeps their place in what they were watching.",
    ),
    icon: Users,
    signal: abortSignalWhile(party, (room) => room.isInParty),
    onUnanswered: onKeep,
    actions: [
      { label: t('Keep it open'), onPress: onKeep },
      { label: t('End party'), destructive: true, onPress: onEnd },
    ],
  };
}
