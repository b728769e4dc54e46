import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { numberOrNull } from '#/core/values/records';
import { type PartySource, sanitizeWireSource, toWireSource } from '#/sources/partySource';
import { type PartyEvents, wpLog } from '../partyEvents';
import type { PartyMedia, PartyPlaybackState, WatchPartyRoom } from '../partyProtocol';
import {
  armingOf,
  asArray,
  gateAfterSnapshot,
  isGateClosed,
  OPEN_GATE,
  partyStartReason,
  type StartGate,
} from '../rules/startGate';
import { hostTargetNow } from '../timing/serverTime';
import type { Send, ServerListeners } from './partySocket';

const BROADCAST_MS = 2000;
/** Checked every `BROADCAST_MS`, so a paused host sends its position every 6 s. */
const PAUSED_BROADCAST_MS = 4900;

interface PlaybackServices {
  clock: Clock;
  monotonicNow(): number;
  serverNow(): number;
  send: Send;
  isConnected(): boolean;
  emit: PartyEvents['emit'];
  isHost(): boolean;
  myUserId(): string | null;
  /** Called when members begin to load. Syncs the clock, which must be accurate when playback starts. */
  onArm(): void;
  shareablePoster(media: PartyMedia): string | undefined;
}

interface ReadyCheck {
  loaded: boolean;
  duration: number;
  buffering: boolean;
  hasRenderedFrame: boolean;
  bufferedAhead: number;
  startFrom: number;
}

