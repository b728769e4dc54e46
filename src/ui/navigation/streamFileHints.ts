/** Details of a stream's file from its add-on, used to find matching subtitles. */
export interface StreamFileHints {
  filename?: string;
  /** Bytes. */
  videoSize?: number;
  /** 16 hexadecimal digits in lower case. */
  videoHash?: string;
}
