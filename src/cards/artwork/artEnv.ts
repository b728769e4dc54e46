import { onNetworkReturn } from '#/core/network';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import { arePicturesLoading } from '#/platform/pictures/loadWhileVisible';
import { createListeners } from '#/platform/subscription';
import type { ArtEnvironment } from './ArtController';

const foreground = createListeners('art');
let isActive = currentAppState() === 'active';
let watchesApp = false;

/** Shared by all images, so that they need only one app state listener. */
export const artEnv: ArtEnvironment = {
  setTimeout: (run, ms) => setTimeout(run, ms),
  clearTimeout: (timer) => clearTimeout(timer),
  arePicturesLoading,
  onNetworkReturn,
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

/** Retries every failed image. Called on navigation and refresh. */
export const retryFailedArt: () => void = foreground.emit;
