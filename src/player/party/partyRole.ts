import type { RoomState } from '#/party/state/roomState';

export type PartyRole = Pick<RoomState, 'isInParty' | 'screen' | 'isHost'>;

/** Whether the user is watching the party's film, and not something else. */
export const playsWithParty = ({ isInParty, screen }: PartyRole): boolean => isInParty && screen === 'film';

export const isPartyGuest = (role: PartyRole): boolean => playsWithParty(role) && !role.isHost;
