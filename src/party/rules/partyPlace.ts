import type { PartyPlace } from '../state/roomState';

const WITH_FILM = ['Player', 'Streams', 'WatchPartyLobby'];

/**
 * Returns the user's place after a navigation: "elsewhere" once the lobby and the room's chat, or the film and its
 * sources, are closed. Lobby and chat set their place themselves when they open.
 */
export function placeAfterNavigation(place: PartyPlace, routes: readonly { name: string }[]): PartyPlace {
  const isThere =
    place === 'lobby'
      ? ['WatchPartyLobby', 'WatchParty'].includes(routes.at(-1)?.name ?? '')
      : routes.some(({ name }) => WITH_FILM.includes(name));
  return isThere ? place : 'elsewhere';
}
