import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import { t } from '#/i18n/messages';
import type { VideoFailure } from '#/platform/video/videoView';
import { type EngineContext, reportedEngine } from '../engine/engineContext';
import { hasStarted, isFileUrl } from '../engine/engineTransitions';
import type { PlayerError } from '../engineTypes';
import { engineFallbackVerdict, failureFields, mpvErrorToken, urlPathExtension } from '../reports/failureTokens';
import type { PlaybackContextFields } from '../reports/playbackContext';
import { formatEvidenceStack } from '../reports/playbackEvidence';
import type { PlaybackReports } from '../reports/playbackReports';
import { afterFailure, gaveUpReason, otherPlayerOffer, reportedTypeAfterFailure } from './afterFailure';
import { isDeadLinkAtStart } from './deadLink';
import type { Failure } from './errorPlan';
import { playbackErrorCode } from './errorTokens';
import {
  FILE_NOT_FOUND,
  isConnectionCategory,
  isDeadLinkCategory,
  isFileCategory,
  type PlayerErrorCode,
} from './playerErrors';
import { noSourceLeftText } from './sourceFailover';
import { canOfferReport, isOurPlayerErrorCategory, playerErrorText } from './sourceFailureDiagnosis';

const statusOf = ({ error, httpStatus }: Failure) => error.httpStatus ?? (httpStatus ? Number(httpStatus) : undefined);

