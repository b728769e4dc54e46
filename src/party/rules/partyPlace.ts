import type { PartyPlace } from '../state/roomState';

const WITH_FILM = ['Player', 'Streams', 'WatchPartyLobby'];

/** Whoever has closed the lobby, or the film and its sources, is elsewhere. The lobby itself tells when it is open. */
export function placeAfter(place: PartyPlace, routes: readonly { name: string }[]): PartyPlace {
  const isThere =
    place === 'lobby' ? routes.at(-1)?.name === 'WatchPartyLobby' : routes.some(({ name }) => WITH_FILM.includes(name));
  return isThere ? place : 'elsewhere';
}
