import { createTimer } from '#/core/timer';
import { wpLog } from '#/party/partyEvents';
import { decideDrift, hostBackOnTimeline, roomPositionNow } from '#/party/timing/partyDrift';
import { median, startLatencyFor, steadyLatencyMs } from '#/party/timing/partyLatency';
import {
  recentStallTimes,
  shouldReportStall,
  stallRecoveryAheadSec,
  stallReportPosition,
  stepStuck,
} from '#/party/timing/partyStall';
import type { Unsubscribe } from '#/platform/subscription';
import { reportedEngine } from '#/playback/engine/engineContext';
import { roundToDigits, type SyncCore } from './syncCore';

const TICK_MS = 250;
const MEASURE_TIMEOUT_MS = 10_000;
const REPORT_AFTER_PLAYING_MS = 300_000;

/**
 * Every `TICK_MS`: reports stalls, keeps the host in sync after a start, resets the playback rate and measures
 * latencies.
 */
export function startSyncTick(core: SyncCore): Unsubscribe {
  const { state, playback, party, service, film, monotonicNow, applySyncRate } = core;
  const timer = createTimer(core.clock);
  let bufferingSince: number | null = null;
  let stallTimes: number[] = [];
  let loggedBuffering: boolean | undefined;
  let playingMs = 0;
  let lastTickAt = monotonicNow();

  function watchProgress(now: number, isGated: boolean): void {
    const { loaded, buffering } = film();
    const { position } = playback.getProgressTick();
    const isPlaying = loaded && !playback.getPaused();
    const pos = roundToDigits(position, 1);
    core.seekTracker.observe(position, isPlaying && !buffering);
    if (buffering !== loggedBuffering) wpLog('engine_buffering', { buffering, pos });
    loggedBuffering = buffering;

    const shouldPlay = isPlaying && !isGated && !state.hold && !core.isAtEnd();
    const wasStuck = state.stuck.stuck;
    state.stuck = stepStuck(state.stuck, { now, position, shouldPlay });
    if (state.stuck.stuck !== wasStuck) wpLog('stuck', { stuck: !wasStuck, pos, buffering });
    bufferingSince = buffering && loaded && !isGated ? (bufferingSince ?? now) : null;
  }

  function reportStalls(now: number): void {
    const { position } = playback.getProgressTick();
    const { stuck, stuckSince } = state.stuck;
    const paused = playback.getPaused();
    stallTimes = recentStallTimes(stallTimes, now, false);
    if (service.isStallReported()) {
      const [ahead, need] = [core.bufferedAheadOf(position), stallRecoveryAheadSec(stallTimes.length)];
      if (core.isWaiting() || (paused && ahead < need)) return;
      wpLog('stall_report', { stalled: false, ahead: roundToDigits(ahead, 1), need });
      service.emitStall(false);
      return;
    }
    const since = stuck ? Math.min(stuckSince ?? now, bufferingSince ?? now) : bufferingSince;
    const { lastCorrectionAt, stallNotBefore: notBefore } = state;
    if (paused || !shouldReportStall({ now, bufferingSince: since, lastCorrectionAt, notBefore })) return;
    state.stalls += 1;
    stallTimes = recentStallTimes(stallTimes, now, true);
    wpLog('stall_report', { stalled: true, cause: stuck ? 'stuck' : 'buffering', pos: roundToDigits(position, 1) });
    service.emitStall(true, stallReportPosition(position, roomPositionNow(state.lastTarget, now)));
  }

  function keepHostOnTimeline(now: number, isGated: boolean): void {
    const timeline = state.hostTimeline;
    if (!timeline) return;
    if (playback.getPaused() || now >= timeline.until || state.hold || core.isAtEnd()) {
      core.endHostTimeline();
      return;
    }
    // The film is started slightly early, to make up for the engine's delay. Drift is corrected only after the party's
    // start time.
    if (isGated) return;
    const target = service.adjustRemotePosition(timeline.position, timeline.startAt, false);
    const drift = core.localPosition() - target;
    core.correctDrift(target);
    const info = {
      drift: core.isWaiting() ? null : drift,
      currentRate: state.rate,
      coolingDown: core.isCoolingDown(),
    };
    const onTimeline = hostBackOnTimeline(info);
    if (onTimeline !== state.hostOnTimeline) wpLog('host_timeline', { onTimeline, driftMs: Math.round(drift * 1000) });
    state.hostOnTimeline = onTimeline;
  }

  /**
   * Returns to normal speed as soon as the guest has caught up. Waiting for the next position from the host would
   * overshoot.
   */
  function settleRate(now: number): void {
    if (state.rate === 1) return;
    const expected = roomPositionNow(state.lastTarget, now, Number.POSITIVE_INFINITY);
    const isOver = expected === null || playback.getPaused() || film().buffering;
    const decision = isOver
      ? null
      : decideDrift({ drift: playback.getLivePosition() - expected, currentRate: state.rate });
    if (!decision || (decision.kind === 'rate' && decision.rate === 1)) applySyncRate(1, false);
  }

  function measureLatency(now: number): void {
    const { measure } = state;
    if (!measure) return;
    const { engine, commandAt, fromPosition, start } = measure;
    const tick = playback.getProgressTick();
    const { latency, prev } =
      tick.at > commandAt ? steadyLatencyMs({ ...measure, tick }) : { latency: null, prev: null };
    measure.prev = prev;
    if (latency !== null || now - commandAt >= MEASURE_TIMEOUT_MS) state.measure = null;
    if (latency === null) return;
    const learnt = core.latencies[engine];
    const accepted = (start ? startLatencyFor(learnt.start, start.kind) : learnt.seek).add(latency);
    if (start && accepted) {
      const earlySec = (start.startAt - service.serverTimeAt(commandAt + latency)) / 1000;
      state.startSkewMs = Math.round((start.target - (fromPosition + earlySec)) * 1000);
    }
    const kind = start ? 'start' : 'seek';
    wpLog('latency', { kind, engine: reportedEngine(engine), startKind: start?.kind, ms: latency, accepted });
  }

  function countPlaying(elapsed: number): void {
    if (playingMs >= REPORT_AFTER_PLAYING_MS || !film().loaded || playback.getPaused() || core.isWaiting()) return;
    playingMs += elapsed;
    if (playingMs < REPORT_AFTER_PLAYING_MS || party.getState().isHost) return;
    const { driftMs, nudges, seeks, stalls } = state;
    const drift = `drift_p50_ms=${Math.round(median(driftMs))} drift_max_ms=${Math.max(0, ...driftMs)}`;
    core.report('party_sync', `${drift} nudges=${nudges} seeks=${seeks} stalls=${stalls}`);
  }

  timer.repeat(TICK_MS, () => {
    const now = monotonicNow();
    const isGated = service.isGated();
    watchProgress(now, isGated);
    reportStalls(now);
    keepHostOnTimeline(now, isGated);
    settleRate(now);
    measureLatency(now);
    countPlaying(now - lastTickAt);
    lastTickAt = now;
  });

  return () => {
    timer.cancel();
    applySyncRate(1);
    service.resetStallReporting();
  };
}
