import type { AddonStream } from '#/addons/addonTypes';
import { idsForAddons } from '#/library/episodes/animeRefs';
import type { VideoFailure } from '#/platform/video/videoView';
import { type EngineContext, reportedEngine } from '../engine/engineContext';
import {
  afterEnd,
  forReconnect,
  isFileUrl,
  isLive,
  isOnline,
  playingUrl,
  watchdogSnapshot,
} from '../engine/engineTransitions';
import type { PlayerEngineInput, ReopenedTorrent } from '../engineTypes';
import type { ProgressSaving } from '../progress/progressSaving';
import type { PlaybackContextFields } from '../reports/playbackContext';
import type { PlaybackReports } from '../reports/playbackReports';
import { normalizeStreamHeaders } from '../session/streamHeaders';
import { isPlayableInternally } from '../session/streamKinds';
import { categorizeFailure, type Failure } from './categorizeFailure';
import { planForError } from './errorPlan';
import { createFinalErrorHandler } from './finalErrorHandler';
import { type PlayingSource, pickFreshLink, pickStartRefreshLink, trailAfterStart } from './linkRefresh';
import { END_GRACE_S, type WatchdogAction } from './playbackWatchdog';
import { isHandlingError, NO_RECOVERY, type Recovery } from './recovery';
import { ERROR_FINAL_DELAY_MS, START_TIMEOUT_MS, STARTUP_CHECK_MS } from './waits';

const NO_DATA: VideoFailure = {
  errorCode: 'ERROR_CODE_IO_NETWORK_CONNECTION_TIMEOUT',
  errorString: 'Playback stopped: no data from the stream',
};

function streamVideoId({ videoId, catalogId, imdbId, season, episode }: PlayerEngineInput): string | undefined {
  const isEpisode = catalogId && season !== undefined && episode !== undefined;
  return videoId ?? (isEpisode ? `${catalogId}:${season}:${episode}` : (catalogId ?? imdbId));
}

