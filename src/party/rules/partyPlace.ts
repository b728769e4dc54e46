import type { PartyPlace } from '../state/roomState';

const WITH_FILM = ['Player', 'Streams', 'WatchPartyLobby'];

/**
 * Returns the user's place after a navigation. "lobby" becomes "elsewhere" when neither the lobby nor the room's chat
 * is on top, and "film" when the player, its sources and the lobby are all closed. Lobby and chat set their place
 * themselves when they open.
 */
export function placeAfterNavigation(place: PartyPlace, routes: readonly { name: string }[]): PartyPlace {
  const isThere =
    place === 'lobby'
      ? ['WatchPartyLobby', 'WatchParty'].includes(routes.at(-1)?.name ?? '')
      : routes.some(({ name }) => WITH_FILM.includes(name));
  return isThere ? place : 'elsewhere';
}
