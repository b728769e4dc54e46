/** Feeds one kind of source into the video element and applies the requested tracks. */
export interface SourceAdapter {
  /** Seconds from the film's start. */
  seek(time: number): void;
  seekToLive(): void;
  /** The props for audio, text or their timing may have changed. */
  applyTracks(): void;
  /** The element is free for another adapter once the result has settled. */
  close(): unknown;
}
