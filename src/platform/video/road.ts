/** One way in which a source reaches the stage. The player gives its commands, and the road heeds the stage's wishes. */
export interface Road {
  /** Seconds of the film's own time. */
  seek(time: number): void;
  seekToLive(): void;
  /** The wishes for audio, text or their timing have changed. */
  tracksWished(): void;
  /** The element is free for another road once this has ended. */
  close(): unknown;
}
