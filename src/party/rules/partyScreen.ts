import type { PartyScreen } from '../state/roomState';

const WITH_FILM = ['Player', 'Streams', 'WatchPartyLobby'];

/**
 * Returns `screen`, or "elsewhere" if the user has left it. "lobby" lasts while the lobby or the room's chat is on top,
 * "film" while the player, its sources or the lobby is open. Lobby and chat set the screen themselves when they open.
 */
export function screenAfterNavigation(screen: PartyScreen, routes: readonly { name: string }[]): PartyScreen {
  const isThere =
    screen === 'lobby'
      ? ['WatchPartyLobby', 'WatchParty'].includes(routes.at(-1)?.name ?? '')
      : routes.some(({ name }) => WITH_FILM.includes(name));
  return isThere ? screen : 'elsewhere';
}