/** Carries out what `planForError` and the watchdog decide. */
export function createErrorPipeline(engine: EngineContext, progress: ProgressSaving, reports: PlaybackReports) {
  const { clock, log, queryStreams, isServerSignedOut } = engine.services;
  const finalErrors = createFinalErrorHandler(engine, reports);
  const stream = () => engine.input.session.primary;
  /** True while a torrent is being reopened. Nothing is retried meanwhile, since there is no URL yet. */
  let isReopening = false;
  const snapshot = () => {
    const { state, input } = engine;
    // A party pauses a stalled film until it has loaded, so the film must recover while paused.
    const paused = state.paused && !(input.sourceInfo.inParty && state.buffering);
    const info = watchdogSnapshot({ ...state, paused }, stream(), engine.now());
    return isReopening ? { ...info, receiving: true } : info;
  };
  const askWatchdog = (failure: Failure) => engine.watchdog.onError(snapshot(), failure.watchdogKind);

  const setRecovery = (changes: Partial<Recovery>) =>
    engine.change({ recovery: { ...engine.state.recovery, ...changes } });

  async function reopenTorrent(url: string): Promise<ReopenedTorrent | null> {
    isReopening = true;
    const reopened = (await engine.input.reopenTorrent?.(url)) ?? null;
    isReopening = false;
    return reopened;
  }

  /**
   * Reopens the view with a fresh link to the same file. Without one, calls `onMissing` with the number of streams
   * found.
   */
  async function refreshLink(
    addonsToAsk: 'own' | 'any' | 'none',
    whenFound: Recovery['state'],
    onMissing: (results: number) => void,
  ): Promise<void> {
    const { input } = engine;
    const { url: forUrl, addonId, infoHash, fileIdx } = stream();
    const url = playingUrl(engine.state, stream());
    const playing: PlayingSource = {
      url,
      addonId,
      infoHash,
      fileIdx,
      filename: input.streamHints?.filename,
      releaseTitle: input.torrentTitle,
      isLive: isLive(engine.state),
    };
    const videoId = streamVideoId(input);
    const isCurrent = engine.beginWait();
    engine.change({ buffering: true, ...(addonsToAsk !== 'none' && { refreshTrail: 'asked' }) });
    const torrent = await reopenTorrent(forUrl);
    let results: AddonStream[] = [];
    if (!torrent?.url && videoId && addonsToAsk !== 'none' && (addonId || addonsToAsk === 'any')) {
      // A failed request counts as no streams.
      const ids = idsForAddons({ ...input, videoId });
      results = await queryStreams(addonId || undefined, input.type || 'movie', ids).catch(() => []);
    }
    // A live channel may have recovered meanwhile.
    if (!isCurrent() || engine.state.recovery.state === 'none') return;
    const pick = addonsToAsk === 'any' ? pickStartRefreshLink : pickFreshLink;
    const fresh = torrent?.url ? { url: torrent.url } : pick(playing, results.filter(isPlayableInternally));
    if (!fresh?.url && torrent?.kind === 'no-space') {
      setRecovery({ state: 'stopped' });
      finalErrors.showDeviceFault('disk_full');
      return;
    }
    if (!fresh?.url) return onMissing(results.length);
    log('fresh link found for the same file');
    setRecovery({ state: whenFound });
    const freshLink = { forUrl, url: fresh.url, headers: normalizeStreamHeaders(fresh.behaviorHints) };
    engine.change({ ...forReconnect(engine.state), freshLink, refreshTrail: 'found' });
  }

  function refreshBeforeStart({ error, httpStatus, telemetryType }: Failure): void {
    const asked = stream().addonId ? 'the addon' : 'the addons';
    log(`start refresh: HTTP ${httpStatus} before the first frame, asking ${asked} for the same file`);
    setRecovery({ state: 'askingForLink', failure: { error, telemetryType } });
    void refreshLink('any', 'openingFreshLink', (results) => {
      log(`start refresh: no fresh link for the same file (${results} answers)`);
      takeError(error);
    });
  }

  function applyWatchdogAction(action: WatchdogAction): void {
    if (action.kind === 'none') return;
    const { time, activeEngine, recovery, refreshTrail } = engine.state;
    const { failure, firstEngineReport } = recovery;
    const at = `at=${Math.round(time)}s`;
    const onEngine = `engine=${reportedEngine(activeEngine)}`;
    switch (action.kind) {
      case 'hold':
        engine.change({ buffering: true });
        break;
      case 'wait_offline':
        // No loading indicator while the film is paused or still plays from its buffer.
        if (engine.watchdog.still(snapshot())) engine.change({ buffering: true });
        break;
      case 'reconnect':
        log(`watchdog: reconnect reason=${action.reason} attempt=${action.attempt} ${at} ${onEngine}`);
        engine.cancel('finalError');
        setRecovery({ state: 'reconnecting' });
        engine.change(forReconnect(engine.state));
        break;
      case 'refresh_link':
        log(`watchdog: link expired, asking the addon for a fresh link ${at}`);
        setRecovery({ state: 'reconnecting' });
        void refreshLink('own', 'reconnecting', (results) => {
          log(`watchdog: no fresh link for the same file (${results} answers)`);
          applyWatchdogAction(engine.watchdog.refreshFailed(snapshot()));
        });
        break;
      case 'recovered': {
        const from = failure?.telemetryType ?? 'stall';
        log(`watchdog: recovered reason=${action.reason} from=${from} ${onEngine}`);
        engine.change({ recovery: NO_RECOVERY, refreshTrail: trailAfterStart(refreshTrail), buffering: false });
        // Not reported if only the device was offline.
        if (action.reason !== 'offline_wait') reports.reportWatchdogRecovery(from, action.reason);
        break;
      }
      case 'give_up':
        log(`watchdog: giving up reason=${action.reason} ${onEngine}`);
        engine.change({ recovery: { ...NO_RECOVERY, firstEngineReport } });
        takeError(failure?.error ?? NO_DATA);
        break;
    }
  }

  /** Retries at once, at the viewer's request. A torrent is always reopened in the torrent engine. */
  function reconnect(): void {
    const action = engine.watchdog.retry(snapshot());
    const isTorrent = action.kind === 'reconnect' && stream().infoHash;
    if (isTorrent) void refreshLink('none', 'reconnecting', () => applyWatchdogAction(action));
    else applyWatchdogAction(action);
  }

  function leaveToWatchdog({ error, telemetryType, category }: Failure, action: WatchdogAction, remark = ''): void {
    const { recovery, activeEngine } = engine.state;
    log(`watchdog: ${action.kind} after ${category} error${remark} engine=${activeEngine}`);
    setRecovery({ state: 'reconnecting', failure: recovery.failure ?? { error, telemetryType } });
    engine.change({ receiving: false });
    applyWatchdogAction(action);
  }

  function handOverToMpv(failure: Failure): void {
    // Failures of downloaded files aren't reported, since no source is at fault.
    if (!isFileUrl(stream().url)) {
      setRecovery({ firstEngineReport: finalErrors.failureReport(failure, false) });
      reports.noteFailure(failure.telemetryType);
    }
    engine.switchEngine('mpv', { mpvTried: true });
  }

  function finishPlaybackError(failure: Failure, extra: PlaybackContextFields): void {
    const action = failure.watchdogKind === 'connection' && !isOnline(engine.state, stream()) && askWatchdog(failure);
    if (action && action.kind === 'wait_offline') leaveToWatchdog(failure, action, ' (offline after the error)');
    else finalErrors.showFailure(failure, extra);
  }

  function takeError(error: VideoFailure): void {
    progress.saveFinal();
    const failure = categorizeFailure(error, engine.state);
    const { activeEngine, firstByteMs = error.firstByteMs } = engine.state;
    engine.change({ contentClass: failure.contentClass, firstByteMs });
    const plan = planForError(failure, engine.state, engine.input, () => askWatchdog(failure), isServerSignedOut);
    switch (plan.kind) {
      case 'backToExo':
        engine.switchEngine('exo');
        break;
      case 'mpvUnavailable':
        setRecovery({ state: 'stopped' });
        finalErrors.showMpvUnavailable(error);
        break;
      case 'deviceFault':
        setRecovery({ state: 'stopped' });
        finalErrors.showDeviceFault(plan.fault);
        break;
      case 'end':
        log(`error in the last ${END_GRACE_S} s treated as the end engine=${activeEngine}`);
        setRecovery({ state: 'stopped' });
        engine.change(afterEnd(engine.state));
        progress.onEnd();
        break;
      case 'startRefresh':
        refreshBeforeStart(failure);
        break;
      case 'watchdog':
        leaveToWatchdog(failure, plan.action);
        break;
      case 'handOver':
        handOverToMpv(failure);
        break;
      case 'surface': {
        const { noSwitch, recover } = plan;
        log(`no engine switch: reason=${noSwitch} engine=${activeEngine} category=${failure.category}`);
        setRecovery({ state: 'stopped' });
        engine.after('finalError', ERROR_FINAL_DELAY_MS, () => finishPlaybackError(failure, { noSwitch, recover }));
      }
    }
  }

  /** Shows an error if the source sends no data before it has loaded, since a silent host causes no error event. */
  function watchStartup(silentSince = clock.now(), wasOnline = true): void {
    engine.after('startup', STARTUP_CHECK_MS, () => {
      const { loaded, error, dataSeen } = engine.state;
      if (loaded || error) return;
      engine.change({ dataSeen: false });
      const online = isOnline(engine.state, stream());
      // Time offline doesn't count.
      const since = dataSeen || !online || !wasOnline ? clock.now() : silentSince;
      if (clock.now() - since >= START_TIMEOUT_MS) finalErrors.showNeverStarted();
      else watchStartup(since, online);
    });
  }

  return {
    watchStartup,
    handlePlaybackError(error: VideoFailure): void {
      if (!isHandlingError(engine.state.recovery)) takeError(error);
    },
    reconnect: () => isReopening || reconnect(),
    onSecond: () => applyWatchdogAction(engine.watchdog.tick(snapshot())),
    onNetworkChange: () => isReopening || applyWatchdogAction(engine.watchdog.onNetworkChange(snapshot())),
  };
}

export type ErrorPipeline = ReturnType<typeof createErrorPipeline>;
