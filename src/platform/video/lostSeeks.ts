import { bufferedUntil } from './bufferedUntil';

const CHECK_MS = 1000;
const TIMEOUT_MS = 4000;
/** A film that plays moves at least this far between two checks. */
const MIN_STEP_S = 0.1;

interface DecodingInfo {
  /** In Chromium. */
  webkitVideoDecodedByteCount?: number;
  /** In Firefox. */
  mozDecodedFrames?: number;
}

const decodedBy = ({ webkitVideoDecodedByteCount, mozDecodedFrames }: HTMLMediaElement & DecodingInfo) =>
  webkitVideoDecodedByteCount ?? mozDecodedFrames;

/**
 * Calls `seekAgain` for a seek that doesn't end although its media is buffered, or after which the film stands still.
 * WebKitGTK loses some seeks while it loads a film, and would wait forever. A seek that is still decoding isn't
 * repeated: a slow computer may need many seconds for it, and would have to start over.
 */
export function watchLostSeeks(element: HTMLMediaElement, signal: AbortSignal, seekAgain: () => void): void {
  let clock: ReturnType<typeof setInterval> | undefined;
  let timeoutMs = TIMEOUT_MS;
  const stop = () => clearInterval(clock);
  const onSeeking = () => {
    stop();
    let readyMs = 0;
    let decoded = decodedBy(element);
    let position = element.currentTime;
    clock = setInterval(() => {
      const { buffered, currentTime, seeking, paused, readyState } = element;
      const hasMoved = Math.abs(currentTime - position) > MIN_STEP_S;
      position = currentTime;
      // WebKit doesn't report what it decodes. In other browsers, a film that stands still has another reason.
      if (!seeking && (hasMoved || decoded !== undefined)) {
        timeoutMs = TIMEOUT_MS;
        return stop();
      }
      // Without a `MediaSource`, the browser itself may still be loading what it seeks.
      const isDue = seeking ? element.src.startsWith('blob:') : !paused && readyState >= element.HAVE_FUTURE_DATA;
      const hasMedia = isDue && bufferedUntil(buffered, currentTime, false) > currentTime + 1;
      const decodedBefore = decoded;
      decoded = decodedBy(element);
      readyMs = hasMedia && decoded === decodedBefore ? readyMs + CHECK_MS : 0;
      if (readyMs < timeoutMs) return;
      // Some browsers don't report what they decode, so the seek may only be slow. Each attempt gets more time.
      timeoutMs *= 2;
      seekAgain();
    }, CHECK_MS);
  };
  element.addEventListener('seeking', onSeeking, { signal });
  signal.addEventListener('abort', stop);
}
