import { getPosterUrl } from '#/cards/artwork/imageAddresses';
import { publicUrlOrUndefined } from '#/core/servers/secretBases';
import { isoTime } from '#/core/values/times';
import type { HistoryItem } from '#/library/history/historyItem';
import { calculateProgressPercent } from '#/library/history/historyProgressRules';
import { wireTitle } from '#/library/items/wireTitle';
import type { SavedTrackChoices } from '#/subtitles/trackTypes';
import type { EngineState } from '../engine/engineState';
import { isClip, playingUrl } from '../engine/engineTransitions';
import type { PlayerEngineInput } from '../engineTypes';
import { isFinishedPosition, trustSkipSegments } from '../segments/skipSegments';
import { resumeGuardBlocksSave } from './resumeRules';
import { guessedDuration } from './titleDuration';

/** Identifies the playing video in the history. */
export type TrackedVideo = Pick<HistoryItem, 'imdbId' | 'season' | 'episode'> & { type: 'movie' | 'series' };

/** Undefined without an IMDb id, and for a series without an episode. */
export function trackedVideo({ imdbId, type, season, episode }: PlayerEngineInput): TrackedVideo | undefined {
  if (!imdbId) return undefined;
  if (season !== undefined && episode !== undefined) return { imdbId, type: 'series', season, episode };
  return type === 'series' || (season ?? episode) !== undefined ? undefined : { imdbId, type: 'movie' };
}

/**
 * Whether `position` is progress in the title. False for live streams, placeholder clips and before a resume takes
 * effect.
 */
export const countsAsProgress = (state: EngineState, position: number): boolean =>
  state.liveVerdict === 'finite' && !resumeGuardBlocksSave(state.resumeGuard, position) && !isClip(state);

/** `finished` once the film has played on into its credits or end. `unclear` right after a seek or resume to there. */
export function progressAt(
  input: PlayerEngineInput,
  state: EngineState,
  position: number,
): 'watching' | 'finished' | 'unclear' {
  if (!countsAsProgress(state, position)) return 'unclear';
  // Drops segments that don't fit the file's length. `creditsSegmentsRef` still has them right after loading, since it
  // is one render behind.
  const credits = trustSkipSegments(input.creditsSegmentsRef?.current ?? [], state.duration);
  if (!isFinishedPosition(position, state.duration, credits)) return 'watching';
  return position >= state.endCountsFrom ? 'finished' : 'unclear';
}

export const titleDuration = (
  { catalogRuntime }: PlayerEngineInput,
  { duration }: EngineState,
  position: number,
): number => (duration > 0 ? duration : guessedDuration(catalogRuntime, position));

export const positionRow = (
  video: TrackedVideo,
  { title, animeRef }: PlayerEngineInput,
  { position, duration, now }: { position: number; duration: number; now: number },
): HistoryItem => ({
  ...video,
  progress: calculateProgressPercent(position, duration),
  duration,
  currentTime: position,
  watchedAt: isoTime(now),
  title: wireTitle(title),
  animeRef,
});

/** Fields needed to resume with the same source, audio and subtitles. */
export function sourceFields(
  input: PlayerEngineInput,
  state: EngineState,
  choices: SavedTrackChoices,
): Partial<HistoryItem> {
  const { primary } = input.session;
  return {
    episodeTitle: input.episodeTitle,
    // The catalogue's own URL, since the cards derive others from it in case one fails.
    poster: input.poster || getPosterUrl({ imdbId: input.imdbId }),
    streamUrl: publicUrlOrUndefined(playingUrl(state, primary)),
    torrentInfoHash: primary.infoHash || undefined,
    torrentFileIdx: primary.fileIdx,
    torrentTitle: input.torrentTitle || undefined,
    preferredEngine: state.activeEngine,
    ...choices,
  };
}
