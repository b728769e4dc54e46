import { StackActions } from '@react-navigation/native';
import { createListeners } from '#/platform/subscription';
import { navigationRef } from '#/ui/navigation/navigationRef';
import { closeTopOverlay } from '#/ui/overlay/overlayStack';

const opening = createListeners<[]>('Lobby');

/** Calls the listener before the lobby opens, so that an open player can save its position. */
export const onLobbyOpening = opening.add;

/**
 * First closes an open sheet, which would cover the lobby, and an open player with its sources screen, so that the film
 * doesn't play on under the lobby.
 */
export function openLobby(): void {
  opening.emit();
  closeTopOverlay();
  const routes = (navigationRef.isReady() && navigationRef.getRootState()?.routes) || [];
  const kept = routes.findLastIndex(({ name }) => name !== 'Player' && name !== 'Streams') + 1;
  if (kept < routes.length) navigationRef.dispatch(StackActions.pop(routes.length - kept));
  // Returns to a lobby that is already open, since two of them would both choose sources for the room.
  if (navigationRef.isReady()) navigationRef.navigate('WatchPartyLobby', undefined, { pop: true });
}
