import type { Unsubscribe } from '#/platform/subscription';
import type { PlayerCommand, PlayerEngine, PlayerEngineState } from '#/playback/engineTypes';

/** The engine as the screen's pieces get it: their commands pass the screen first. One object for the screen's life. */
export interface Playback extends Omit<PlayerEngine, 'send' | 'view'> {
  sendCommand(command: PlayerCommand): void;
  onSeek(listener: (seek: { exact?: boolean }) => void): Unsubscribe;
}

/** Where another source goes on. One that is left before it has got there hands on the place that it was given. */
export function positionToCarry({ store }: Pick<Playback, 'store'>, resumeTime = 0): number {
  const { time, resuming, isLive } = store.getState();
  // The time of a live stream only says for how long it was watched.
  if (isLive) return 0;
  return resuming || time <= 0 ? resumeTime : time;
}

/**
 * Where the playing file itself is, or will go on. A place behind the end of a shorter one counts for other sources alone:
 * to a media server it would be the end of its file.
 */
export function positionInFile(playback: Pick<Playback, 'store'>, resumeTime?: number): number {
  const { time, duration } = playback.store.getState();
  const position = positionToCarry(playback, resumeTime);
  return duration > 0 && position > duration ? time : position;
}

/** How far the viewer can go. Of a film that states no length, only what has come in is sure to be there. */
export const reachOf = ({ duration, loaded, time, bufferedTime }: PlayerEngineState): number =>
  duration > 0 || !loaded ? duration : Math.max(time, bufferedTime - 1);
