/** What a stream's own hints say about its file: enough to find subtitles that were made for it. */
export interface StreamFileHints {
  filename?: string;
  /** Bytes. */
  videoSize?: number;
  /** 16 hexadecimal digits in lower case. */
  videoHash?: string;
}
