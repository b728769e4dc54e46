import { attemptBreadcrumbs, startPlayAttempt } from '#/core/reports/breadcrumbs';
import { reportOperationFailure, reportPlaybackError } from '#/core/reports/telemetry';

// A play attempt lasts from pressing Play until the player opens, or until the attempt fails or is cancelled. Only one
// runs at a time.

type PlayAttemptEnd =
  | 'no_stream_addon'
  | 'all_failed'
  | 'no_streams'
  | 'resolve_failed'
  | 'cancelled'
  | 'no_match'
  | 'needs_debrid'
  | 'offline_missing'
  | 'unsupported';

/** Only these reasons are reported here. The others are reported elsewhere, or are caused by the viewer. */
const REPORTED_ENDS: readonly PlayAttemptEnd[] = ['no_match', 'offline_missing', 'unsupported'];

let hasEnded = false;
const reportedOrigins = new Set<string>();

export function beginPlayAttempt(kind: 'resume' | 'movie' | 'series'): void {
  hasEnded = false;
  startPlayAttempt(kind);
}

export function endPlayAttempt(type: PlayAttemptEnd): void {
  if (hasEnded) return;
  hasEnded = true;
  attemptBreadcrumbs.endedWithoutPlaying(type);
  if (REPORTED_ENDS.includes(type)) reportOperationFailure('addon', 'play', { type, code: type });
}

export function playAttemptReachedPlayer(): void {
  hasEnded = true;
}

/**
 * Reports that a chosen torrent can't be played or, for `all`, that only such torrents were found. Reports each `origin`
 * once until the app is closed.
 */
export function reportUnplayablePick(origin: 'all' | 'list' | 'player'): void {
  if (reportedOrigins.has(origin)) return;
  reportedOrigins.add(origin);
  const context = `src=torrent where=${origin}`;
  reportPlaybackError({ errorType: 'unplayable_pick', message: origin, stage: 'sources', context });
}
