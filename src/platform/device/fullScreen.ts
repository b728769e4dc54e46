import type { NativeModules } from './nativeModules';

type SystemUi = NonNullable<NativeModules['KinzoSystemUi']>;

let isWanted = false;

/** Refused without a recent press. */
const enter = () => document.documentElement.requestFullscreen({ navigationUI: 'hide' }).catch(() => {});

/** A browser gives the full screen only for a press: the next one brings back what was refused or left. */
function enterAgain(): void {
  if (isWanted && !document.fullscreenElement) void enter();
}

/** Full screen, where a phone would hide its bars. */
export const systemUi: SystemUi = {
  setPlayerImmersive(on) {
    if (on === isWanted) return;
    isWanted = on;
    if (on) {
      addEventListener('click', enterAgain);
      enterAgain();
    } else {
      removeEventListener('click', enterAgain);
      if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
    }
  },
  toggleFullScreen() {
    if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
    else void enter();
  },
};
