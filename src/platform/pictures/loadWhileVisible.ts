import type { Unsubscribe } from '../subscription';
import type { ScreenVisibility } from '../views/navigation/screenVisibility';

interface LoadListeners {
  /** The picture is asked for. */
  onRequest?(): void;
  /** The screen was covered before the picture had come: it is asked for again when the screen can be seen. */
  onWaiting?(): void;
}

/** One that takes longer has a host that has fallen silent. */
const LONGEST_MS = 60_000;

/** Those that are asked for and not there yet, with the time of asking. */
const coming = new Map<HTMLImageElement, number>();

/** Whether any picture has come in part: the others may only wait for their turn on a slow line. */
export const arePicturesComing = (): boolean =>
  [...coming].some(([{ naturalWidth }, askedAt]) => naturalWidth > 0 && performance.now() - askedAt < LONGEST_MS);

/**
 * Loads a picture while its screen can be seen, until the answer is called. On a slow line a covered or removed one would
 * take its share of what the user waits for: the browser goes on loading whatever has an address.
 */
export function loadWhileVisible(
  picture: HTMLImageElement,
  address: string,
  visibility: ScreenVisibility,
  { onRequest, onWaiting }: LoadListeners = {},
): Unsubscribe {
  let stopWatching: Unsubscribe = () => {};
  const giveUp = () => {
    if (!picture.complete) picture.removeAttribute('src');
    coming.delete(picture);
  };
  const wait = () => {
    stopWatching();
    stopWatching = visibility.onShown(() => !visibility.isHidden() && request());
    onWaiting?.();
  };
  const request = () => {
    stopWatching();
    stopWatching = visibility.onHidden(() => {
      giveUp();
      wait();
    });
    coming.set(picture, performance.now());
    picture.src = address;
    onRequest?.();
  };
  const settle = () => {
    stopWatching();
    coming.delete(picture);
  };
  picture.addEventListener('load', settle);
  picture.addEventListener('error', settle);
  if (visibility.isHidden()) wait();
  else request();
  return () => {
    stopWatching();
    giveUp();
  };
}
