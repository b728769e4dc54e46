import { bufferedUntil } from './bufferedUntil';

const CHECK_MS = 1000;
/** A slow computer may take seconds to decode what lies before the wanted picture. */
const PATIENCE_MS = 4000;

/**
 * Calls `seekAgain` for a seek that does not end although its media is there. WebKitGTK loses some that come while it
 * begins with fed media, and would wait for ever.
 */
export function watchLostSeeks(element: HTMLMediaElement, signal: AbortSignal, seekAgain: () => void): void {
  let clock: ReturnType<typeof setInterval> | undefined;
  let patienceMs = PATIENCE_MS;
  const stop = () => clearInterval(clock);
  const on = (name: string, listener: () => void) => element.addEventListener(name, listener, { signal });

  on('seeking', () => {
    stop();
    let readyMs = 0;
    clock = setInterval(() => {
      const { buffered, currentTime, seeking } = element;
      if (!seeking) return stop();
      const hasMedia = element.src.startsWith('blob:') && bufferedUntil(buffered, currentTime, false) > currentTime + 1;
      readyMs = hasMedia ? readyMs + CHECK_MS : 0;
      if (readyMs < patienceMs) return;
      // Each one begins the work anew.
      patienceMs *= 2;
      seekAgain();
    }, CHECK_MS);
  });
  on('seeked', () => {
    patienceMs = PATIENCE_MS;
  });
  signal.addEventListener('abort', stop);
}
