import { MAX_RETRY_GAP_MS, MAX_STUCK_GAP_MS, RETRY_MS, STILL_MS, STUCK_MS } from './waits';

export type RecoveryReason = 'stuck_reconnect' | 'offline_wait' | 'link_refresh';
/**
 * The link has run out, the connection has broken, or it is not the watchdog's business. A page in the film's place is
 * either of the first two: many hosts answer so, and so does a network that wants a login.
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
  /** Where the buffer ends. */
  buffered: number;
  /** Bytes are coming in. */
  receiving: boolean;
  stalled: boolean;
}

export type WatchdogAction =
  | { kind: 'none' | 'wait_offline' | 'hold' | 'refresh_link' }
  | { kind: 'reconnect'; reason: RecoveryReason; attempt: number }
  | { kind: 'recovered' | 'give_up'; reason: RecoveryReason };

/** Less than this is no movement, of the position or of the buffer. */
const STEP_S = 0.5;
/** No film plays faster. A view that goes further has jumped to its place, and may have no picture there. */
const MAX_RATE = 4;
const MAX_STEP_S = 5;
const ENOUGH_AHEAD_S = 2;
export const END_GRACE_S = 10;

const NONE: WatchdogAction = { kind: 'none' };
/** Only a film's link that can't be renewed is given up: a connection is tried again for as long as someone waits. */
const GIVE_UP: WatchdogAction = { kind: 'give_up', reason: 'link_refresh' };

/**
 * How the view stands:
 * - `running`: it plays, or has been given time to.
 * - `failedOffline`: it failed while the device was offline, and is opened again as soon as that is online.
 * - `refused`: it failed again after a try, and is opened again when the next one is due.
 * - `reopened`: the network came back or changed, and had it opened again. Until it moves, more such news change nothing.
 * - `givenUp`: no link is left. Should the film move on all the same, it is looked after again.
 */
type ViewState = 'running' | 'failedOffline' | 'refused' | 'reopened' | 'givenUp';

/** Tells a film that stands still from one that waits, and says what to try next. One for each source; no timers. */
export class PlaybackWatchdog {
  private view: ViewState = 'running';
  /** Where the film stood before it started is nothing to compare with. */
  private hasBaseline = false;
  private lastPos = 0;
  private lastLookAt = 0;
  private lastBuffered = 0;
  /** The last sign of life: movement, a growing buffer, bytes, or a try of its own. */
  private lastAdvanceAt = 0;
  private lastMoveAt = 0;
  private tries = 0;
  private isReplaced = false;
  /** Why it is intervening, until the film moves again. */
  private pending: RecoveryReason | null = null;

  /** The viewer sends the film there. A view that has failed stays where it is, and the jump is no sign of life. */
  onJump(position: number): void {
    this.lastPos = position;
  }

  /** The view goes there. */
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
    // How far the film played between the last tick and this error is no sign that it has recovered.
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

  /** The device came online, or went from one kind of network to another. */
  onNetworkChange(snapshot: WatchdogSnapshot): WatchdogAction {
    if (!snapshot.online || this.view === 'reopened' || this.view === 'givenUp') return NONE;
    if (!this.starved(snapshot)) return NONE;
    this.view = 'reopened';
    this.lastAdvanceAt = snapshot.now;
    this.pending ??= 'offline_wait';
    return { kind: 'reconnect', reason: 'offline_wait', attempt: 0 };
  }

  /** The viewer does not want to wait for the next try. */
  retry(snapshot: WatchdogSnapshot): WatchdogAction {
    return this.pending && this.view !== 'givenUp' ? this.attempt(snapshot) : NONE;
  }

  /** A channel that went off the air may come back under the same address, and a film behind a login page. */
  refreshFailed({ now, live }: WatchdogSnapshot): WatchdogAction {
    if (live || this.isReplaced) return this.reopen(now);
    this.view = 'givenUp';
    this.pending = null;
    return GIVE_UP;
  }

  /** It should be moving, and is not. */
  still({ now, wantsPlayback, stalled }: WatchdogSnapshot): boolean {
    return this.view === 'failedOffline' || (wantsPlayback && (stalled || now - this.lastMoveAt >= STILL_MS));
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
    // What the last change opened is cut off again.
    if (this.view === 'reopened') this.view = 'running';
    this.pending ??= 'offline_wait';
    return { kind: 'wait_offline' };
  }

  private tryAgain(snapshot: WatchdogSnapshot): WatchdogAction {
    this.view = 'refused';
    return this.isOverdue(snapshot.now) ? this.attempt(snapshot) : { kind: 'hold' };
  }

  /** A channel's address may have run out whatever its host answers, so its add-on is asked for it again each time. */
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

/** Files often end a little untidily. Whoever has come that far has seen the film. */
export const errorAtEnd = (info: { started: boolean; live: boolean; duration: number; position: number }): boolean =>
  info.started && !info.live && info.duration > 0 && info.duration - info.position <= END_GRACE_S;
