import { MAX_RETRY_GAP_MS, MAX_STUCK_GAP_MS, MIN_LINK_LIFE_MS, RETRY_MS, STALLED_AFTER_MS, STUCK_MS } from './waits';

export type RecoveryReason = 'stuck_reconnect' | 'offline_wait' | 'link_refresh';
/**
 * `replaced` means that the host sent a web page in place of the film: the link has expired, or the network wants a
 * login. The watchdog ignores `other`.
 */
export type WatchdogErrorKind = 'expired' | 'connection' | 'replaced' | 'other';

export interface WatchdogSnapshot {
  /** Monotonic milliseconds. */
  now: number;
  position: number;
  started: boolean;
  live: boolean;
  /** Not paused, not failed, not at the end. */
  wantsPlayback: boolean;
  online: boolean;
  /** Position where the buffer ends. */
  buffered: number;
  /** Data is arriving. */
  receiving: boolean;
  stalled: boolean;
}

export type WatchdogAction =
  | { kind: 'none' | 'wait_offline' | 'hold' | 'refresh_link' }
  | { kind: 'reconnect'; reason: RecoveryReason; attempt: number }
  | { kind: 'recovered' | 'give_up'; reason: RecoveryReason };

/** Smaller changes of the position or the buffer don't count as progress. */
const STEP_S = 0.5;
/** Above any playback rate. If the position advances faster, that is a seek and doesn't prove that the film plays. */
const MAX_RATE = 4;
const MAX_STEP_S = 5;
const ENOUGH_AHEAD_S = 2;
export const END_GRACE_S = 10;

const NONE: WatchdogAction = { kind: 'none' };
/**
 * Only an expired film link without a replacement is given up. Broken connections are retried for as long as the player
 * is open.
 */
const GIVE_UP: WatchdogAction = { kind: 'give_up', reason: 'link_refresh' };

/**
 * State of the video view:
 * - `running`: plays, or was reopened by a retry.
 * - `failedOffline`: failed while the device was offline. Reopened as soon as it is online.
 * - `refused`: failed while online. Reopened when the next retry is due.
 * - `reopened`: reopened because the network came back or changed. Ignores further network changes until the film
 *   plays.
 * - `givenUp`: no link is left. If the film plays anyway, monitoring resumes.
 */
type ViewState = 'running' | 'failedOffline' | 'refused' | 'reopened' | 'givenUp';

/** Detects a stalled film and decides what to try next. Needs one instance per source and regular calls of `tick`. */
export class PlaybackWatchdog {
  private view: ViewState = 'running';
  /** Whether `lastPos` is valid. False until the film has started. */
  private hasBaseline = false;
  private lastPos = 0;
  private lastLookAt = 0;
  private lastBuffered = 0;
  /** Time of the last playback progress, buffer growth, data or retry. */
  private lastAdvanceAt = 0;
  private lastMoveAt = 0;
  private tries = 0;
  private isReplaced = false;
  /** When the old URL was last reopened for lack of a fresh link. */
  private lastRenewalAt = Number.NEGATIVE_INFINITY;
  /** Reason for the current recovery, null once the film plays. */
  private pending: RecoveryReason | null = null;

  /** Called when a seek is requested, so that the jump to `position` doesn't count as playback progress. */
  onJump(position: number): void {
    this.lastPos = position;
  }

  /** Called when the view reports a seek. */
  onSeek(now: number, position: number): void {
    this.takeBaseline(now, position, position);
    this.hasBaseline = true;
  }

  tick(snapshot: WatchdogSnapshot): WatchdogAction {
    const { now, position, buffered, started, online } = snapshot;
    const farthest = this.lastPos + MAX_STEP_S + ((now - this.lastLookAt) / 1000) * MAX_RATE;
    this.lastLookAt = now;
    if (!started || !this.hasBaseline) {
      this.takeBaseline(now, position, buffered);
      this.hasBaseline = started;
      return NONE;
    }
    if (position > farthest) this.lastPos = position;
    if (position > this.lastPos + STEP_S) return this.moved(snapshot);
    if (buffered > this.lastBuffered + STEP_S || snapshot.receiving) this.lastAdvanceAt = now;
    if (Math.abs(buffered - this.lastBuffered) > STEP_S) this.lastBuffered = buffered;
    if (position < this.lastPos - STEP_S) this.lastPos = position;
    if (this.view === 'givenUp') return NONE;
    if (!online || !snapshot.wantsPlayback) this.lastAdvanceAt = now;
    if (!online) return this.waitOffline();
    return this.isOverdue(now) ? this.attempt(snapshot) : NONE;
  }

