import type { PlaybackFault } from '../playbackChecks';

/** Plays one kind of source in the video element, with the requested tracks. */
export interface SourceAdapter {
  /** `time` is in seconds from the film's start. */
  seek(time: number): void;
  seekToLive(): void;
  /** Called when the props for audio, text or their timing may have changed. */
  applyTracks(): void;
  /** Tries another way of playing after a fault, or reports a failure. A film without a sound track may be silent. */
  recover(fault: PlaybackFault): void;
  /** Once the result has settled, another adapter may use the element. */
  close(): unknown;
}
