import { bufferedUntil } from './bufferedUntil';

const CHECK_MS = 1000;
const TIMEOUT_MS = 4000;

interface DecodingInfo {
  /** Chromium and Safari. */
  webkitVideoDecodedByteCount?: number;
  /** Firefox. */
  mozDecodedFrames?: number;
}

const decodedBy = ({ webkitVideoDecodedByteCount, mozDecodedFrames }: HTMLMediaElement & DecodingInfo) =>
  webkitVideoDecodedByteCount ?? mozDecodedFrames;

/**
 * Calls `seekAgain` for a seek that does not end although its media is there. WebKitGTK loses some that come while it
 * begins with fed media, and would wait for ever. A slow computer may take many seconds to decode what lies before the
 * wanted picture, and would begin that anew.
 */
export function watchLostSeeks(element: HTMLMediaElement, signal: AbortSignal, seekAgain: () => void): void {
  let clock: ReturnType<typeof setInterval> | undefined;
  let timeoutMs = TIMEOUT_MS;
  const stop = () => clearInterval(clock);
  const on = (name: string, listener: () => void) => element.addEventListener(name, listener, { signal });

  on('seeking', () => {
    stop();
    let readyMs = 0;
    let decoded = decodedBy(element);
    clock = setInterval(() => {
      const { buffered, currentTime, seeking } = element;
      if (!seeking) return stop();
      const hasMedia = element.src.startsWith('blob:') && bufferedUntil(buffered, currentTime, false) > currentTime + 1;
      const decodedBefore = decoded;
      decoded = decodedBy(element);
      readyMs = hasMedia && decoded === decodedBefore ? readyMs + CHECK_MS : 0;
      if (readyMs < timeoutMs) return;
      // Not every browser tells what it decodes.
      timeoutMs *= 2;
      seekAgain();
    }, CHECK_MS);
  });
  on('seeked', () => {
    timeoutMs = TIMEOUT_MS;
  });
  signal.addEventListener('abort', stop);
}
