import type { NativeModules } from './nativeModules';

type SystemUi = NonNullable<NativeModules['KinzoSystemUi']>;

/** Once for each film: whoever leaves full screen on purpose is not taken back into it while that film plays. */
let hasAsked = false;

/** Full screen, where a phone would hide its bars. */
export const systemUi: SystemUi = {
  setPlayerImmersive(on) {
    if (!on) {
      hasAsked = false;
      if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
    } else if (!hasAsked) {
      hasAsked = true;
      // Refused without a recent touch or click; the player asks again with the next one.
      document.documentElement.requestFullscreen({ navigationUI: 'hide' }).catch(() => {
        hasAsked = false;
      });
    }
  },
};
