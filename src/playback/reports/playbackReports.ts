import { providerFromUrl } from '#/addons/streams/addonReportContext';
import { PlaybackRecovery, sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { type EngineContext, reportedEngine } from '../engine/engineContext';
import type { EngineState } from '../engine/engineState';
import { playingUrl } from '../engine/engineTransitions';
import { refreshOutcome, trailAfterStart } from '../failures/linkRefresh';
import type { RecoveryReason } from '../failures/playbackWatchdog';
import type { Recovery } from '../failures/recovery';
import { startTimeFields, startTiming } from '../startTiming';
import {
  classifySourceKind,
  estimateFileKbps,
  formatPlaybackContext,
  type PlaybackContextFields,
} from './playbackContext';
import { formatEvidenceStack, PlayerLogRing } from './playbackEvidence';

const STALL_REPORT_THRESHOLD = 4;
const STALLED_EXIT_MS = 10_000;
const DOWNLOAD_FRESH_MS = 15_000;

interface ContextOptions {
  provider?: boolean;
  fileKbps?: boolean;
  /** Include the outcome of a link refresh. Default: true. */
  refresh?: boolean;
}

function stallPhase({ loaded, bufferingSince, seeking, paused }: EngineState): string {
  if (!loaded) return 'startup';
  if (bufferingSince !== undefined) return seeking ? 'seek' : 'rebuffer';
  return paused ? 'paused' : 'playing';
}

function stallEvidence(state: EngineState, now: number): PlaybackContextFields {
  const { download, bufferingSince } = state;
  const age = now - (download?.at ?? now);
  return {
    aheadMs: Math.max(0, (state.bufferedTime - state.time) * 1000),
    dlBps: age > DOWNLOAD_FRESH_MS ? 0 : download?.dlBps,
    lastByteMs: download?.lastByteAgoMs === undefined ? undefined : download.lastByteAgoMs + age,
    phase: stallPhase(state),
    bufwaitMs: bufferingSince === undefined ? undefined : Math.max(0, now - bufferingSince),
  };
}

function playbackStartSource(fromMediaServer: boolean, url: string): string {
  if (fromMediaServer) return 'server';
  return /^(?:file|content):\/\//i.test(url) ? 'local' : 'addon';
}

function withFailoverContext(context: string | undefined, fromType: string): string {
  const from = fromType.replace(/\W/g, '').slice(0, 24) || 'unknown';
  return [context, `failover=exo_mpv from=${from}`].filter(Boolean).join(' ');
}

/** Reports to telemetry that playback started or recovered, or was closed after stalls or before it started. */
export function createPlaybackReports(engine: EngineContext) {
  const { clock, reportPlaybackError, reportPlaybackStarted } = engine.services;
  const logRing = new PlayerLogRing();
  const recovery = new PlaybackRecovery();

  function playbackContextLine(options: ContextOptions, extra: PlaybackContextFields): string {
    const { input, state } = engine;
    const { primary } = input.session;
    const { duration, network } = state;
    return formatPlaybackContext({
      source: classifySourceKind(primary.url, primary.infoHash, input.torrentTitle),
      engine: reportedEngine(state.activeEngine),
      height: state.height,
      bandwidthKbps: state.bandwidthKbps,
      ttffMs: state.timeToLoadMs,
      firstByteMs: state.firstByteMs,
      prepMs: state.timeToLoadMs,
      decoderInitMs: state.decoderInitMs,
      rebuffers: state.rebuffers,
      ramMb: deviceInfo.totalMemory && deviceInfo.totalMemory / 2 ** 20,
      network: network.isConnected ? (network.isWifi ? 'wifi' : 'cellular') : 'offline',
      passthrough: input.settings.audioPassthrough,
      subtitle: engine.tracks.store.getState().subtitleKind,
      trail: sessionBreadcrumbs.snapshot(),
      ...(duration > 0 && { positionSec: state.time, durationSec: duration }),
      ...(options.provider && { provider: providerFromUrl(primary.url) }),
      ...(options.fileKbps && { fileKbps: estimateFileKbps(input.fileSizeBytes, duration) }),
      ...(options.refresh !== false && {
        refresh: refreshOutcome(state.refreshTrail),
        cached: playingUrl(state, primary) === input.cachedLinkUrl,
      }),
      ...extra,
    });
  }

  /** For reports that don't describe an error of the video view: adds the buffer's state and the latest log lines. */
  const withEvidence = (options: ContextOptions, extra?: PlaybackContextFields) => ({
    engine: reportedEngine(engine.state.activeEngine),
    context: playbackContextLine(options, { ...extra, ...stallEvidence(engine.state, clock.now()) }),
    stack: formatEvidenceStack({ logs: logRing.lines(clock.now()) }),
  });

  const recovered = (stage: string, from: string, recover?: RecoveryReason): PlaybackErrorReport => ({
    errorType: 'recovered',
    stage,
    message: from,
    ...withEvidence({ provider: true, refresh: false }, { recover }),
  });

  function reportStart(timeToLoadMs: number): void {
    const { input, state } = engine;
    sessionBreadcrumbs.firstFrame(timeToLoadMs);
    reportPlaybackStarted(
      reportedEngine(state.activeEngine),
      playbackStartSource(!!input.mediaServer, input.session.primary.url),
      startTimeFields(startTiming.firstFrame(clock.now())),
    );
  }

  function reportRecoveriesAtLoad({ state, failure, firstEngineReport: held }: Recovery): void {
    if (state === 'openingFreshLink' && failure) {
      engine.change({ refreshTrail: trailAfterStart(engine.state.refreshTrail) });
      reportPlaybackError(recovered('load', failure.telemetryType, 'link_refresh'));
    }
    const firstFailure = recovery.frameRendered();
    if (!firstFailure) return;
    sessionBreadcrumbs.outcome('recovered');
    const report = recovered('load', firstFailure);
    reportPlaybackError({
      ...report,
      ...(held && {
        codec: held.codec,
        stack: held.stack ?? report.stack,
        context: withFailoverContext(report.context, held.errorType),
      }),
    });
  }

  /** Reports the failure of the "exo" engine, which was held back in case "mpv" could play the film. */
  function flushFailedFailover(): void {
    const { recovery } = engine.state;
    const { firstEngineReport: held } = recovery;
    if (!held) return;
    engine.change({ recovery: { ...recovery, firstEngineReport: null } });
    const context = withFailoverContext(held.context, held.errorType);
    reportPlaybackError({ ...held, errorCode: 'mpv_failover_failed', context });
  }

  function reportStallOnLeave(): void {
    const { rebuffers, error } = engine.state;
    if (error || rebuffers < STALL_REPORT_THRESHOLD) return;
    const message = `Playback rebuffered ${rebuffers} times`;
    reportPlaybackError({ errorType: 'stall', stage: 'playback', message, ...withEvidence({ fileKbps: true }) });
  }

  function reportStalledExit(): void {
    const { loaded, error, bufferingSince } = engine.state;
    if (!loaded || error || bufferingSince === undefined || clock.now() - bufferingSince <= STALLED_EXIT_MS) return;
    reportPlaybackError({
      errorType: 'stalled_exit',
      stage: 'playback',
      message: 'Left while the playback was frozen',
      ...withEvidence({ provider: true, fileKbps: true }),
    });
  }

  function reportLeftUnplayed(): void {
    const { error, timeToLoadMs, startedAt } = engine.state;
    if (error || timeToLoadMs !== undefined) return;
    sessionBreadcrumbs.outcome('left-unplayed');
    const evidence = withEvidence({});
    reportPlaybackError({
      errorType: 'left_unplayed',
      stage: 'startup',
      message: 'Left before playback started',
      ...evidence,
      context: `waited_s=${Math.round((clock.now() - startedAt) / 1000)} ${evidence.context}`,
    });
  }

  return {
    logRing,
    playbackContextLine,
    flushFailedFailover,
    /** The next load reports a recovery from this failure. */
    noteFailure: (type: string) => recovery.failed(type),
    reportWatchdogRecovery: (from: string, reason: RecoveryReason) =>
      reportPlaybackError(recovered('playback', from, reason)),
    onOpen(): void {
      const { failedSources, sourcePick } = engine.input;
      sessionBreadcrumbs.reset();
      if (failedSources?.viaDeadLinkList) sessionBreadcrumbs.deadLinkPicker();
      if (sourcePick && sourcePick.index >= 0 && sourcePick.total > 0) {
        sessionBreadcrumbs[sourcePick.byViewer ? 'sourceChosen' : 'sourcePicked'](sourcePick.index, sourcePick.total);
      }
      recovery.failed(failedSources?.firstType);
    },
    /** `isFirst` is false when the source loads again. `recovery` is the one that this load has completed. */
    onLoad(isFirst: boolean, recovery: Recovery): void {
      if (isFirst) reportStart(engine.state.timeToLoadMs ?? 0);
      reportRecoveriesAtLoad(recovery);
    },
    onSourceLeft(): void {
      reportStallOnLeave();
      flushFailedFailover();
    },
    onClose(): void {
      reportStalledExit();
      reportStallOnLeave();
      flushFailedFailover();
      reportLeftUnplayed();
    },
  };
}

export type PlaybackReports = ReturnType<typeof createPlaybackReports>;
