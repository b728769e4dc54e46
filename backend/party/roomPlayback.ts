import type { PartyPlaybackState, StartReason, WatchPartyRoom } from '../../src/party/partyProtocol';
import { isFilmOver } from '../../src/party/rules/partyExit';
import type { Message } from './partyMessages';
import type { Emit, TimerClock } from './partyTypes';

/** How far ahead a start is scheduled, so that players have time to receive it and to seek. */
const LEAD_MS: Record<StartReason, number> = { start: 3000, resume: 900, resync: 1500, seek: 1500 };
const WAITING_TOO_LONG_MS = 15_000;
const MAX_ARMING_MS = 180_000;
const MAX_HOLD_MS = 30_000;
/** How long the host's position reports are ignored after a pause. Those sent before the pause would undo it. */
const STALE_SAMPLES_MS = 1500;
/** How far a guest's pause or stall may change the room's playback position. */
const GUEST_RANGE_SEC = 2;

type Phase =
  | { kind: 'idle' }
  | { kind: 'arming'; position: number; pending: Set<string>; waitingTooLong: boolean; armUntil: number }
  | { kind: 'holding'; position: number; stalled: Set<string> }
  /** Playing or paused. A `ts` in the future is a scheduled start. */
  | { kind: 'running'; state: PartyPlaybackState };

interface Audience {
  hostId: string;
  /** Members for whom the room waits. */
  presentIds(): string[];
  /** Emits to connected members, optionally only to those for whom `hears` returns true. */
  to(hears?: (userId: string) => boolean): Emit;
}

/** A room's playback state. All members start at the same time, and wait for members who can't keep up. */
export function createRoomPlayback(clock: TimerClock, { hostId, presentIds, to }: Audience) {
  let phase: Phase = { kind: 'idle' };
  let timers: (() => void)[] = [];
  let pausedAt = Number.NEGATIVE_INFINITY;
  /** A guest who paused, played or kept watching while the host was away. The host gets the new state on return. */
  let changedWithoutHostBy: string | null = null;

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

  function trustedPosition(userId: string, position: number | undefined): number {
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

  function noteIfHostIsAway(userId: string): void {
    changedWithoutHostBy = presentIds().includes(hostId) ? null : userId;
  }

  /** Starts one member's player while the others play. */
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

  /**
   * Starts the film once all players have loaded it, or at `armUntil`. Devices recognize a new start by a new
   * `armUntil`, so a seek while players are loading doesn't change it.
   */
  function arm(position: number, armUntil = clock.now() + MAX_ARMING_MS): void {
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

    /** Returns whether the start was waiting for this member. */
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
      noteIfHostIsAway(userId);
      if (phase.kind === 'holding') resumeFromHold(true);
      else if (isScheduled()) start(positionAt(clock.now()), 'resume');
      else if (isPlaying() && userId !== hostId) resync(userId);
      else start(trustedPosition(userId, position), 'resume');
    },

    pause(userId: string, at: number): void {
      if (phase.kind !== 'running') return;
      noteIfHostIsAway(userId);
      // In a paused room, a guest's position is ignored. Otherwise, a guest could move everybody through the film by
      // pausing again and again, each time `GUEST_RANGE_SEC` further on.
      const [position, ts] = [trustedPosition(userId, isPlaying() || userId === hostId ? at : undefined), clock.now()];
      pausedAt = ts;
      enter({ kind: 'running', state: { position, paused: true, ts } });
      to()('room:pause', { position, ts, userId });
      // After a guest has paused, an earlier report from the host may start the guest's player again. The guest's app
      // ignores `room:pause` for its own pauses, so `room:sync` repeats the pause.
      if (userId !== hostId) only(userId)('room:sync', { position, paused: true, ts });
    },

    /** Notes that the guests keep watching, so that a returning host catches up with them. */
    goOnWithoutHost(): void {
      changedWithoutHostBy ??= presentIds()[0] ?? null;
    },

    /**
     * Sends a returning host what guests have done in the meantime. Otherwise, if a guest has paused while the host's
     * player kept running, the next position that the host reports would restart everybody.
     */
    catchUpHost(): void {
      const userId = changedWithoutHostBy;
      changedWithoutHostBy = null;
      if (!userId || phase.kind !== 'running') return;
      const { position, paused } = phase.state;
      if (paused) {
        pausedAt = clock.now();
        only(hostId)('room:pause', { position, ts: pausedAt, userId });
      } else start(positionAt(clock.now()), 'resume');
    },

    /** Pauses the guests at `position`. If the film was playing, everybody then starts together. */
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
        enter({ kind: 'holding', position: trustedPosition(userId, position), stalled: new Set() });
        timers = [clock.after(MAX_HOLD_MS, () => resumeFromHold(true))];
      }
      if (phase.kind !== 'holding' || phase.stalled.has(userId) === stalled) return;
      if (stalled) phase.stalled.add(userId);
      else phase.stalled.delete(userId);
      emitHold();
    },

    /** A member who joins while the others load starts with them. */
    waitFor(userId: string): void {
      if (phase.kind !== 'arming' || phase.pending.has(userId)) return;
      phase.pending.add(userId);
      emitGate();
    },

    /** Stops waiting for a guest who has left or disconnected. A start keeps waiting for the host. */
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
        arming:
          phase.kind === 'arming' ? { position, pending: [...phase.pending], armUntil: phase.armUntil } : undefined,
        scheduledStart: phase.kind === 'running' && isScheduled() ? { startAt: phase.state.ts, position } : undefined,
      };
    },

    stopIfOver(durationSec: number | undefined): void {
      if (phase.kind === 'running' && isFilmOver(positionAt(clock.now()), durationSec)) enter({ kind: 'idle' });
    },

    stop: () => enter({ kind: 'idle' }),
  };
}

export type RoomPlayback = ReturnType<typeof createRoomPlayback>;