/** The errors that nothing could mend: what the viewer is told, what the screen is to do, and what is reported. */
export function createFinalErrors(engine: EngineContext, reports: PlaybackReports) {
  const { clock, reportPlaybackError, diagnose } = engine.services;

  function decideNext(code: PlayerErrorCode, { bothEnginesFailed = false, deadLink = false, reason = '' } = {}) {
    const { sourceFacts, session } = engine.input;
    const deadAtStart = isDeadLinkCategory(code) && !hasStarted(engine.cells);
    const next = afterFailure(sourceFacts, { bothEnginesFailed, deadAtStart, deadLink });
    if (next === 'toldNoneLeft') sessionBreadcrumbs.gaveUp('all-tried');
    if (next === 'told') sessionBreadcrumbs.gaveUp(reason || gaveUpReason(code, session.engineMode !== 'auto'));
    return next;
  }

  /** `mpvAttempted` is whether the second engine had its turn at this source. */
  function failureReport(failure: Failure, mpvAttempted: boolean, extra?: PlaybackContextFields): PlaybackErrorReport {
    const { error, category, contentClass } = failure;
    const { activeEngine, loaded } = engine.cells;
    const { primary, allowMpvFallback } = engine.input.session;
    const lastLog = reports.logRing.lastText();
    return {
      errorType: failure.telemetryType,
      engine: reportedEngine(activeEngine),
      stage: loaded ? 'playback' : 'load',
      message: failure.telemetryMessage,
      codec: failure.codec,
      context: reports.playbackContextLine(
        { provider: isConnectionCategory(category) },
        {
          ...failureFields(error, { engine: activeEngine, isCodecError: category === 'codec', lastLog }),
          ct: contentClass,
          ext: urlPathExtension(primary.url),
          status: statusOf(failure),
          fallback: isFileCategory(category) && engineFallbackVerdict(activeEngine, mpvAttempted, allowMpvFallback),
          ...extra,
        },
      ),
      stack: formatEvidenceStack({
        chain: activeEngine === 'exo' ? error.causeChain : undefined,
        body: ['text', 'html', 'json'].includes(contentClass ?? '') ? error.bodySnippet : undefined,
        logs: reports.logRing.lines(clock.now()),
      }),
    };
  }

  /** An add-on or a host that is down altogether is worth saying, as picking its next link would not help. */
  async function explain(shown: PlayerError, failure: Failure, wrap: (text: string) => string): Promise<void> {
    const { addonId, url } = engine.input.session.primary;
    const isCurrent = engine.beginWait();
    const { cause, message } = await diagnose(failure.message, addonId, url);
    if (cause === 'unknown' || shown.next === 'markedInList' || !isCurrent() || engine.cells.error !== shown) return;
    engine.change({ error: { ...shown, message: wrap(message), reportable: canOfferReport(cause) } });
  }

  function showFailure(failure: Failure, extra: PlaybackContextFields): void {
    const { error, category, telemetryType, httpStatus, rawToken } = failure;
    const { cells, input } = engine;
    const isMpv = cells.activeEngine === 'mpv';
    const bothEnginesFailed = isMpv && cells.recovery.firstEngineReport !== null;
    const mpvToken = isMpv ? mpvErrorToken(error.errorString) : undefined;
    const reportedType = reportedTypeAfterFailure(telemetryType, bothEnginesFailed, mpvToken);
    reports.flushFailedFailover();
    sessionBreadcrumbs.playbackFailed(telemetryType, httpStatus);
    const facts = { started: hasStarted(cells), httpStatus: statusOf(failure), contentTypeClass: failure.contentClass };
    const deadLink = !bothEnginesFailed && isDeadLinkAtStart(facts);
    const next = decideNext(category, { bothEnginesFailed, deadLink });
    reportPlaybackError({
      ...failureReport(failure, isMpv ? bothEnginesFailed : cells.mpvTried, extra),
      errorType: reportedType,
      errorCode: playbackErrorCode({ category, httpStatus, rawToken, nativeCode: error.errorCode }),
    });
    reports.noteFailure(reportedType);
    if (next === 'markedInList') sessionBreadcrumbs.deadLinkPicker();
    const ownText = () => {
      if (reportedType === 'link_failed') return t('This source could not be opened. Try another source.');
      const isMissingFile = error.errorCode === FILE_NOT_FOUND && isFileUrl(input.session.primary.url);
      return isMissingFile ? t('File missing') : playerErrorText(category, failure.message);
    };
    const wrap = (text: string) => (next === 'toldNoneLeft' ? noSourceLeftText(text) : text);
    const shown: PlayerError = {
      code: category,
      message: wrap(ownText()),
      next,
      bothEnginesFailed,
      reportedType,
      otherEngine: otherPlayerOffer(input.session.engineMode, category, cells.activeEngine),
      reportable: isOurPlayerErrorCategory(category),
    };
    // Begun first, since the screen may leave as soon as it hears of the error. Without an answer the text stands.
    explain(shown, failure, wrap).catch(() => {});
    engine.change({ error: shown });
  }

  function showMpvUnavailable({ errorCode: nativeCode }: VideoFailure): void {
    const message = t('MPV could not start on this device. Set Player Engine to Auto in Settings to keep watching.');
    reports.flushFailedFailover();
    const next = decideNext('unknown', { reason: 'engine' });
    const errorCode = playbackErrorCode({ category: 'unknown', nativeCode });
    reportPlaybackError({ errorType: 'unknown', errorCode, engine: 'mpv', stage: 'load', message });
    reports.noteFailure('unknown');
    engine.change({ error: { code: 'unknown', message, next, otherEngine: 'exo', reportable: true } });
  }

  /** Neither the source's fault nor the app's, so nothing is reported. */
  function showFfmpegMissing(): void {
    const message = t(
      'This film needs ffmpeg, which is not installed on this computer. The terminal in which Kinzo runs says how to install it. Then play the film again.',
    );
    engine.change({ error: { code: 'ffmpeg_missing', message, next: 'told' } });
  }

  function showNeverStarted(): void {
    const code = 'source_unreachable';
    engine.change({
      error: {
        code,
        message: t('This source never started sending data. Try another source.'),
        next: decideNext(code),
      },
    });
  }

  return { failureReport, showFailure, showMpvUnavailable, showFfmpegMissing, showNeverStarted };
}
