import type { WatchPartyState } from '#/party/partyState';
import type { RoomState } from '#/party/state/roomState';

export type PartyRole = Pick<RoomState, 'isInParty' | 'screen' | 'isHost'>;

/** Whether the user is watching the party's film, and not something else. */
export const playsWithParty = ({ isInParty, screen }: PartyRole): boolean => isInParty && screen === 'film';

/** Guests can't seek. */
export const isPartyGuest = (role: PartyRole): boolean => playsWithParty(role) && !role.isHost;

/** Whether the room lets the user play and pause. */
export const canPause = (party: PartyRole & Pick<WatchPartyState, 'guestCanControl'>): boolean =>
  !isPartyGuest(party) || party.guestCanControl();