/** Sends and receives positions, plays, pauses and seeks. Ignores received ones while members wait for a start. */
export function createPartyPlayback(services: PlaybackServices) {
  const { clock, monotonicNow, serverNow, send, emit, isHost } = services;
  const broadcast = createTimer(clock);
  let isBroadcasting = false;
  let gate = OPEN_GATE;
  let readyReported = false;
  /** Whether this member's latest report says that the film has stalled. */
  let stallReported = false;
  /** Whether the room waits for this member, by its own list. */
  let isAwaited = false;
  /** The room's last known position, for a player that opens late and for a host who starts again from the lobby. */
  let lastJoinState: PartyPlaybackState | null = null;
  let lastReadyCheck = '';

  const isGated = () => isGateClosed(gate, serverNow());
  const isOwnControlEcho = (userId?: string) => (userId ? userId === services.myUserId() : isHost());

  function setGate(next: StartGate): void {
    if (next === gate) return;
    gate = next;
    emit('GATE', gate);
  }

  function stopHostBroadcast(): void {
    isBroadcasting = false;
    broadcast.cancel();
  }

  /** Notes the room's position for the host, since the backend forwards what the host sends only to the guests. */
  function noteOwnPosition(position: number, paused = lastJoinState?.paused ?? true): void {
    lastJoinState = { position, paused, ts: serverNow() };
  }

  function emitStall(stalled: boolean, position = Number.NaN): void {
    if (stalled === (stallReported || isAwaited)) return;
    stallReported = stalled;
    isAwaited = false;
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
      lastJoinState = { position: pause.position, paused: true, ts: pause.ts };
      // Cancels a start that was announced before the pause, but due after it, such as the one after a seek. The device
      // that paused may have received the start only later and, on a slow line, have begun to play.
      const cancelsStart = gate.kind === 'starting' && pause.ts < gate.startAt;
      if (cancelsStart) setGate(OPEN_GATE);
      if (cancelsStart || (!isGated() && !isOwnControlEcho(pause.userId))) emit('PAUSE', pause);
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
      const [position, pending] = [numberOrNull(arm.position) ?? 0, asArray(arm.pending)];
      wpLog('arm', { position, pending: pending.length });
      readyReported = false;
      if (isHost()) noteOwnPosition(position, true);
      services.onArm();
      setGate({ kind: 'arming', position, pending, armUntil: numberOrNull(arm.armUntil), waitingTooLong: false });
    },
    'room:arm_state'({ pending, waitingTooLong }) {
      const arming = armingOf(gate);
      if (!arming) return;
      setGate({
        ...arming,
        pending: asArray(pending),
        waitingTooLong: waitingTooLong === true || arming.waitingTooLong,
      });
    },
    'room:start_at'(start) {
      const { startAt, position = 0, reason } = start;
      if (typeof startAt !== 'number') return;
      lastJoinState = { position, paused: false, ts: startAt };
      wpLog('start_at', { inMs: Math.round(startAt - serverNow()), position, reason });
      setGate({ kind: 'starting', startAt, position, reason: partyStartReason(reason), isReleased: false });
      emit('START_AT', undefined);
    },
    'room:stall_state'(stall) {
      const [userIds, timedOut] = [asArray(stall.userIds), stall.timedOut === true];
      const { holdPosition = Number.NaN } = stall;
      // The list may be older than the latest report, so it doesn't change `stallReported`.
      isAwaited = userIds.includes(services.myUserId() ?? '');
      // After a timeout, the film may be reported again.
      if (timedOut) stallReported = false;
      // A player that opens during the stall waits at this position too.
      if (userIds.length > 0 && Number.isFinite(holdPosition)) {
        lastJoinState = { position: holdPosition, paused: true, ts: serverNow() };
      }
      wpLog('stall_state', { holding: userIds.length, timedOut });
      emit('STALL_STATE', { userIds, timedOut, ...(Number.isFinite(holdPosition) && { holdPosition }) });
    },
  };

  const operations = {
    /** Does nothing if a broadcast is already running. */
    startHostBroadcast(getPosition: () => number, getPaused: () => boolean, shouldSkip?: () => boolean): void {
      if (isBroadcasting) return;
      isBroadcasting = true;
      let last = { position: 0, at: 0 };
      broadcast.repeat(BROADCAST_MS, () => {
        // Offline, the positions would queue up, and the backend would reject so many events at once.
        if (!services.isConnected() || isGated() || shouldSkip?.()) return;
        const [paused, position, at] = [getPaused(), getPosition(), monotonicNow()];
        if (paused && at - last.at < PAUSED_BROADCAST_MS) return;
        // An engine that reopens its source briefly reports 0, which must not send the guests back to the start.
        if (position <= 0 && last.position > 5) return;
        last = { position, at };
        noteOwnPosition(position, paused);
        send('room:sync', { position, paused, hostTs: Math.round(serverNow()) });
      });
    },
    stopHostBroadcast,
    emitPlay: (position: number) => send('room:play', { position }),
    emitPause: (position: number) => send('room:pause', { position }),
    emitSeek(position: number): void {
      noteOwnPosition(position);
      send('room:seek', { position });
    },
    emitStartAt: (position: number) => send('room:start_at', { position }),
    forceStart: () => send('room:force_start'),
    emitSourceUpdate: (source: PartySource) => send('room:source_update', { source: toWireSource(source) }),
    emitMediaChange(media: PartyMedia, position: number, source: PartySource | null): void {
      const { season = null, episode = null, videoId = null } = media;
      const change = { ...media, season, episode, videoId, position, poster: services.shareablePoster(media) };
      // Replaces the previous title's start position, at which the new title would otherwise open.
      setGate(gate.kind === 'arming' ? { ...gate, position } : OPEN_GATE);
      noteOwnPosition(position, true);
      send('room:media_change', { ...change, ...(source && { source: toWireSource(source) }) });
    },

    logReadyCheck(check: ReadyCheck): void {
      const { loaded, duration, buffering, hasRenderedFrame, bufferedAhead, startFrom } = check;
      const ready = loaded && duration > 0 && !buffering && hasRenderedFrame && bufferedAhead >= 2;
      const parts = [ready, loaded, Math.round(duration), buffering, `frame=${hasRenderedFrame}`];
      const summary = [...parts, Math.round(startFrom), bufferedAhead].join('|');
      if (summary !== lastReadyCheck) wpLog('ready_check', { ready, ...check });
      lastReadyCheck = summary;
    },
    /** `title` is the one in the player. If it is not the room's, the room keeps waiting. */
    reportPlaybackReady(title: PartyMedia | null): void {
      if (readyReported) return;
      readyReported = true;
      wpLog('ready');
      const { imdbId, season = null, episode = null } = title ?? {};
      send('room:playback_ready', ...(imdbId ? [{ imdbId, season, episode }] : []));
    },
    emitStall,
    isStallReported: () => stallReported || isAwaited,
    resetStallReporting: () => emitStall(false),

    isGated,
    /** Called when this device has begun to play, or has missed the start. */
    releaseStart(): void {
      if (gate.kind === 'starting') setGate({ ...gate, isReleased: true });
    },
    getInitialState: () => lastJoinState,
    forgetFilm(): void {
      lastJoinState = null;
    },
    adjustRemotePosition: (position: number, sampleTs: number | undefined, paused: boolean): number =>
      hostTargetNow({ position, sampleTs, paused, serverNow: serverNow() }),
  };

  return {
    operations,
    listeners,

    applySnapshot(room: WatchPartyRoom): void {
      lastJoinState = room.state ?? null;
      readyReported = false;
      setGate(gateAfterSnapshot(room, gate, serverNow()));
      wpLog('gate_rehydrated', { kind: gate.kind });
    },

    /** Called when the user leaves the room. */
    reset(): void {
      stopHostBroadcast();
      setGate(OPEN_GATE);
      stallReported = false;
      isAwaited = false;
    },
  };
}
