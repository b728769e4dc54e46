const NO_DATA_WINDOW_MS = 30_000;

/** A source that is silent for half a minute will never start. Time without a network does not count. */
export class StartupNoDataWatch {
  private wasOffline = false;

  constructor(private silentSince: number) {}

  onData(now: number): void {
    this.silentSince = now;
  }

  check(now: number, online: boolean): 'dead' | 'wait' {
    if (!online || this.wasOffline) this.silentSince = now;
    this.wasOffline = !online;
    return now - this.silentSince >= NO_DATA_WINDOW_MS ? 'dead' : 'wait';
  }
}
