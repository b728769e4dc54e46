/** Sources that failed before the one now playing or requested. */
export interface FailedSources {
  /** Unique URLs in order of failure. */
  urls: string[];
  /** Info hash and file index of each failed torrent. */
  keys: string[];
  /** The message shown for the latest failure. */
  reason?: string;
  /** The first failure's type, for reports. */
  firstType?: string;
  /** The user is choosing from the list in which dead links are marked. */
  viaDeadLinkList?: boolean;
}
