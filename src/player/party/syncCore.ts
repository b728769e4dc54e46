import type { StoreApi } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { wpLog } from '#/party/partyEvents';
import type { WatchPartyState } from '#/party/partyState';
import type { WatchPartyService } from '#/party/service/partyService';
import {
  CORRECTION_COOLDOWN_MS,
  decideDrift,
  LONG_DRIFT_SEEK_REPEAT_MS,
  type RoomTarget,
  rateChangeAllowed,
} from '#/party/timing/partyDrift';
import {
  createLatencyEstimator,
  createSeekSincePlayTracker,
  createStartLatencyPair,
  SEEK_LATENCY_DEFAULT_MS,
  SEEK_LATENCY_MAX_MS,
  type StartKind,
} from '#/party/timing/partyLatency';
import { initialStuckState, isAdvancing } from '#/party/timing/partyStall';
import type { Unsubscribe } from '#/platform/subscription';
import type { ProgressTick } from '#/playback/engineTypes';
import type { EngineName } from '#/playback/session/playerSession';
import type { Playback } from '../playback';

/** A film this close to its end has finished, so the room doesn't wait for it. */
const AT_END_SEC = 1;

const latenciesOf = (engine: EngineName) => ({
  seek: createLatencyEstimator(SEEK_LATENCY_DEFAULT_MS, SEEK_LATENCY_MAX_MS),
  start: createStartLatencyPair(engine),
});

/** Measured delays of each engine for seeking and starting. */
export const createEngineLatencies = () => ({ exo: latenciesOf('exo'), mpv: latenciesOf('mpv') });

export interface SyncServices {
  playback: Pick<Playback, 'store' | 'sendCommand' | 'onSeek' | 'getPaused' | 'getLivePosition' | 'getProgressTick'>;
  party: Pick<StoreApi<WatchPartyState>, 'getState' | 'subscribe'>;
  service: WatchPartyService;
  clock: Clock;
  monotonicNow(): number;
  latencies: ReturnType<typeof createEngineLatencies>;
  report(errorType: string, context: string): void;
  /** Whether this player shows the room's title. False for a short time after the host has switched to another one. */
  showsRoomTitle(): boolean;
}

/** The part of the sync state that the UI shows. */
export interface SyncStatus {
  stalledUserIds: string[];
  /** True shortly after a correcting seek. */
  correcting: boolean;
  countdown: number | null;
}

interface Measure {
  engine: EngineName;
  commandAt: number;
  fromPosition: number;
  prev: ProgressTick | null;
  /** Set if the delay of a start is measured, undefined if that of a seek is. */
  start?: { kind: StartKind; startAt: number; target: number };
}

/** Times are on the monotonic clock, except for `startAt`, which is on the backend's clock. */
const initialSyncState = () => ({
  rate: 1,
  lastRateChangeAt: null as number | null,
  lastTarget: null as RoomTarget | null,
  /** Drift is neither measured nor corrected before this time. */
  quietUntil: 0,
  lastCorrectionAt: null as number | null,
  lastCorrectionSeekAt: null as number | null,
  /** Position and time of the party's start. The host first syncs to them, and only then broadcasts its position. */
  hostTimeline: null as { position: number; startAt: number; until: number } | null,
  hostOnTimeline: true,
  hold: null as { position: number } | null,
  stuck: initialStuckState(0, 0),
  stallNotBefore: null as number | null,
  measure: null as Measure | null,
  /** Whether the guest's player has been moved to the room's position since it opened. */
  seeded: false,
  startSkewMs: null as number | null,
  driftMs: [] as number[],
  nudges: 0,
  seeks: 0,
  stalls: 0,
});

export const roundToDigits = (value: number, digits: number): number => Number(value.toFixed(digits));
export type SyncCore = ReturnType<typeof createSyncCore>;

