/** The sources that failed, one after the other, before the one now playing or asked for. */
export interface FailedSources {
  /** Every address once, in the order of failure. */
  urls: string[];
  /** Of those that had an info hash: the hash and the file index. */
  keys: string[];
  /** What the viewer was told about the latest failure. */
  reason?: string;
  /** How the first failure was reported. */
  firstType?: string;
  /** The viewer is choosing from the list that marks the dead link. */
  viaDeadLinkList?: boolean;
}
