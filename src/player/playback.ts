import type { Unsubscribe } from '#/platform/subscription';
import type { PlayerCommand, PlayerEngine, PlayerEngineState } from '#/playback/engineTypes';

/**
 * The player engine as the player screen's components see it. They call `sendCommand` instead of the engine's `send`,
 * so that `onSeek` listeners are notified of seeks. Stays the same object while the screen is open.
 */
export interface Playback extends Omit<PlayerEngine, 'send' | 'view'> {
  sendCommand(command: PlayerCommand): void;
  onSeek(listener: (seek: { exact?: boolean }) => void): Unsubscribe;
}

/** Position at which another source resumes. If the current one is still resuming, its own resume position. */
export function positionForNextSource({ store }: Pick<Playback, 'store'>, resumeTime = 0): number {
  const { time, resuming, isLive } = store.getState();
  // A live stream's `time` is only how long it was watched.
  if (isLive) return 0;
  return resuming || time <= 0 ? resumeTime : time;
}

/**
 * Position in the playing file, or where it will resume. Ignores a resume position beyond the file's end, since a media
 * server would count the title as finished.
 */
export function positionInFile(playback: Pick<Playback, 'store'>, resumeTime?: number): number {
  const { time, duration } = playback.store.getState();
  const position = positionForNextSource(playback, resumeTime);
  return duration > 0 && position > duration ? time : position;
}

/** The furthest position to seek to. Without a known duration, only the buffered part is certain to exist. */
export const seekableEnd = ({ duration, loaded, time, bufferedTime }: PlayerEngineState): number =>
  duration > 0 || !loaded ? duration : Math.max(time, bufferedTime - 1);
