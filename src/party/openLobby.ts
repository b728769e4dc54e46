import { StackActions } from '@react-navigation/native';
import { profileService } from '#/account/profileService';
import { createListeners } from '#/platform/subscription';
import { navigateFromAnywhere, navigationRef } from '#/ui/navigation/navigationRef';
import { closeTopOverlay } from '#/ui/overlay/overlayStack';

const opening = createListeners<[]>('Lobby');

/** Calls the listener before the lobby opens, so that an open player can save its position. */
export const onLobbyOpening = opening.add;

/**
 * Closes an open sheet first, which would cover the lobby, and the player with its sources screen, since the film would
 * play on. Does nothing in the profile picker, since the lobby would lead past the parental PIN. The party can then be
 * opened from Friends.
 */
export function openLobby(): void {
  if (profileService.getActiveProfileId() === null) return;
  opening.emit();
  closeTopOverlay();
  const routes = (navigationRef.isReady() && navigationRef.getRootState()?.routes) || [];
  const kept = routes.findLastIndex(({ name }) => name !== 'Player' && name !== 'Streams') + 1;
  if (kept < routes.length) navigationRef.dispatch(StackActions.pop(routes.length - kept));
  navigateFromAnywhere('WatchPartyLobby');
}
