import { watchNetwork } from '#/core/network';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import { createListeners } from '#/platform/subscription';
import type { ArtEnvironment } from './ArtController';

const networkReturned = createListeners('art');
const foreground = createListeners('art');
let isOnline = true;
let isActive = currentAppState() === 'active';
let watchesNetwork = false;
let watchesApp = false;

/** One watch on the device for the pictures of all screens; it lasts as long as the app. */
export const artEnv: ArtEnvironment = {
  setTimeout: (run, ms) => setTimeout(run, ms),
  clearTimeout: (timer) => clearTimeout(timer),
  onNetworkReturn(run) {
    if (!watchesNetwork) {
      watchesNetwork = true;
      watchNetwork(({ isConnected }) => {
        const wasOnline = isOnline;
        isOnline = isConnected;
        if (isOnline && !wasOnline) networkReturned.emit();
      });
    }
    return networkReturned.add(run);
  },
  onForeground(run) {
    if (!watchesApp) {
      watchesApp = true;
      onAppStateChange((state) => {
        const wasActive = isActive;
        isActive = state === 'active';
        if (isActive && !wasActive) foreground.emit();
      });
    }
    return foreground.add(run);
  },
};

/** Tries every failed picture again. Called when the user moves on, which is when a new try is noticed. */
export const retryFailedArt: () => void = foreground.emit;
