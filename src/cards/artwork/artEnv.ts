import { onNetworkReturn } from '#/core/network';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import { arePicturesLoading } from '#/platform/pictures/loadWhileVisible';
import { createListeners } from '#/platform/subscription';
import type { ArtEnvironment } from './ArtController';

const foreground = createListeners('art');
let isActive = currentAppState() === 'active';
let watchesApp = false;

/** For the pictures of all screens. They share one watch on the app, which lasts as long as it runs. */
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

/** Tries every failed picture again. Called when the user moves on, which is when a new try is noticed. */
export const retryFailedArt: () => void = foreground.emit;
