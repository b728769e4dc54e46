import { createTimer } from '#/core/timer';
import { wpLog } from '#/party/partyEvents';
import type { StartReason } from '#/party/partyProtocol';
import { armingOf, isStartMissed, pendingStart } from '#/party/rules/startGate';
import { HOST_TIMELINE_WINDOW_MS, RELEASE_COOLDOWN_MS } from '#/party/timing/partyDrift';
import { START_LATENCY_MAX_MS, startKind, startLatencyFor } from '#/party/timing/partyLatency';
import {
  holdSeekTarget,
  isPartyReady,
  lateReleaseTarget,
  notReadyStage,
  onTimeReleaseSeekTarget,
  READY_POSITION_TOLERANCE_SEC,
  releaseAction,
} from '#/party/timing/partyTiming';
import type { Unsubscribe } from '#/platform/subscription';
import { reportedEngine } from '#/playback/engine/engineContext';
import { showsOnlyClip } from './partyRole';
import { roundToDigits, type SyncCore } from './syncCore';

const READY_DEADLINE_MS = 180_000;
const ARM_SEEK_TIMEOUT_MS = 1500;
const RECHECK_MS = 250;
const MAX_WAIT_MS = 8000;
const START_REPORT_AFTER_MS = 10_000;

interface Arming {
  position: number;
  armedAt: number;
  seekAt?: number;
  readyAt?: number;
  reportedNotReady?: boolean;
}

interface Start {
  startAt: number;
  position: number;
  reason: StartReason;
}

