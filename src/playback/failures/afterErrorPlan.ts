import type { VideoPlayerEngine } from '#/core/settings/profileSettings';
import type { EngineName } from '../session/playerSession';
import { isDeadLinkCategory, isFileCategory, type PlayerErrorCode } from './playerErrors';
import { type SourceAdvanceContext, shouldAdvanceSource } from './sourceFailover';

/** Go on by itself, say that no source is left, show the error, or show the sources with the dead one marked. */
export type AfterErrorPlan = 'continue' | 'all-tried' | 'surface' | 'picker';

export function afterErrorPlan(context: SourceAdvanceContext & { deadLink?: boolean }): AfterErrorPlan {
  if (context.reResolveFirst) return 'continue';
  if (context.isLocal || context.fromMediaServer || context.inParty) return 'surface';
  const wantsAdvance = context.autoSwitch && ((context.bothEnginesFailed && context.appPick) || context.deadAppPick);
  if (wantsAdvance) return shouldAdvanceSource(context) ? 'continue' : 'all-tried';
  return context.deadLink ? 'picker' : 'surface';
}

/** For the breadcrumbs. */
export function gaveUpReason(code: PlayerErrorCode, enginePinned: boolean): string {
  if (isDeadLinkCategory(code)) return 'dead';
  if (isFileCategory(code) && enginePinned) return 'engine';
  if (code === 'format') return 'container';
  return code === 'unknown' ? 'other' : code;
}

/** Only to someone who has pinned the engine: otherwise the other one has had its turn. */
export function otherPlayerOffer(
  engineMode: VideoPlayerEngine,
  code: PlayerErrorCode,
  activeEngine: EngineName,
): EngineName | undefined {
  if (engineMode === 'auto' || !isFileCategory(code)) return undefined;
  return activeEngine === 'exo' ? 'mpv' : 'exo';
}

export const playWithLabel = (engine: EngineName): string =>
  engine === 'mpv' ? 'Play with MPV' : 'Play with ExoPlayer';

const MPV_LINK_OPEN_FAILED = 'this_source_could_not_be_opened_reliably';

export const reportedTypeAfterFailure = (type: string, bothEnginesFailed: boolean, mpvErrorToken?: string): string =>
  type === 'unknown' && (bothEnginesFailed || mpvErrorToken === MPV_LINK_OPEN_FAILED) ? 'link_failed' : type;
