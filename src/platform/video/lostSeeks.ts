import { bufferedUntil } from './bufferedUntil';

const CHECK_MS = 1000;
const TIMEOUT_MS = 4000;

interface DecodingInfo {
  /** In Chromium. */
  webkitVideoDecodedByteCount?: number;
  /** In Firefox. */
  mozDecodedFrames?: number;
}

const decodedBy = ({ webkitVideoDecodedByteCount, mozDecodedFrames }: HTMLMediaElement & DecodingInfo) =>
  webkitVideoDecodedByteCount ?? mozDecodedFrames;

/**
 * Calls `seekAgain` for a seek that doesn't end although its media is buffered. WebKitGTK loses some seeks while it
 * starts to play a `MediaSource`, and would wait forever. A seek that is still decoding isn't repeated: a slow computer
 * may need many seconds for it, and would have to start over.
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
      // Some browsers don't report what they decode, so the seek may only be slow. Each attempt gets more time.
      timeoutMs *= 2;
      seekAgain();
    }, CHECK_MS);
  });
  on('seeked', () => {
    timeoutMs = TIMEOUT_MS;
  });
  signal.addEventListener('abort', stop);
}
