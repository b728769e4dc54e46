import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { numberOrNull } from '#/core/values/records';
import { type PartySource, sanitizeWireSource, toWireSource } from '#/sources/partySource';
import { type PartyEvents, wpLog } from '../partyEvents';
import type { PartyMedia, PartyPlaybackState, WatchPartyRoom } from '../partyProtocol';
import { inStartGate, listOf, resolveBarrierSnapshot } from '../rules/partyBarrier';
import { hostTargetNow } from '../timing/serverTime';
import type { Send, ServerListeners } from './partySocket';

const BROADCAST_MS = 2000;
const PAUSED_BROADCAST_MS = 4900;

interface PlaybackServices {
  clock: Clock;
  monotonicNow(): number;
  serverNow(): number;
  send: Send;
  emit: PartyEvents['emit'];
  isHost(): boolean;
  myUserId(): string | null;
}

interface ReadyCheck {
  loaded: boolean;
  duration: number;
  buffering: boolean;
  hasRenderedFrame: boolean;
  bufferedAhead: number;
  startFrom: number;
}

/** The host's samples, the members' controls, and the gate that keeps both out while everybody gets ready to start. */
export function createPartyPlayback(services: PlaybackServices) {
  const { clock, monotonicNow, serverNow, send, emit, isHost } = services;
  const broadcast = createTimer(clock);
  let isBroadcasting = false;
  let gate: { armed: boolean; scheduledStartAt: number | null } = { armed: false, scheduledStartAt: null };
  let readyReported = false;
  let lastStallReported = false;
  /** Kept up, so that a player which opens long after the join begins at the right place. */
  let lastJoinState: PartyPlaybackState | null = null;
  let lastReadyCheck = '';

  const isGated = () => inStartGate({ ...gate, serverNow: serverNow() });
  const isOwnControlEcho = (userId?: string) => (userId ? userId === services.myUserId() : isHost());

  function setGate(armed: boolean, scheduledStartAt: number | null = null): void {
    gate = { armed, scheduledStartAt };
    if (scheduledStartAt === null) readyReported = false;
  }

  function stopHostBroadcast(): void {
    isBroadcasting = false;
    broadcast.cancel();
  }

  function emitStall(stalled: boolean, position = Number.NaN): void {
    if (stalled === lastStallReported) return;
    lastStallReported = stalled;
    const hasPosition = stalled && Number.isFinite(position) && position >= 0;
    send('room:stall', { stalled, ...(hasPosition && { position: Math.round(position * 1000) / 1000 }) });
  }

  const listeners: ServerListeners = {
    'room:sync'(sample) {
      if (isHost() || isGated()) return;
      lastJoinState = {
        position: sample.position,
        paused: sample.paused,
        ts: sample.hostTs ?? sample.ts ?? serverNow(),
      };
      emit('SYNC', sample);
    },
    'room:play'(play) {
      if (isGated()) wpLog('blocked', { event: 'play' });
      else if (!isOwnControlEcho(play.userId)) emit('PLAY', play);
    },
    'room:pause'(pause) {
      if (!isGated() && !isOwnControlEcho(pause.userId)) emit('PAUSE', pause);
    },
    'room:seek'(seek) {
      if (isHost()) return;
      wpLog('seek', { position: seek.position, paused: seek.paused });
      if (isGated()) wpLog('blocked', { event: 'seek' });
      else emit('SEEK', seek);
    },
    'room:media_change'(change) {
      if (isHost()) return;
      if (change.media) lastJoinState = { position: change.position ?? 0, paused: true, ts: change.ts ?? clock.now() };
      emit('MEDIA_CHANGE', { ...change, source: change.source ? sanitizeWireSource(change.source) : null });
    },
    'room:source_update'({ source }) {
      if (source) emit('SOURCE_UPDATE', sanitizeWireSource(source));
    },
    'room:arm'(arm) {
      const [position, pending] = [numberOrNull(arm.position) ?? 0, listOf(arm.pending)];
      setGate(true);
      wpLog('arm', { position, pending: pending.length });
      emit('ARM', { position, pending, armUntil: numberOrNull(arm.armUntil) });
    },
    'room:arm_state'({ pending, waitingTooLong }) {
      emit('ARM_STATE', { pending: listOf(pending), waitingTooLong: waitingTooLong === true });
    },
    'room:start_at'(start) {
      const { startAt, position, reason } = start;
      if (typeof startAt !== 'number') return;
      setGate(false, startAt);
      lastJoinState = { position: position ?? 0, paused: false, ts: startAt };
      wpLog('start_at', { inMs: Math.round(startAt - serverNow()), position, reason });
      emit('START_AT', start);
    },
    'room:stall_state'(stall) {
      const [userIds, timedOut] = [listOf(stall.userIds), stall.timedOut === true];
      const { holdPosition = Number.NaN } = stall;
      if (timedOut) lastStallReported = false;
      wpLog('stall_state', { holding: userIds.length, timedOut });
      emit('STALL_STATE', { userIds, timedOut, ...(Number.isFinite(holdPosition) && { holdPosition }) });
    },
  };

  const operations = {
    /** While one runs, its readers stay in force. */
    startHostBroadcast(getPosition: () => number, getPaused: () => boolean, shouldSkip?: () => boolean): void {
      if (isBroadcasting) return;
      isBroadcasting = true;
      let last = { position: 0, at: 0 };
      broadcast.repeat(BROADCAST_MS, () => {
        if (isGated() || shouldSkip?.()) return;
        const [paused, position, at] = [getPaused(), getPosition(), monotonicNow()];
        if (paused && at - last.at < PAUSED_BROADCAST_MS) return;
        // An engine that reopens its source reads 0 for a moment.
        if (position <= 0 && last.position > 5) return;
        last = { position, at };
        send('room:sync', { position, paused, hostTs: Math.round(serverNow()) });
      });
    },
    stopHostBroadcast,
    emitPlay: (position: number) => send('room:play', { position }),
    emitPause: (position: number) => send('room:pause', { position }),
    emitSeek: (position: number) => send('room:seek', { position }),
    emitStartAt: (position: number) => send('room:start_at', { position }),
    forceStart: () => send('room:force_start'),
    emitSourceUpdate: (source: PartySource) => send('room:source_update', { source: toWireSource(source) }),
    emitMediaChange(media: PartyMedia, position: number, source: PartySource | null): void {
      const { season = null, episode = null, videoId = null } = media;
      const change = { ...media, season, episode, videoId, position };
      send('room:media_change', { ...change, ...(source && { source: toWireSource(source) }) });
    },

    logReadyCheck(check: ReadyCheck): void {
      const { loaded, duration, buffering, hasRenderedFrame, bufferedAhead, startFrom } = check;
      const ready = loaded && duration > 0 && !buffering && hasRenderedFrame && bufferedAhead >= 2;
      const facts = [ready, loaded, Math.round(duration), buffering, `frame=${hasRenderedFrame}`];
      const summary = [...facts, Math.round(startFrom), bufferedAhead].join('|');
      if (summary !== lastReadyCheck) wpLog('ready_check', { ready, ...check });
      lastReadyCheck = summary;
    },
    reportPlaybackReady(): void {
      if (readyReported) return;
      readyReported = true;
      wpLog('ready');
      send('room:playback_ready');
    },
    emitStall,
    resetStallReporting: () => emitStall(false),

    getScheduledStartAt: (): number | null => (isGated() ? gate.scheduledStartAt : null),
    getInitialState: () => lastJoinState,
    adjustRemotePosition: (position: number, sampleTs: number | undefined, paused: boolean): number =>
      hostTargetNow({ position, sampleTs, paused, serverNow: serverNow() }),
  };

  return {
    operations,
    listeners,

    applySnapshot(room: WatchPartyRoom): void {
      lastJoinState = room.state ?? null;
      const barrier = resolveBarrierSnapshot(room, { ...gate, serverNow: serverNow() });
      if (barrier.kind === 'hold') {
        setGate(true);
        wpLog('gate_rehydrated', { arming: true, position: barrier.position });
      } else if (barrier.kind === 'countdown') {
        setGate(false, barrier.startAt);
        wpLog('gate_rehydrated', { arming: false, startAt: barrier.startAt });
      } else if (barrier.kind === 'clear') {
        setGate(false);
        wpLog('gate_cleared', { reason: 'server reports no barrier' });
      }
    },

    /** The user is out of the room. */
    reset(): void {
      stopHostBroadcast();
      setGate(false);
      lastStallReported = false;
    },
  };
}
