import { hasFinePointer } from '../input/pointer';
import type { NativeModules } from './nativeModules';

type SystemUi = NonNullable<NativeModules['KinzoSystemUi']>;

// Every film fills the screen, until its viewer takes it back into the window. That holds until the player closes.

let isWanted = false;
let isInWindow = false;
/** Aborted when the player closes: that it leaves the full screen then does not count as its viewer's wish. */
let ends = new AbortController();

/** Also between two episodes, when there is no film yet. */
export const isPlayerImmersive = (): boolean => isWanted;

/** A browser gives the full screen only for a press: the next one brings back what was refused or left. */
function enter(): void {
  if (!isWanted || isInWindow || document.fullscreenElement) return;
  const { signal } = ends;
  document.documentElement.requestFullscreen({ navigationUI: 'hide' }).then(
    () => document.addEventListener('fullscreenchange', onChange, { signal }),
    () => {},
  );
}

/**
 * Escape, too, leaves it, and no page hears that key. A finger leaves it by the swipe that only shows a phone's bars, and
 * whoever goes to another tab, which takes the focus first, does not think of the film's size.
 */
function onChange(): void {
  if (!document.fullscreenElement && hasFinePointer() && document.hasFocus()) isInWindow = true;
}

/** Controls keep their clicks to themselves, so this hears of them first. The one that closes the player has its turn before. */
const onClick = () => setTimeout(enter);

/** Full screen, where a phone would hide its bars. */
export const systemUi: SystemUi = {
  setPlayerImmersive(on) {
    if (on === isWanted) return;
    isWanted = on;
    isInWindow = false;
    ends.abort();
    ends = new AbortController();
    if (on) {
      addEventListener('click', onClick, { capture: true, signal: ends.signal });
      enter();
    } else if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
  },
  toggleFullScreen() {
    isInWindow = document.fullscreenElement !== null;
    if (isInWindow) document.exitFullscreen().catch(() => {});
    else enter();
  },
};