  onError(snapshot: WatchdogSnapshot, kind: WatchdogErrorKind): WatchdogAction {
    const { now, position, started, live, online } = snapshot;
    // Playback between the last tick and this error doesn't count as a recovery.
    this.lastPos = position;
    if (kind === 'other' || (!started && online)) return NONE;
    if (started && this.view === 'givenUp') return GIVE_UP;
    if (!online) {
      this.view = 'failedOffline';
      return this.waitOffline();
    }
    this.isReplaced = kind === 'replaced';
    const isRenewed = this.pending === 'link_refresh';
    if (kind === 'expired') this.pending = 'link_refresh';
    if (kind !== 'expired' || live) return this.tryAgain(snapshot);
    if (isRenewed) return this.refreshFailed(snapshot);
    this.lastAdvanceAt = now;
    return { kind: 'refresh_link' };
  }

  /** Called when the device comes online or changes its network. */
  onNetworkChange(snapshot: WatchdogSnapshot): WatchdogAction {
    if (!snapshot.online || this.view === 'reopened' || this.view === 'givenUp') return NONE;
    if (!this.starved(snapshot)) return NONE;
    this.view = 'reopened';
    this.lastAdvanceAt = snapshot.now;
    this.pending ??= 'offline_wait';
    return { kind: 'reconnect', reason: 'offline_wait', attempt: 0 };
  }

  /** Called when the viewer presses "Try now". Retries without waiting until the next retry is due. */
  retry(snapshot: WatchdogSnapshot): WatchdogAction {
    return this.pending && this.view !== 'givenUp' ? this.attempt(snapshot) : NONE;
  }

  /**
   * Gives up, or reopens a URL that may work again: that of a live channel, or of a film replaced by a login page. Any
   * other URL may itself lead to new links, such as those of an HLS playlist. If these fail too soon, it is given up.
   */
  refreshFailed({ now, live }: WatchdogSnapshot): WatchdogAction {
    if (live || this.isReplaced || now - this.lastRenewalAt > MIN_LINK_LIFE_MS) {
      this.lastRenewalAt = now;
      return this.reopen(now);
    }
    this.view = 'givenUp';
    this.pending = null;
    return GIVE_UP;
  }

  /** Whether the film should be playing but isn't. */
  still({ now, wantsPlayback, stalled }: WatchdogSnapshot): boolean {
    return this.view === 'failedOffline' || (wantsPlayback && (stalled || now - this.lastMoveAt >= STALLED_AFTER_MS));
  }

  private takeBaseline(now: number, position: number, buffered: number): void {
    this.lastPos = position;
    this.lastBuffered = buffered;
    this.lastAdvanceAt = now;
    this.lastMoveAt = now;
  }

  private moved({ now, position, buffered }: WatchdogSnapshot): WatchdogAction {
    const reason = this.pending;
    this.takeBaseline(now, position, Math.max(this.lastBuffered, buffered));
    this.view = 'running';
    this.tries = 0;
    this.pending = null;
    return reason ? { kind: 'recovered', reason } : NONE;
  }

  private isOverdue(now: number): boolean {
    const gap =
      this.view === 'refused'
        ? Math.min(RETRY_MS * this.tries, MAX_RETRY_GAP_MS)
        : Math.min(STUCK_MS * (this.tries + 1), MAX_STUCK_GAP_MS);
    return now - this.lastAdvanceAt >= gap;
  }

  private starved(snapshot: WatchdogSnapshot): boolean {
    const { started, position, buffered } = snapshot;
    return this.view === 'failedOffline' || (started && this.still(snapshot) && buffered < position + ENOUGH_AHEAD_S);
  }

  private waitOffline(): WatchdogAction {
    // The state `reopened` ignores network changes, but the film must be reopened when the network returns.
    if (this.view === 'reopened') this.view = 'running';
    this.pending ??= 'offline_wait';
    return { kind: 'wait_offline' };
  }

  private tryAgain(snapshot: WatchdogSnapshot): WatchdogAction {
    this.view = 'refused';
    return this.isOverdue(snapshot.now) ? this.attempt(snapshot) : { kind: 'hold' };
  }

  /**
   * From the second retry on, a live channel gets a fresh link, since its URL may have expired whatever error the host
   * sends.
   */
  private attempt({ now, live }: WatchdogSnapshot): WatchdogAction {
    this.view = 'running';
    this.tries += 1;
    this.lastAdvanceAt = now;
    const isAddressInDoubt = this.pending === 'link_refresh' || this.tries > 1;
    if (!this.isReplaced && !(live && isAddressInDoubt)) return this.reopen(now);
    this.pending ??= 'stuck_reconnect';
    return { kind: 'refresh_link' };
  }

  private reopen(now: number): WatchdogAction {
    this.pending ??= 'stuck_reconnect';
    this.lastAdvanceAt = now;
    return { kind: 'reconnect', reason: this.pending, attempt: this.tries };
  }
}

/** Many files are damaged in their last seconds. An error there counts as the end. */
export const errorAtEnd = (info: { started: boolean; live: boolean; duration: number; position: number }): boolean =>
  info.started && !info.live && info.duration > 0 && info.duration - info.position <= END_GRACE_S;
