import { StackActions } from '@react-navigation/native';
import { navigateFromAnywhere, navigationRef } from '#/ui/navigation/navigationRef';

/** In place of an open player and its sources screen: the film would play on beneath the lobby, and back lead to it. */
export function openLobby(): void {
  const routes = (navigationRef.isReady() && navigationRef.getRootState()?.routes) || [];
  const kept = routes.findLastIndex(({ name }) => name !== 'Player' && name !== 'Streams') + 1;
  if (kept < routes.length) navigationRef.dispatch(StackActions.pop(routes.length - kept));
  navigateFromAnywhere('WatchPartyLobby');
}
