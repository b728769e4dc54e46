import { bufferedUntil } from './bufferedUntil';

const CHECK_MS = 2000;
/** A film that plays moves at least this far between two checks. */
const MIN_STEP_S = 0.1;

/**
 * Calls `playAgain` while the film stands still although it is buffered. WebKitGTK often doesn't continue after a seek
 * in a file that it is still loading. Pausing and playing again helps, while another seek may not.
 */
export function watchStuckPlayback(element: HTMLMediaElement, signal: AbortSignal, playAgain: () => void): void {
  // In Chromium and Firefox, a film that stands still has another reason.
  if ('webkitVideoDecodedByteCount' in element || 'mozDecodedFrames' in element) return;
  let position = 0;
  const clock = setInterval(() => {
    const { buffered, currentTime, paused, seeking } = element;
    const hasMoved = Math.abs(currentTime - position) > MIN_STEP_S;
    position = currentTime;
    if (hasMoved || paused || seeking) return;
    if (bufferedUntil(buffered, currentTime, false) > currentTime + 1) playAgain();
  }, CHECK_MS);
  signal.addEventListener('abort', () => clearInterval(clock));
}
