import type { VideoPlayerEngine } from '#/core/settings/profileSettings';
import { t } from '#/i18n/messages';
import type { EngineName } from '../session/playerSession';
import { isDeadLinkCategory, isFileCategory, type PlayerErrorCode } from './playerErrors';

/** So many times in a row the app goes on to another source by itself. */
const MAX_SOURCE_ADVANCES = 3;

/** What is known of a source before it fails. */
export interface SourceFacts {
  /** The profile lets the app go on to the next source by itself. */
  autoSwitch: boolean;
  /** The app picked the source, not the viewer. */
  appPick: boolean;
  isLocal: boolean;
  fromMediaServer: boolean;
  inParty: boolean;
  /** The history names the release, which may be found again under another address. */
  canFindAgain: boolean;
  /** How many sources failed before this one. */
  failedBefore: number;
}

/** How it failed. */
interface FailureFacts {
  bothEnginesFailed: boolean;
  /** The host refused or was silent before anything played. */
  deadAtStart: boolean;
  /** The host says that there is no such file. */
  deadLink: boolean;
}

/**
 * What follows an error that nothing could mend: the same release is looked for again, the next source plays, the list
 * of sources opens with this one marked as dead, or the viewer is told, also that no source is left.
 */
export type AfterFailure = 'findAgain' | 'nextSource' | 'markedInList' | 'told' | 'toldNoneLeft';

export function afterFailure(source: SourceFacts, failure: FailureFacts): AfterFailure {
  if (source.canFindAgain) return 'findAgain';
  if (source.isLocal || source.fromMediaServer || source.inParty) return 'told';
  if (source.autoSwitch && source.appPick && (failure.bothEnginesFailed || failure.deadAtStart)) {
    return source.failedBefore < MAX_SOURCE_ADVANCES ? 'nextSource' : 'toldNoneLeft';
  }
  return failure.deadLink ? 'markedInList' : 'told';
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
  engine === 'mpv' ? t('Play with MPV') : t('Play with ExoPlayer');

const MPV_LINK_OPEN_FAILED = 'this_source_could_not_be_opened_reliably';

export const reportedTypeAfterFailure = (type: string, bothEnginesFailed: boolean, mpvErrorToken?: string): string =>
  type === 'unknown' && (bothEnginesFailed || mpvErrorToken === MPV_LINK_OPEN_FAILED) ? 'link_failed' : type;