/** State shared by the sync modules, and their functions to control the engine. */
export function createSyncCore(services: SyncServices, status: StoreApi<SyncStatus>) {
  const { playback, monotonicNow, latencies } = services;
  const state = initialSyncState();
  const correctingTimer = createTimer(services.clock);
  const film = playback.store.getState;

  const isWaiting = () => film().buffering || state.stuck.stuck;
  const isCoolingDown = () => monotonicNow() < state.quietUntil;
  const seek = (time: number) => playback.sendCommand({ type: 'seek', time, exact: true });

  function setPaused(paused: boolean): void {
    if (paused !== playback.getPaused()) playback.sendCommand({ type: paused ? 'pause' : 'play' });
  }

  function noteCorrection(quietMs: number): void {
    state.lastCorrectionAt = monotonicNow();
    state.quietUntil = state.lastCorrectionAt + quietMs;
  }

  function applySyncRate(rate: number, force = true): void {
    const now = monotonicNow();
    const change = { currentRate: state.rate, nextRate: rate, now, lastChangeAt: state.lastRateChangeAt, force };
    if (!rateChangeAllowed({ ...change, buffering: isWaiting(), advancing: isAdvancing(state.stuck, now) })) return;
    if (state.rate === 1) state.nudges += 1;
    wpLog('nudge', { from: state.rate, to: rate, forced: force });
    state.rate = rate;
    state.lastRateChangeAt = now;
    playback.sendCommand({ type: 'setSyncRate', rate });
  }

  /** `withLead` adds the expected duration of the seek to `target`. */
  function correctionSeek(target: number, withLead: boolean): void {
    const engine = film().activeEngine;
    const time = Math.max(0, target + (withLead ? latencies[engine].seek.estimate() / 1000 : 0));
    applySyncRate(1);
    seek(time);
    noteCorrection(CORRECTION_COOLDOWN_MS);
    state.seeks += 1;
    state.lastCorrectionSeekAt = monotonicNow();
    if (withLead) state.measure = { engine, commandAt: monotonicNow(), fromPosition: time, prev: null };
    status.setState({ correcting: true });
    correctingTimer.start(CORRECTION_COOLDOWN_MS, () => status.setState({ correcting: false }));
  }

  /** While playback is stuck, the live position is wrong, since it is extrapolated from the last report. */
  const localPosition = () => (state.stuck.stuck ? playback.getProgressTick().position : playback.getLivePosition());

  function isAtEnd(): boolean {
    const { duration } = film();
    return duration > 0 && playback.getProgressTick().position >= duration - AT_END_SEC;
  }

  return {
    ...services,
    state,
    status,
    film,
    seekTracker: createSeekSincePlayTracker(),
    isWaiting,
    isCoolingDown,
    seek,
    setPaused,
    noteCorrection,
    applySyncRate,
    correctionSeek,
    localPosition,
    isAtEnd,
    /** Whether this shorter source has ended while the room plays on. */
    hasEndedBefore: (target: number) => target >= film().duration && isAtEnd(),
    stop: correctingTimer.cancel,

    /**
     * Calls `listener` after changes of playback or the room. Runs in a microtask, after the engine's own update, since
     * the listener may send commands.
     */
    onChange(listener: () => void): Unsubscribe {
      let phase: 'idle' | 'due' | 'ended' = 'idle';
      const runSoon = () => {
        if (phase !== 'idle') return;
        phase = 'due';
        queueMicrotask(() => {
          if (phase === 'ended') return;
          phase = 'idle';
          listener();
        });
      };
      const ends = [playback.store.subscribe(runSoon), services.party.subscribe(runSoon)];
      return () => {
        phase = 'ended';
        for (const end of ends) end();
      };
    },

    /**
     * Seconds buffered after `position`. If the film is buffered to its end, returns its whole duration, since there
     * is no more to buffer.
     */
    bufferedAheadOf(position: number): number {
      const { bufferedTime, duration } = film();
      return duration > 0 && bufferedTime >= duration - 0.5 ? duration : bufferedTime - position;
    },

    correctDrift(target: number): void {
      const now = monotonicNow();
      const { rate: currentRate, lastCorrectionSeekAt } = state;
      state.lastTarget = { target, at: now };
      const decision = decideDrift({
        drift: localPosition() - target,
        currentRate,
        buffering: isWaiting(),
        coolingDown: isCoolingDown(),
        recentSeek: lastCorrectionSeekAt !== null && now - lastCorrectionSeekAt < LONG_DRIFT_SEEK_REPEAT_MS,
      });
      if (decision.kind === 'rate') applySyncRate(decision.rate, false);
      else if (decision.kind === 'seek') correctionSeek(target, true);
    },

    endHostTimeline(): void {
      if (!state.hostTimeline) return;
      Object.assign(state, { hostTimeline: null, hostOnTimeline: true, lastTarget: null });
      applySyncRate(1);
    },
  };
}
