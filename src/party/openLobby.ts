import { StackActions } from '@react-navigation/native';
import { navigateFromAnywhere, navigationRef } from '#/ui/navigation/navigationRef';

/** Closes an open player and its sources screen first, so that the film doesn't play on under the lobby. */
export function openLobby(): void {
  const routes = (navigationRef.isReady() && navigationRef.getRootState()?.routes) || [];
  const kept = routes.findLastIndex(({ name }) => name !== 'Player' && name !== 'Streams') + 1;
  if (kept < routes.length) navigationRef.dispatch(StackActions.pop(routes.length - kept));
  navigateFromAnywhere('WatchPartyLobby');
}
