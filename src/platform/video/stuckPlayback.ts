import { bufferedUntil } from './bufferedUntil';

const CHECK_MS = 2000;
/** A film that stands still moves no further than this between two checks. */
const STANDS_STILL_S = 0.1;
/**
 * A film that has played on moves further than this. After pausing and playing again, it often moves by up to 0.2
 * seconds and stands still again.
 */
const PLAYS_ON_S = 0.5;
/**
 * On a slow line, WebKitGTK waits with up to 7 seconds of media, whatever their size. If it is made to play on, the
 * film stutters from then on, as WebKitGTK doesn't wait again.
 */
const MIN_AHEAD_S = 10;

/**
 * Calls `playAgain` while the film stands still after a seek although it is buffered. WebKitGTK often doesn't continue
 * after a seek in a file that it is still loading. Pausing and playing again helps, while another seek may not.
 */
export function watchStuckPlayback(element: HTMLMediaElement, signal: AbortSignal, playAgain: () => void): void {
  // In Chromium and Firefox, a film that stands still has another reason.
  if ('webkitVideoDecodedByteCount' in element || 'mozDecodedFrames' in element) return;
  let clock: ReturnType<typeof setInterval> | undefined;
  const stop = () => clearInterval(clock);
  const onSeeking = () => {
    stop();
    /** Where the film was at the last check. null if it was paused. */
    let position: number | null = null;
    clock = setInterval(() => {
      const { buffered, currentTime, paused, seeking } = element;
      const before = position;
      position = paused || seeking ? null : currentTime;
      if (position === null || before === null) return;
      const step = Math.abs(position - before);
      // Once the film has played on, it only stops to wait for media. `buffered` may still show enough, since WebKitGTK
      // estimates it from the file's average bit rate.
      if (step > PLAYS_ON_S) return stop();
      if (step <= STANDS_STILL_S && bufferedUntil(buffered, position, false) > position + MIN_AHEAD_S) playAgain();
    }, CHECK_MS);
  };
  element.addEventListener('seeking', onSeeking, { signal });
  signal.addEventListener('abort', stop);
}
