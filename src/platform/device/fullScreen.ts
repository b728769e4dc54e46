import { hasFinePointer } from '../input/pointer';
import type { NativeModules } from './nativeModules';

type SystemUi = NonNullable<NativeModules['KinzoSystemUi']>;

let isWanted = false;
/** Whoever has left the full screen by its key watches on in the window, the next film too, until the key brings it back. */
let staysInWindow = false;
/** What the app itself asked for, when a film ended, is no wish of the viewer. */
let isEnding = false;

/** Also between two episodes, when there is no film yet. */
export const isPlayerImmersive = (): boolean => isWanted;

/** Refused without a recent press. */
const enter = () => document.documentElement.requestFullscreen({ navigationUI: 'hide' }).catch(() => {});

/** A browser gives the full screen only for a press: the next one brings back what was refused or left. */
function enterAgain(): void {
  if (isWanted && !staysInWindow && !document.fullscreenElement) void enter();
}

/**
 * Escape, too, leaves it, and no page hears that key. A finger leaves it by the swipe that only shows a phone's bars, and
 * whoever goes to another tab, which takes the focus first, does not think of the film's size.
 */
function onChange(): void {
  if (!document.fullscreenElement && !isEnding && hasFinePointer() && document.hasFocus()) staysInWindow = true;
  isEnding = false;
}

/** Controls keep their clicks to themselves, so this hears of them first. The one that closes the player has its turn before. */
const onClick = () => setTimeout(enterAgain);

/** Full screen, where a phone would hide its bars. */
export const systemUi: SystemUi = {
  setPlayerImmersive(on) {
    if (on === isWanted) return;
    isWanted = on;
    if (on) {
      addEventListener('click', onClick, true);
      document.addEventListener('fullscreenchange', onChange);
      enterAgain();
    } else {
      removeEventListener('click', onClick, true);
      document.removeEventListener('fullscreenchange', onChange);
      isEnding = document.fullscreenElement !== null;
      if (isEnding) document.exitFullscreen().catch(() => {});
    }
  },
  toggleFullScreen() {
    staysInWindow = document.fullscreenElement !== null;
    if (staysInWindow) document.exitFullscreen().catch(() => {});
    else void enter();
  },
};
