import type { Unsubscribe } from '../subscription';
import type { ScreenVisibility } from '../views/navigation/screenVisibility';

interface LoadListeners {
  onRequest?(): void;
  /** Called when the request has to wait until the screen is visible. */
  onWaiting?(): void;
}

/** After this time, the picture's host counts as unresponsive. */
const TIMEOUT_MS = 60_000;
/** If a picture took this long, its host is slow, and the next ones may follow within `NEXT_MS`. */
const SLOW_MS = 6000;
const NEXT_MS = 10_000;

/** Requested pictures that have not loaded yet, with the time of the request. */
const loading = new Map<HTMLImageElement, number>();
/** `NEXT_MS` after the last slow picture. */
let slowUntil = 0;

/** Whether pictures without any data may just be waiting for a slow connection or host. */
export const arePicturesLoading = (): boolean =>
  performance.now() < slowUntil ||
  [...loading].some(([{ naturalWidth }, askedAt]) => naturalWidth > 0 && performance.now() - askedAt < TIMEOUT_MS);

/**
 * Loads a picture while its screen is visible, until the returned function is called. The browser would otherwise go on
 * loading pictures of hidden or removed views, which takes bandwidth from the visible ones.
 */
export function loadWhileVisible(
  picture: HTMLImageElement,
  address: string,
  visibility: ScreenVisibility,
  { onRequest, onWaiting }: LoadListeners = {},
): Unsubscribe {
  let stopWatching: Unsubscribe = () => {};
  let askedAt = 0;
  const giveUp = () => {
    if (!picture.complete) picture.removeAttribute('src');
    loading.delete(picture);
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
    askedAt = performance.now();
    loading.set(picture, askedAt);
    picture.src = address;
    onRequest?.();
  };
  const settle = () => {
    stopWatching();
    loading.delete(picture);
  };
  picture.addEventListener('load', () => {
    const now = performance.now();
    if (now - askedAt > SLOW_MS) slowUntil = now + NEXT_MS;
    settle();
  });
  picture.addEventListener('error', settle);
  if (visibility.isHidden()) wait();
  else request();
  return () => {
    stopWatching();
    giveUp();
  };
}
