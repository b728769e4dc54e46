import type { PartyPlaybackState, StartReason, WatchPartyRoom } from '../../src/party/partyProtocol';
import { isFilmOver } from '../../src/party/rules/partyExit';
import type { Message } from './partyMessages';
import type { Emit, TimerClock } from './partyTypes';

/** How far ahead a start is set: time for the news to arrive, and for the players to get to the place. */
const LEAD_MS: Record<StartReason, number> = { start: 3000, resume: 900, resync: 1500, seek: 1500 };
const WAITING_TOO_LONG_MS = 15_000;
const LONGEST_ARMING_MS = 180_000;
const LONGEST_HOLD_MS = 30_000;
/** After a guest's pause, samples still arrive that the host sent before it heard of that. They would undo the pause. */
const STALE_SAMPLES_MS = 1500;
/** A guest may pause or hold the room, but not move it further than this. */
const GUEST_RANGE_SEC = 2;

type Phase =
  | { kind: 'idle' }
  | { kind: 'arming'; position: number; pending: Set<string>; waitingTooLong: boolean; armUntil: number }
  | { kind: 'holding'; position: number; stalled: Set<string> }
  /** Playing or paused. A `ts` that lies ahead is a scheduled start. */
  | { kind: 'running'; state: PartyPlaybackState };

interface Audience {
  hostId: string;
  /** Those who are in the lobby or at the film. */
  presentIds(): string[];
  /** The connected members, or those of them that pass the test. */
  to(hears?: (userId: string) => boolean): Emit;
}

