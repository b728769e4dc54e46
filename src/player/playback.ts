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

/** The position, or where the film will resume. */
function positionOrResume({ time, resuming, isLive }: PlayerEngineState, resumeTime: number): number {
  // A live stream's `time` is only how long it was watched.
  if (isLive) return 0;
  return resuming || time <= 0 ? resumeTime : time;
}

/** Position at which another source resumes. After a clip, the one at which the film would have played. */
export function positionForNextSource({ store }: Pick<Playback, 'store'>, resumeTime = 0): number {
  const state = store.getState();
  return state.isClip ? (state.source.startPositionSeconds ?? resumeTime) : positionOrResume(state, resumeTime);
}

/**
 * Position in the playing file, or where it will resume. Ignores a resume position beyond the file's end, since a media
 * server would count the title as finished.
 */
export function positionInFile({ store }: Pick<Playback, 'store'>, resumeTime = 0): number {
  const state = store.getState();
  const position = positionOrResume(state, resumeTime);
  return state.duration > 0 && position > state.duration ? state.time : position;
}

/** The furthest position to seek to. Without a known duration, only the buffered part is certain to exist. */
export const seekableEnd = ({ duration, loaded, time, bufferedTime }: PlayerEngineState): number =>
  duration > 0 || !loaded ? duration : Math.max(time, bufferedTime - 1);
