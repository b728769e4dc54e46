import { StackActions } from '@react-navigation/native';
import { createListeners } from '#/platform/subscription';
import { navigateFromAnywhere, navigationRef } from '#/ui/navigation/navigationRef';

const opening = createListeners<[]>('Lobby');

/** Calls the listener before the lobby opens, so that an open player can save its position. */
export const onLobbyOpening = opening.add;

/** Closes an open player and its sources screen first, so that the film doesn't play on under the lobby. */
export function openLobby(): void {
  opening.emit();
  const routes = (navigationRef.isReady() && navigationRef.getRootState()?.routes) || [];
  const kept = routes.findLastIndex(({ name }) => name !== 'Player' && name !== 'Streams') + 1;
  if (kept < routes.length) navigationRef.dispatch(StackActions.pop(routes.length - kept));
  navigateFromAnywhere('WatchPartyLobby');
}
