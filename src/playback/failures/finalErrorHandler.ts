import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import { te } from '#/i18n/messages';
import type { VideoFailure } from '#/platform/video/videoView';
import { type EngineContext, reportedEngine } from '../engine/engineContext';
import { hasStarted, isFileUrl } from '../engine/engineTransitions';
import type { PlayerError } from '../engineTypes';
import {
  engineFallbackVerdict,
  failureFields,
  isTextContent,
  mpvErrorToken,
  urlPathExtension,
} from '../reports/failureTokens';
import type { PlaybackContextFields } from '../reports/playbackContext';
import { formatEvidenceStack } from '../reports/playbackEvidence';
import type { PlaybackReports } from '../reports/playbackReports';
import { type Failure, FILE_NOT_FOUND, isDeadLink, WHOLE_FILE_ONLY } from './categorizeFailure';
import { playbackErrorCode } from './errorTokens';
import {
  type DeviceFault,
  failureOutcome,
  morePrecise,
  otherPlayerOffer,
  PLAYER_ERRORS,
  type PlayerErrorKind,
  playerErrorText,
} from './playerErrors';

const MPV_LINK_OPEN_FAILED = 'this_source_could_not_be_opened_reliably';

const statusOf = ({ error, httpStatus }: Failure) => error.httpStatus ?? (httpStatus ? Number(httpStatus) : undefined);

/** Reports are always in English. */
const englishText = (kind: PlayerErrorKind) => PLAYER_ERRORS[kind].reported ?? te(PLAYER_ERRORS[kind].text);

function gaveUpReason(kind: PlayerErrorKind, enginePinned: boolean): string {
  const { fault, isDeadAtStart } = PLAYER_ERRORS[kind];
  if (isDeadAtStart) return 'dead';
  if (kind === 'mpv_unavailable' || (fault === 'file' && enginePinned)) return 'engine';
  if (kind === 'format') return 'container';
  return fault === 'unclear' ? 'other' : kind;
}

/**
 * Shows and reports errors that recovery couldn't fix. An error's kind decides what the viewer sees (`PLAYER_ERRORS`),
 * its category what is reported.
 */
