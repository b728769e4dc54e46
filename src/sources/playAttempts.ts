import { attemptBreadcrumbs, startPlayAttempt } from '#/core/reports/breadcrumbs';
import { reportOperationFailure, reportPlaybackError } from '#/core/reports/telemetry';

// An attempt runs from the press on Play to the player, or to the first reason why nothing played. There is one at a time.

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

/** The other ends have reports of their own, or are the viewer's doing. */
const REPORTED_ENDS: readonly PlayAttemptEnd[] = ['no_match', 'offline_missing', 'unsupported'];

let hasEnded = false;
const reportedPlaces = new Set<string>();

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

/** A torrent was wanted where none can be played. Told once a run for each place. */
export function reportUnplayablePick(place: 'all' | 'list' | 'player'): void {
  if (reportedPlaces.has(place)) return;
  reportedPlaces.add(place);
  const context = `src=torrent where=${place}`;
  reportPlaybackError({ errorType: 'unplayable_pick', message: place, stage: 'sources', context });
}
