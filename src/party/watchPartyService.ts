export interface WatchPartyService {
  /** Outside a party, a connection that is down stays down while something plays. */
  setPlaybackActive(active: boolean): void;
}

export const watchPartyService: WatchPartyService = {
  setPlaybackActive() {},
};
