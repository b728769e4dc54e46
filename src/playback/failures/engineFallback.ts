import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import type { EngineName } from '../session/playerSession';
import { isConnectionCategory, isFileCategory, type PlayerErrorCategory } from './playerErrors';

export type NoSwitchReason = 'no_other_engine' | 'engine_pref' | 'already_tried' | 'connection' | 'category';

interface FallbackFacts {
  activeEngine: EngineName;
  allowMpvFallback: boolean;
  alreadyTried: boolean;
  category: PlayerErrorCategory;
  hasLoadedOnce: boolean;
}

/** Why mpv does not take over; null when it does. */
export function noSwitchReason(facts: FallbackFacts): NoSwitchReason | null {
  const { category } = facts;
  if (facts.activeEngine !== 'exo') return 'no_other_engine';
  if (!facts.allowMpvFallback) return 'engine_pref';
  if (facts.alreadyTried) return 'already_tried';
  if (isConnectionCategory(category)) return 'connection';
  return isFileCategory(category) || !facts.hasLoadedOnce ? null : 'category';
}

export function withFailoverContext(context: string | undefined, fromType: string): string {
  const from = fromType.replace(/\W/g, '').slice(0, 24) || 'unknown';
  return [context, `failover=exo_mpv from=${from}`].filter(Boolean).join(' ');
}

/** The first engine's failure is reported only when the second one does no better. */
export const failedFailover = (held: PlaybackErrorReport): PlaybackErrorReport => ({
  ...held,
  errorCode: 'mpv_failover_failed',
  context: withFailoverContext(held.context, held.errorType),
});