export function createFinalErrorHandler(engine: EngineContext, reports: PlaybackReports) {
  const { clock, reportPlaybackError, diagnose } = engine.services;

  function decideNext(kind: PlayerErrorKind, { bothEnginesFailed = false, deadLink = false } = {}) {
    const { sourceInfo, session } = engine.input;
    const deadAtStart = PLAYER_ERRORS[kind].isDeadAtStart === true && !hasStarted(engine.state);
    const next = failureOutcome(sourceInfo, { bothEnginesFailed, deadAtStart, deadLink });
    if (next === 'shownNoneLeft') sessionBreadcrumbs.gaveUp('all-tried');
    if (next === 'shown') sessionBreadcrumbs.gaveUp(gaveUpReason(kind, session.engineMode !== 'auto'));
    return next;
  }

  const withText = (kind: PlayerErrorKind, error: Omit<PlayerError, 'message' | 'reportable'>): PlayerError => ({
    ...error,
    message: playerErrorText(kind, error.next),
    reportable: PLAYER_ERRORS[kind].fault === 'unclear',
  });

  function failureReport(failure: Failure, mpvAttempted: boolean, extra?: PlaybackContextFields): PlaybackErrorReport {
    const { error, category, contentClass } = failure;
    const { fault } = PLAYER_ERRORS[category];
    const { activeEngine, loaded } = engine.state;
    const { primary, allowMpvFallback } = engine.input.session;
    const lastLog = reports.logRing.lastText();
    return {
      errorType: failure.telemetryType,
      engine: reportedEngine(activeEngine),
      stage: loaded ? 'playback' : 'load',
      message: englishText(category),
      codec: failure.codec,
      context: reports.playbackContextLine(
        { provider: fault === 'connection' },
        {
          ...failureFields(error, { engine: activeEngine, isCodecError: category === 'codec', lastLog }),
          ct: contentClass,
          ext: urlPathExtension(primary.url),
          status: statusOf(failure),
          fallback: fault === 'file' && engineFallbackVerdict(activeEngine, mpvAttempted, allowMpvFallback),
          ...extra,
        },
      ),
      stack: formatEvidenceStack({
        chain: activeEngine === 'exo' ? error.causeChain : undefined,
        body: isTextContent(contentClass) ? error.bodySnippet : undefined,
        logs: reports.logRing.lines(clock.now()),
      }),
    };
  }

  /** Replaces the shown text if `diagnose` finds a more precise reason, such as an add-on that is down. */
  async function explain(kind: PlayerErrorKind, shown: PlayerError): Promise<void> {
    const { addonId, url } = engine.input.session.primary;
    const isCurrent = engine.beginWait();
    const found = await diagnose(addonId, url);
    if (!found || shown.next === 'markedInList' || !isCurrent() || engine.state.error !== shown) return;
    const message = playerErrorText(morePrecise(kind, found), shown.next);
    // 'http' only means that the add-on responds, so the viewer can still report the error.
    engine.change({ error: { ...shown, message, reportable: found === 'http' && shown.reportable } });
  }

  function kindOf({ error, category, telemetryType }: Failure, bothEnginesFailed: boolean): PlayerErrorKind {
    if (error.errorCode === WHOLE_FILE_ONLY) return 'whole_file_only';
    if (error.errorCode === FILE_NOT_FOUND && isFileUrl(engine.input.session.primary.url)) return 'file_missing';
    const isMpv = engine.state.activeEngine === 'mpv';
    const hasNotOpened = isMpv && mpvErrorToken(error.errorString) === MPV_LINK_OPEN_FAILED;
    return telemetryType === 'unknown' && (bothEnginesFailed || hasNotOpened) ? 'link_failed' : category;
  }

  function showFailure(failure: Failure, extra: PlaybackContextFields): void {
    const { error, category, telemetryType, httpStatus, rawToken } = failure;
    const { state, input } = engine;
    const isMpv = state.activeEngine === 'mpv';
    const bothEnginesFailed = isMpv && state.recovery.firstEngineReport !== null;
    const kind = kindOf(failure, bothEnginesFailed);
    const reportedType = kind === 'link_failed' ? kind : telemetryType;
    reports.flushFailedFailover();
    sessionBreadcrumbs.playbackFailed(telemetryType, httpStatus);
    const deadLink = !bothEnginesFailed && !hasStarted(state) && isDeadLink(statusOf(failure), failure.contentClass);
    const next = decideNext(kind, { bothEnginesFailed, deadLink });
    reportPlaybackError({
      ...failureReport(failure, isMpv ? bothEnginesFailed : state.mpvTried, extra),
      errorType: reportedType,
      errorCode: playbackErrorCode({ category, httpStatus, rawToken, nativeCode: error.errorCode }),
    });
    reports.noteFailure(reportedType);
    if (next === 'markedInList') sessionBreadcrumbs.deadLinkPicker();
    const otherEngine = otherPlayerOffer(input.session.engineMode, kind, state.activeEngine);
    const shown = withText(kind, { code: category, next, bothEnginesFailed, reportedType, otherEngine });
    // Must start before the error is set: if that closes the screen, only checks that already run are cancelled. If the
    // check fails, the text stays.
    explain(kind, shown).catch(() => {});
    engine.change({ error: shown });
  }

  function showMpvUnavailable({ errorCode: nativeCode }: VideoFailure): void {
    const kind = 'mpv_unavailable';
    reports.flushFailedFailover();
    const next = decideNext(kind);
    const errorCode = playbackErrorCode({ category: 'unknown', nativeCode });
    const message = englishText(kind);
    reportPlaybackError({ errorType: 'unknown', errorCode, engine: 'mpv', stage: 'load', message });
    reports.noteFailure('unknown');
    engine.change({ error: withText(kind, { code: 'unknown', next, otherEngine: 'exo' }) });
  }

  function showNeverStarted(): void {
    const kind = 'source_unreachable';
    engine.change({ error: withText(kind, { code: kind, next: decideNext(kind) }) });
  }

  /** Not reported, since neither the source nor the app is at fault. */
  function showDeviceFault(kind: DeviceFault): void {
    engine.change({ error: withText(kind, { code: kind, next: 'shown' }) });
  }

  return { failureReport, showFailure, showMpvUnavailable, showDeviceFault, showNeverStarted };
}
