import type { RoomState } from '#/party/state/roomState';

export type PartyRole = Pick<RoomState, 'isInParty' | 'place' | 'isHost'>;

/** False for members who have left the lobby to watch something else. */
export const playsWithParty = ({ isInParty, place }: PartyRole): boolean => isInParty && place === 'film';

export const isPartyGuest = (role: PartyRole): boolean => playsWithParty(role) && !role.isHost;