/** Loads the film at the room's start position, reports when it is ready, and starts it at the room's start time. */
export function runStartGate(core: SyncCore): Unsubscribe {
  const { state, playback, party, service, clock, film, monotonicNow, seek, setPaused, status } = core;
  const timers = {
    recheck: createTimer(clock),
    deadline: createTimer(clock),
    countdown: createTimer(clock),
    release: createTimer(clock),
    report: createTimer(clock),
  };
  /** The latest wait for the party's start. Not reset when the film starts, since the error reports still need it. */
  let arming: Arming | undefined;
  let isArming = false;
  let knownStartAt: number | null = null;

  const who = () => `role=${party.getState().isHost ? 'host' : 'guest'} engine=${reportedEngine(film().activeEngine)}`;
  const kindOfStart = (target: number) =>
    startKind({
      seekedSincePlay: core.seekTracker.seekedSincePlay(),
      releaseSeeks: releaseAction(playback.getLivePosition(), target).kind === 'seek_play',
    });

  function readySnapshot(armPosition: number) {
    const { loaded, duration, buffering, hasRenderedFrame } = film();
    return {
      armPosition,
      buffering,
      hasRenderedFrame,
      loaded: loaded && duration > 0,
      paused: playback.getPaused(),
      position: playback.getLivePosition(),
      bufferedAhead: core.bufferedAheadOf(armPosition),
    };
  }

  function reportNotReady(why: 'deadline' | 'released'): void {
    if (!arming || arming.readyAt !== undefined || arming.reportedNotReady) return;
    arming.reportedNotReady = true;
    const stage = notReadyStage(readySnapshot(arming.position)) ?? 'buffering';
    const waitedMs = Math.round(monotonicNow() - arming.armedAt);
    core.report('party_not_ready', `${who()} stage=${stage} why=${why} waited_ms=${waitedMs}`);
  }

  function arm(position: number): Arming {
    timers.deadline.start(READY_DEADLINE_MS, () => {
      wpLog('ready_deadline', { waitedMs: READY_DEADLINE_MS });
      reportNotReady('deadline');
      service.reportPlaybackReady(party.getState().media);
    });
    return { position, armedAt: monotonicNow() };
  }

  function checkArming(): void {
    const wanted = armingOf(party.getState().gate);
    const isSame = isArming && arming?.position === wanted?.position;
    isArming = wanted !== null;
    if (!wanted) {
      timers.deadline.cancel();
      return;
    }
    setPaused(true);
    // After the host has switched to another title, only a player with that title may report that it is ready.
    if (!core.showsRoomTitle()) return;
    if (!arming || !isSame) arming = arm(wanted.position);
    const { loaded, duration, buffering, hasRenderedFrame, resuming } = film();
    const isPastEnd = duration > 0 && arming.position > duration;
    // A guest's shorter source waits at its end.
    const position = isPastEnd ? duration : arming.position;
    const probe = readySnapshot(position);
    // Restarts the film for the whole room if the start position is beyond its end: the position advanced while the
    // host was away, or this source is shorter.
    const isFilmOver = isPastEnd && !showsOnlyClip(film(), party.getState());
    if (probe.loaded && arming.seekAt === undefined && isFilmOver && party.getState().isHost) {
      arming.seekAt = monotonicNow();
      service.emitStartAt(0);
      return;
    }
    // A film that is still resuming would soon jump to its saved position, so it needs a seek too.
    const isElsewhere = resuming || Math.abs(probe.position - position) > READY_POSITION_TOLERANCE_SEC;
    if (probe.loaded && arming.seekAt === undefined && isElsewhere) {
      arming.seekAt = monotonicNow();
      wpLog('arm_seek', { from: roundToDigits(probe.position, 1), to: position });
      seek(position);
      timers.recheck.start(RECHECK_MS, checkArming);
      return;
    }
    const bufferedAhead = roundToDigits(probe.bufferedAhead, 1);
    service.logReadyCheck({ loaded, duration, buffering, hasRenderedFrame, startFrom: position, bufferedAhead });
    if (!isPartyReady(probe)) return;
    // Waits until the view reports progress again: the state of the buffer may still be from before the seek.
    const { seekAt = Number.NEGATIVE_INFINITY } = arming;
    if (playback.getProgressTick().at <= seekAt + 1 && monotonicNow() - seekAt < ARM_SEEK_TIMEOUT_MS) {
      timers.recheck.start(RECHECK_MS, checkArming);
      return;
    }
    arming.readyAt ??= monotonicNow();
    service.reportPlaybackReady(party.getState().media);
  }

  function countDown(startAt: number): void {
    const remaining = startAt - service.serverNow();
    status.setState({ countdown: remaining > 0 ? Math.ceil(remaining / 1000) : null });
    if (remaining > 0) timers.countdown.start((remaining % 1000 || 1000) + 5, () => countDown(startAt));
  }

  function reportStart(leadMs: number): void {
    reportNotReady('released');
    const readyMs = arming?.readyAt === undefined ? -1 : Math.round(arming.readyAt - arming.armedAt);
    const before = { who: who(), corrections: state.nudges + state.seeks, stalls: state.stalls };
    timers.report.start(START_REPORT_AFTER_MS, () => {
      const timing = `ready_ms=${readyMs} start_skew_ms=${state.startSkewMs ?? 'na'} lat_ms=${Math.round(leadMs)}`;
      const counts = `corrections=${state.nudges + state.seeks - before.corrections} stalls=${state.stalls - before.stalls}`;
      core.report('party_start', `${before.who} ${timing} ${counts}`);
    });
  }

  function release({ startAt, position: target, reason }: Start, plannedKind: string, leadMs: number): void {
    const engine = film().activeEngine;
    const learnt = core.latencies[engine];
    const [pos, lateMs] = [playback.getLivePosition(), service.serverNow() - startAt];
    const land = lateReleaseTarget({ target, lateMs, seekLatencyMs: learnt.seek.estimate() });
    const action = releaseAction(pos, land).kind;
    const kind = kindOfStart(land);
    const afterSeekLeadMs = learnt.start.afterSeek.estimate();
    const seekTo = land === target ? onTimeReleaseSeekTarget({ target, leadMs, afterSeekLeadMs }) : land;
    const fromPosition = action === 'seek_play' ? seekTo : pos;

    state.seeded = true;
    service.releaseStart();
    if (action === 'seek_play') seek(seekTo);
    setPaused(false);
    core.applySyncRate(1);
    core.noteCorrection(RELEASE_COOLDOWN_MS);
    const now = monotonicNow();
    state.measure = { engine, commandAt: now, fromPosition, prev: null, start: { kind, startAt, target } };
    state.lastTarget = null;
    state.startSkewMs = null;
    if (party.getState().isHost) {
      state.hostTimeline = { position: target, startAt, until: now + HOST_TIMELINE_WINDOW_MS };
      state.hostOnTimeline = false;
    }
    const positions = { target, landAt: roundToDigits(fromPosition, 2), pos: roundToDigits(pos, 2) };
    const times = { latMs: Math.round(leadMs), early: Math.round(-lateMs) };
    wpLog('release', { reason, action, ...positions, ...times, plannedKind, kind });
    if (reason === 'start') reportStart(leadMs);
  }

  function schedule(start: Start): void {
    const inMs = start.startAt - service.serverNow();
    if (isStartMissed(start, service.serverNow())) {
      wpLog('stale_start_at_dropped', { agoMs: Math.round(-inMs) });
      service.releaseStart();
      return;
    }
    core.endHostTimeline();
    if (inMs > START_LATENCY_MAX_MS) {
      setPaused(true);
      // Seeks now, while the party still waits for its start time. Once the film plays, a seek would take longer than
      // the gap it closes.
      const position = film().loaded ? holdSeekTarget(playback.getLivePosition(), start.position) : null;
      if (position !== null) seek(position);
    }
    const kind = kindOfStart(start.position);
    const leadMs = startLatencyFor(core.latencies[film().activeEngine].start, kind).estimate();
    if (start.reason === 'start') countDown(start.startAt);
    timers.release.start(Math.max(0, Math.min(inMs - leadMs, MAX_WAIT_MS)), () => release(start, kind, leadMs));
  }

  function checkStart(): void {
    const start = pendingStart(party.getState().gate);
    const startAt = start?.startAt ?? null;
    if (startAt === knownStartAt) return;
    knownStartAt = startAt;
    timers.release.cancel();
    timers.countdown.cancel();
    status.setState({ countdown: null });
    if (start && core.showsRoomTitle()) schedule(start);
  }

  function check(): void {
    checkArming();
    checkStart();
  }

  const end = core.onChange(check);
  check();
  return () => {
    end();
    for (const timer of Object.values(timers)) timer.cancel();
  };
}
