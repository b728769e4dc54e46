import type { PlaybackFault } from '../playbackChecks';

/** Feeds one kind of source into the video element and applies the requested tracks. */
export interface SourceAdapter {
  /** Seconds from the film's start. */
  seek(time: number): void;
  seekToLive(): void;
  /** The props for audio, text or their timing may have changed. */
  applyTracks(): void;
  /** Plays on in another way, or gives the source up. A film may be silent by rights. */
  recover(fault: PlaybackFault): void;
  /** The element is free for another adapter once the result has settled. */
  close(): unknown;
}
