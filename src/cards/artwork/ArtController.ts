import type { Unsubscribe } from '#/platform/subscription';

/** How long one URL may take before the next is tried. The time is extended while images arrive slowly. */
export const ART_LOAD_TIMEOUT_MS = 12_000;
/** Delay before the whole list is retried after its last URL failed. */
export const ART_RETRY_MS = 5000;
/** Delay before a retry once the network returns, since it is rarely usable at once. */
export const ART_NETWORK_SETTLE_MS = 1500;

type Timer = ReturnType<typeof setTimeout>;

export interface ArtEnvironment {
  setTimeout(run: () => void, ms: number): Timer;
  clearTimeout(timer: Timer): void;
  arePicturesLoading(): boolean;
  onNetworkReturn(run: () => void): Unsubscribe;
  /** Called when the app returns to the foreground or the user opens another screen. */
  onForeground(run: () => void): Unsubscribe;
}

interface ArtSnapshot {
  uri: string | undefined;
  /** Every URL failed. False for an empty list. */
  failed: boolean;
}

/**
 * Picks the first URL that loads from a list of candidates for one image. Once all have failed, the whole list is
 * retried: once after `ART_RETRY_MS`, once when the network returns, and on each `onForeground` event.
 */
export class ArtController {
  private candidates: readonly string[] = [];
  private key = '';
  private index = 0;
  private failed = false;
  private loaded = false;
  private retried = false;
  private netRetried = false;
  /** Incremented with each new list, so that timers and events of an older one are ignored. */
  private gen = 0;
  private disposed = false;
  private loadTimer: Timer | undefined;
  private retryTimer: Timer | undefined;
  private netTimer: Timer | undefined;
  private unsubNet: Unsubscribe | undefined;
  private unsubFg: Unsubscribe | undefined;

  constructor(
    private readonly env: ArtEnvironment,
    private readonly onChange: () => void,
    private readonly loadTimeoutMs = ART_LOAD_TIMEOUT_MS,
  ) {}

  /** Starts with the first URL of a new list. Does nothing and returns false if the list is unchanged. */
  setCandidates(list: readonly (string | null | undefined)[]): boolean {
    const candidates = [...new Set(list.filter((address): address is string => !!address))];
    const key = candidates.join('\n');
    if (key === this.key && !this.disposed) return false;
    this.cancelEverything();
    this.gen++;
    this.disposed = false;
    this.candidates = candidates;
    this.key = key;
    this.retried = false;
    this.netRetried = false;
    this.begin();
    return true;
  }

  snapshot(): ArtSnapshot {
    const failed = this.failed && this.candidates.length > 0;
    return { uri: failed ? undefined : this.candidates[this.index], failed };
  }

  /** Called when the view is far off screen or hidden, and so defers the request. Stops the load timeout. */
  handleWaiting(): void {
    this.stopLoadTimer();
  }

  handleRequest(): void {
    if (!this.failed && !this.loaded && !this.disposed) this.armLoadTimer();
  }

  handleLoad(): void {
    if (this.failed || this.disposed) return;
    this.loaded = true;
    this.stopLoadTimer();
    this.unsubFg?.();
    this.unsubFg = undefined;
  }

  /** Errors after a successful load are ignored, so a visible image stays. */
  handleError(): void {
    if (this.failed || this.loaded || this.disposed || this.candidates.length === 0) return;
    this.stopLoadTimer();
    if (this.index + 1 < this.candidates.length) {
      this.index++;
      this.armLoadTimer();
    } else {
      this.failed = true;
      this.armRetries();
    }
    this.onChange();
  }

  dispose(): void {
    this.disposed = true;
    this.gen++;
    this.cancelEverything();
  }

  private begin(): void {
    this.index = 0;
    this.failed = false;
    this.loaded = false;
    this.armLoadTimer();
  }

  private restart(): void {
    this.stopRetryTimer();
    this.stopNetTimer();
    if (this.netRetried) this.endNetworkWatch();
    this.begin();
    this.onChange();
  }

  private armLoadTimer(): void {
    this.stopLoadTimer();
    if (this.candidates.length === 0) return;
    this.loadTimer = this.after(this.loadTimeoutMs, () => {
      this.loadTimer = undefined;
      // Waits longer while images arrive slowly: a second request would only slow down a slow connection or host.
      if (this.env.arePicturesLoading()) this.armLoadTimer();
      else this.handleError();
    });
  }

  private armRetries(): void {
    const { gen } = this;
    if (!this.retried) {
      this.stopRetryTimer();
      this.retryTimer = this.after(ART_RETRY_MS, () => {
        this.retryTimer = undefined;
        if (!this.failed || this.retried) return;
        this.retried = true;
        this.restart();
      });
    }
    if (!this.netRetried) this.unsubNet ??= this.env.onNetworkReturn(() => this.onNetwork(gen));
    this.unsubFg ??= this.env.onForeground(() => {
      if (gen === this.gen && this.failed) this.restart();
    });
  }

  private onNetwork(gen: number): void {
    if (gen !== this.gen || !this.failed || this.netRetried || this.netTimer !== undefined) return;
    this.netTimer = this.after(ART_NETWORK_SETTLE_MS, () => {
      this.netTimer = undefined;
      if (!this.failed || this.netRetried) return;
      this.netRetried = true;
      this.restart();
    });
  }

  /** Like `setTimeout`, but does nothing if the list has changed by then. */
  private after(ms: number, run: () => void): Timer {
    const { gen } = this;
    return this.env.setTimeout(() => {
      if (gen === this.gen) run();
    }, ms);
  }

  private stopLoadTimer(): void {
    if (this.loadTimer !== undefined) this.env.clearTimeout(this.loadTimer);
    this.loadTimer = undefined;
  }

  private stopRetryTimer(): void {
    if (this.retryTimer !== undefined) this.env.clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
  }

  private stopNetTimer(): void {
    if (this.netTimer !== undefined) this.env.clearTimeout(this.netTimer);
    this.netTimer = undefined;
  }

  private endNetworkWatch(): void {
    this.unsubNet?.();
    this.unsubNet = undefined;
  }

  private cancelEverything(): void {
    this.stopLoadTimer();
    this.stopRetryTimer();
    this.stopNetTimer();
    this.endNetworkWatch();
    this.unsubFg?.();
    this.unsubFg = undefined;
  }
}