/** Where a room stands in its film. Everybody starts at one time of this clock, and waits for whoever can't keep up. */
export function createRoomPlayback(clock: TimerClock, { hostId, presentIds, to }: Audience) {
  let phase: Phase = { kind: 'idle' };
  let timers: (() => void)[] = [];
  let pausedAt = Number.NEGATIVE_INFINITY;
  /** Whom a host who was away catches up with: the last guest to pause or play meanwhile, or one who has watched on. */
  let unheardBy: string | null = null;

  const guests = to((id) => id !== hostId);
  const only = (userId: string) => to((id) => id === userId);
  const isPlaying = () => phase.kind === 'running' && !phase.state.paused;
  const isScheduled = () => phase.kind === 'running' && phase.state.ts > clock.now();

  function enter(next: Phase): void {
    for (const cancel of timers) cancel();
    timers = [];
    phase = next;
  }

  function positionAt(time: number): number {
    if (phase.kind !== 'running') return phase.kind === 'idle' ? 0 : phase.position;
    const { position, paused, ts } = phase.state;
    return position + (paused ? 0 : Math.max(0, time - ts) / 1000);
  }

  function believed(userId: string, position: number | undefined): number {
    const own = positionAt(clock.now());
    if (position === undefined) return own;
    return userId === hostId || Math.abs(position - own) <= GUEST_RANGE_SEC ? position : own;
  }

  function endHold(timedOut = false): void {
    if (phase.kind === 'holding') to()('room:stall_state', { userIds: [], timedOut });
  }

  function start(position: number, reason: StartReason): void {
    const startAt = clock.now() + LEAD_MS[reason];
    enter({ kind: 'running', state: { position, paused: false, ts: startAt } });
    to()('room:start_at', { startAt, position, reason });
  }

  function noteUnreceived(userId: string): void {
    unheardBy = presentIds().includes(hostId) ? null : userId;
  }

  /** For a member who stands still while the others play. */
  function resync(userId: string): void {
    const startAt = clock.now() + LEAD_MS.resync;
    only(userId)('room:start_at', { startAt, position: positionAt(startAt), reason: 'resync' });
  }

  function forceStart(): void {
    if (phase.kind === 'arming') start(phase.position, 'start');
  }

  function emitGate(): void {
    if (phase.kind !== 'arming') return;
    to()('room:arm_state', { pending: [...phase.pending], waitingTooLong: phase.waitingTooLong });
    if (phase.pending.size === 0) forceStart();
  }

  function emitHold(): void {
    if (phase.kind !== 'holding') return;
    const { position, stalled } = phase;
    if (stalled.size > 0) to()('room:stall_state', { userIds: [...stalled], timedOut: false, holdPosition: position });
    else resumeFromHold(false);
  }

  function resumeFromHold(timedOut: boolean): void {
    endHold(timedOut);
    start(positionAt(clock.now()), 'resume');
  }

  /** Devices know a new start by its new `armUntil`. A seek while they load is part of the same start, and keeps it. */
  function arm(position: number, armUntil = clock.now() + LONGEST_ARMING_MS): void {
    endHold();
    const pending = new Set(presentIds());
    const gate = { kind: 'arming' as const, position, pending, waitingTooLong: false, armUntil };
    enter(gate);
    const noteLongWait = () => {
      gate.waitingTooLong = true;
      emitGate();
    };
    timers = [clock.after(WAITING_TOO_LONG_MS, noteLongWait), clock.after(armUntil - clock.now(), forceStart)];
    to()('room:arm', { position, pending: [...pending], armUntil });
  }

  return {
    arm: (position: number) => arm(position),
    forceStart,

    /** Answers whether the start has waited for this member. */
    ready(userId: string): boolean {
      const isAwaited = phase.kind === 'arming' && phase.pending.delete(userId);
      if (isAwaited) emitGate();
      else if (isPlaying()) resync(userId);
      return isAwaited;
    },

    sample({ position, paused, hostTs }: Message<'room:sync'>): void {
      const now = clock.now();
      if (phase.kind === 'arming' || phase.kind === 'holding' || isScheduled()) return;
      if (!paused && now - pausedAt < STALE_SAMPLES_MS) return;
      enter({ kind: 'running', state: { position, paused, ts: Math.min(hostTs, now) } });
      guests('room:sync', { position, paused, hostTs, ts: now });
    },

    play(userId: string, position: number): void {
      if (phase.kind === 'arming' || (phase.kind === 'idle' && userId !== hostId)) return;
      noteUnreceived(userId);
      if (phase.kind === 'holding') resumeFromHold(true);
      else if (isScheduled()) start(positionAt(clock.now()), 'resume');
      else if (isPlaying() && userId !== hostId) resync(userId);
      else start(believed(userId, position), 'resume');
    },

    pause(userId: string, at: number): void {
      if (phase.kind !== 'running') return;
      noteUnreceived(userId);
      // In a room that is paused already, a guest's position does not count: with one pause after another, each two
      // seconds further on, a guest could move everybody through the film.
      const [position, ts] = [believed(userId, isPlaying() || userId === hostId ? at : undefined), clock.now()];
      pausedAt = ts;
      enter({ kind: 'running', state: { position, paused: true, ts } });
      to()('room:pause', { position, ts, userId });
      // A sample that the host sent before the pause may have set the guest's player playing again. The guest ignores
      // the news of its own pause, and so is told by a sample.
      if (userId !== hostId) only(userId)('room:sync', { position, paused: true, ts });
    },

    /** The host's film may have stood still for minutes, which the others have seen. */
    goOnWithoutHost(): void {
      unheardBy ??= presentIds()[0] ?? null;
    },

    /**
     * Tells a host who is back what a guest has done meanwhile. For example, a guest has paused while the host's player
     * ran on: its next sample would set everybody playing again.
     */
    catchUpHost(): void {
      const userId = unheardBy;
      unheardBy = null;
      if (!userId || phase.kind !== 'running') return;
      const { position, paused } = phase.state;
      if (paused) {
        pausedAt = clock.now();
        only(hostId)('room:pause', { position, ts: pausedAt, userId });
      } else start(positionAt(clock.now()), 'resume');
    },

    /** The guests go there and wait, and a film that was playing goes on for all at once. */
    seek(position: number): void {
      if (phase.kind === 'idle') return;
      if (phase.kind === 'arming') {
        arm(position, phase.armUntil);
        return;
      }
      const goesOn = isPlaying() || phase.kind === 'holding';
      const ts = clock.now();
      endHold();
      guests('room:seek', { position, paused: true, ts });
      if (goesOn) start(position, 'seek');
      else enter({ kind: 'running', state: { position, paused: true, ts } });
    },

    stall(userId: string, { stalled, position }: Message<'room:stall'>): void {
      if (stalled && isPlaying()) {
        enter({ kind: 'holding', position: believed(userId, position), stalled: new Set() });
        timers = [clock.after(LONGEST_HOLD_MS, () => resumeFromHold(true))];
      }
      if (phase.kind !== 'holding' || phase.stalled.has(userId) === stalled) return;
      if (stalled) phase.stalled.add(userId);
      else phase.stalled.delete(userId);
      emitHold();
    },

    /** Whoever comes while the others load starts with them. */
    waitFor(userId: string): void {
      if (phase.kind !== 'arming' || phase.pending.has(userId)) return;
      phase.pending.add(userId);
      emitGate();
    },

    /** Nobody waits for a guest who has left or lost the connection. The start does wait for the host. */
    stopWaitingFor(userId: string): void {
      if (phase.kind === 'arming' && userId !== hostId && phase.pending.delete(userId)) emitGate();
      else if (phase.kind === 'holding' && phase.stalled.delete(userId)) emitHold();
    },

    snapshot(): Pick<WatchPartyRoom, 'state' | 'arming' | 'scheduledStart' | 'stalledUserIds'> {
      const ts = clock.now();
      const position = positionAt(ts);
      return {
        state: phase.kind === 'idle' ? null : { position, paused: !isPlaying() || isScheduled(), ts },
        stalledUserIds: phase.kind === 'holding' ? [...phase.stalled] : [],
        ...(phase.kind === 'arming' && {
          arming: { position, pending: [...phase.pending], armUntil: phase.armUntil },
        }),
        ...(phase.kind === 'running' && isScheduled() && { scheduledStart: { startAt: phase.state.ts, position } }),
      };
    },

    stopIfOver(durationSec: number | undefined): void {
      if (phase.kind === 'running' && isFilmOver(positionAt(clock.now()), durationSec)) enter({ kind: 'idle' });
    },

    stop: () => enter({ kind: 'idle' }),
  };
}

export type RoomPlayback = ReturnType<typeof createRoomPlayback>;
