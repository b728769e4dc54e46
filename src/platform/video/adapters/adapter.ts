import type { PlaybackFault } from '../playbackChecks';

/** Plays one kind of source in the video element, with the requested tracks. */
export interface SourceAdapter {
  /** `time` is in seconds from the film's start. */
  seek(time: number): void;
  seekToLive(): void;
  /** Called when the props for audio, text or their timing may have changed. */
  applyTracks(): void;
  /** Tries another way of playing, or reports a failure. Ignores the fault "silent" if the film has no sound track. */
  recover(fault: PlaybackFault): void;
  /** Stops playback. If this returns a promise, another adapter must not use the element before it settles. */
  close(): unknown;
}
