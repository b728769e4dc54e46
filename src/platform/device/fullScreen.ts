import { hasFinePointer } from '../input/pointer';
import type { NativeModules } from './nativeModules';

type SystemUi = NonNullable<NativeModules['KinzoSystemUi']>;

// The player opens in full screen. Clicks restore full screen, unless the user has chosen to leave it. The next episode
// then stays in the window, too.

let isWanted = false;
let isInWindow = false;
/** Time of the last click that restored full screen. */
let restoredAt = 0;
/** When full screen last ended. */
let leftAt = 0;
let visibilityChangedAt = Number.NEGATIVE_INFINITY;
/** Aborted when the player closes, so that leaving full screen then doesn't count as the user's choice. */
let ends = new AbortController();

/** Whether the player is open, including between two episodes. */
export const isPlayerImmersive = (): boolean => isWanted;

/** Browsers allow full screen only after a user action. If the request is refused, the next click tries again. */
function enter(): void {
  if (!isWanted || isInWindow || document.fullscreenElement) return;
  const { signal } = ends;
  document.documentElement.requestFullscreen({ navigationUI: 'hide' }).then(
    () => document.addEventListener('fullscreenchange', onChange, { signal }),
    () => {},
  );
}

/** A tab switch ends full screen just before it hides the tab, but the event may wait until the tab is shown again. */
function isTabSwitch(): boolean {
  const ms = leftAt - visibilityChangedAt;
  return ms > -100 && ms < 1000;
}

/**
 * Detects that the user has chosen to leave full screen, for example with Escape, for which there is no key event. Two
 * other causes don't count: switching tabs, and on a phone the swipe that shows the system bars.
 */
function onChange(): void {
  if (document.fullscreenElement || !hasFinePointer() || !document.hasFocus()) return;
  leftAt = performance.now();
  if (!isTabSwitch()) isInWindow = true;
}

function onVisibilityChange(): void {
  visibilityChangedAt = performance.now();
  if (isTabSwitch()) isInWindow = false;
}

/**
 * Registered for the capture phase, since controls stop the propagation of clicks. The timeout lets a click that closes
 * the player take effect first.
 */
function onClick({ timeStamp }: MouseEvent): void {
  if (!isInWindow && !document.fullscreenElement) restoredAt = timeStamp;
  setTimeout(enter);
}

/** During playback a phone hides its system bars. A browser enters full screen instead. */
export const systemUi: SystemUi = {
  setPlayerImmersive(on, isNextEpisode = false) {
    if (on === isWanted) return;
    isWanted = on;
    if (on && !isNextEpisode) isInWindow = false;
    ends.abort();
    ends = new AbortController();
    if (on) {
      addEventListener('click', onClick, { capture: true, signal: ends.signal });
      document.addEventListener('visibilitychange', onVisibilityChange, { signal: ends.signal });
      enter();
    } else if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
  },
  toggleFullScreen(firstClickAt = Number.POSITIVE_INFINITY) {
    // The first click of a double click may have just restored full screen, which the second one must not undo.
    if (restoredAt >= firstClickAt) return;
    isInWindow = document.fullscreenElement !== null;
    if (isInWindow) document.exitFullscreen().catch(() => {});
    else enter();
  },
};
