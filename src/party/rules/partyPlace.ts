import type { PartyPlace } from '../state/roomState';

const WITH_FILM = ['Player', 'Streams', 'WatchPartyLobby'];

/**
 * Returns `place`, or "elsewhere" if the user has left it. "lobby" lasts while the lobby or the room's chat is on top,
 * "film" while the player, its sources or the lobby is open. Lobby and chat set the place themselves when they open.
 */
export function placeAfterNavigation(place: PartyPlace, routes: readonly { name: string }[]): PartyPlace {
  const isThere =
    place === 'lobby'
      ? ['WatchPartyLobby', 'WatchParty'].includes(routes.at(-1)?.name ?? '')
      : routes.some(({ name }) => WITH_FILM.includes(name));
  return isThere ? place : 'elsewhere';
}
