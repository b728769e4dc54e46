import type { Unsubscribe } from '#/platform/subscription';

/** How long a picture may take before the next address is tried, unless it or others are on their way. */
export const ART_LOAD_TIMEOUT_MS = 12_000;
/** How long after the last address failed all are tried once more. */
export const ART_RETRY_MS = 5000;
/** A connection that has just come back is rarely ready at once. */
export const ART_NETWORK_SETTLE_MS = 1500;

type Timer = ReturnType<typeof setTimeout>;

export interface ArtEnvironment {
  setTimeout(run: () => void, ms: number): Timer;
  clearTimeout(timer: Timer): void;
  /** Whether any picture has come in part. */
  arePicturesLoading(): boolean;
  onNetworkReturn(run: () => void): Unsubscribe;
  /** The user came back to the app, or moved on within it. */
  onForeground(run: () => void): Unsubscribe;
}

interface ArtSnapshot {
  /** The address to show now. */
  uri: string | undefined;
  /** There were addresses, and none of them works. */
  failed: boolean;
}

/**
 * Finds the address that works among those given for one picture. Once all have failed, the whole list is tried again:
 * once after a while, once when the connection returns, and each time the user comes back or moves on.
 */
export class ArtController {
  private candidates: readonly string[] = [];
  private key = '';
  private index = 0;
  private failed = false;
  private loaded = false;
  private retried = false;
  private netRetried = false;
  /** Timers and signals of an older list find another number here and do nothing. */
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

  /** False when the list is the one that is being shown already: views hand it over each time they are drawn. */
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

  /** The view has not asked for the picture yet: it is far from the window. No time runs until it does. */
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

  /** A picture that has been shown stays, whatever is reported later. */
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
      // A slow line is no failure, and a second address would only make it slower.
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

  /** Runs it unless another list has come by then. */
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
