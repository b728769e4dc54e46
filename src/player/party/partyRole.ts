import type { RoomState } from '#/party/state/roomState';

export type PartyRole = Pick<RoomState, 'isInParty' | 'place' | 'isHost'>;

/** Whoever has stepped out of the lobby to watch something else is still a member, but that film is their own. */
export const playsWithParty = ({ isInParty, place }: PartyRole): boolean => isInParty && place === 'film';

export const isPartyGuest = (role: PartyRole): boolean => playsWithParty(role) && !role.isHost;
