import type { NativeModules } from './nativeModules';

type SystemUi = NonNullable<NativeModules['KinzoSystemUi']>;

let isWanted = false;
/** Whoever leaves full screen on purpose is not taken back into it while the same film plays. */
let leftByUser = false;

if (typeof document !== 'undefined') {
  document.addEventListener('fullscreenchange', () => {
    if (isWanted && !document.fullscreenElement) leftByUser = true;
  });
}

/** Full screen, where a phone would hide its bars. */
export const systemUi: SystemUi = {
  setPlayerImmersive(on) {
    isWanted = on;
    if (!on) {
      leftByUser = false;
      if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
    } else if (!leftByUser && !document.fullscreenElement) {
      // Refused without a recent touch or click; the player asks again with the next one.
      document.documentElement.requestFullscreen({ navigationUI: 'hide' }).catch(() => {});
    }
  },
};
