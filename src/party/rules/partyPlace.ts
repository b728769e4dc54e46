import type { PartyPlace } from '../state/roomState';

const WITH_FILM = ['Player', 'Streams', 'WatchPartyLobby'];

/**
 * Whoever has closed the lobby and the room's chat, or the film and its sources, is elsewhere. Lobby and chat set
 * the place themselves when they open.
 */
export function placeAfter(place: PartyPlace, routes: readonly { name: string }[]): PartyPlace {
  const isThere =
    place === 'lobby'
      ? ['WatchPartyLobby', 'WatchParty'].includes(routes.at(-1)?.name ?? '')
      : routes.some(({ name }) => WITH_FILM.includes(name));
  return isThere ? place : 'elsewhere';
}
