import type { Unsubscribe } from '../subscription';
import type { ScreenVisibility } from '../views/navigation/screenVisibility';

interface LoadOptions {
  /** For a second request of a URL that a view loads anyway. */
  isExtra?: boolean;
  onRequest?(): void;
  /** Called when the request has to wait until the screen is visible. */
  onWaiting?(): void;
}

/** After this time, the picture's host counts as unresponsive. */
const TIMEOUT_MS = 60_000;
/**
 * After this time without data from any host, extra requests end: `ArtController` is about to retry the silent pictures,
 * and the browser would join the retries to running requests.
 */
const EXTRA_TIMEOUT_MS = 16_000;

/** Requested pictures that have not loaded yet, with the time of the request. */
const loading = new Map<HTMLImageElement, number>();
/** For each extra request among them, a function that ends it. */
const extras = new Set<() => void>();

/** Whether any picture is partly loaded. If so, pictures without any data may just be waiting for a slow connection. */
export const arePicturesLoading = (): boolean =>
  [...loading].some(([{ naturalWidth }, askedAt]) => naturalWidth > 0 && performance.now() - askedAt < TIMEOUT_MS);

/** Ends all at once, since other pictures begin to load as soon as the first one ends. */
function endSilentExtras(): void {
  if (!arePicturesLoading()) for (const end of extras) end();
}

/**
 * Loads a picture while its screen is visible, until the returned function is called. The browser would otherwise go on
 * loading pictures of hidden or removed views, which takes bandwidth from the visible ones.
 */
export function loadWhileVisible(
  picture: HTMLImageElement,
  address: string,
  visibility: ScreenVisibility,
  { isExtra, onRequest, onWaiting }: LoadOptions = {},
): Unsubscribe {
  let stopWatching: Unsubscribe = () => {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  const giveUp = () => {
    clearTimeout(timer);
    extras.delete(pause);
    if (!picture.complete) picture.removeAttribute('src');
    loading.delete(picture);
  };
  const wait = () => {
    stopWatching();
    stopWatching = visibility.onShown(() => !visibility.isHidden() && request());
    onWaiting?.();
  };
  const pause = () => {
    giveUp();
    wait();
  };
  const request = () => {
    stopWatching();
    stopWatching = visibility.onHidden(pause);
    loading.set(picture, performance.now());
    picture.src = address;
    if (isExtra) {
      extras.add(pause);
      timer = setTimeout(endSilentExtras, EXTRA_TIMEOUT_MS);
    }
    onRequest?.();
  };
  const settle = () => {
    stopWatching();
    giveUp();
  };
  picture.addEventListener('load', settle);
  picture.addEventListener('error', settle);
  if (visibility.isHidden()) wait();
  else request();
  return settle;
}
