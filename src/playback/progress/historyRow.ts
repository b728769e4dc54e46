import { getPosterUrl } from '#/cards/artwork/imageAddresses';
import { publicUrlOrUndefined } from '#/core/servers/secretBases';
import { isoTime } from '#/core/values/times';
import type { HistoryItem } from '#/library/history/historyItem';
import { calculateProgressPercent, isPlaceholderLength } from '#/library/history/historyProgressRules';
import { wireTitle } from '#/library/items/wireTitle';
import type { SavedTrackChoices } from '#/subtitles/trackTypes';
import type { EngineState } from '../engine/engineState';
import { playingUrl } from '../engine/engineTransitions';
import type { PlayerEngineInput } from '../engineTypes';
import { isFinishedPosition, trustSkipSegments } from '../segments/skipSegments';
import { resumeGuardBlocksSave } from './resumeRules';
import { guessedLength } from './titleLength';

/** What the history knows the playing video by. */
export type TrackedVideo = Pick<HistoryItem, 'imdbId' | 'season' | 'episode'> & { type: 'movie' | 'series' };

/** Nothing without an IMDb id, and for a series without its episode. */
export function trackedVideo({ imdbId, type, season, episode }: PlayerEngineInput): TrackedVideo | undefined {
  if (!imdbId) return undefined;
  if (season !== undefined && episode !== undefined) return { imdbId, type: 'series', season, episode };
  return type === 'series' || (season ?? episode) !== undefined ? undefined : { imdbId, type: 'movie' };
}

/** Whether the position says anything of the title: not in a live stream, a placeholder clip or before a resume. */
export const isTitlePosition = (state: EngineState, position: number): boolean =>
  state.liveVerdict === 'finite' &&
  !resumeGuardBlocksSave(state.resumeGuard, position) &&
  !isPlaceholderLength(state.duration, state.lengthFloor);

/**
 * What a position says of the title: it is being watched; it is finished, since the film has played on into its credits or
 * its end; or nothing, where a seek or a resume has only just led there.
 */
export function progressAt(
  input: PlayerEngineInput,
  state: EngineState,
  position: number,
): 'watching' | 'finished' | 'unclear' {
  if (!isTitlePosition(state, position)) return 'unclear';
  // The screen's segments are a render behind: at the load they are still those of a file of unknown length.
  const credits = trustSkipSegments(input.creditsSegmentsRef?.current ?? [], state.duration);
  if (!isFinishedPosition(position, state.duration, credits)) return 'watching';
  return position >= state.settledFrom ? 'finished' : 'unclear';
}

export const titleLength = (
  { catalogRuntime }: PlayerEngineInput,
  { duration }: EngineState,
  position: number,
): number => (duration > 0 ? duration : guessedLength(catalogRuntime, position));

/** What is playing, and how far it is. */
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

/** What it takes to go on with the same source, sound and subtitles. */
export function sourceFields(
  input: PlayerEngineInput,
  state: EngineState,
  choices: SavedTrackChoices,
): Partial<HistoryItem> {
  const { primary } = input.session;
  return {
    episodeTitle: input.episodeTitle,
    poster: getPosterUrl({ imdbId: input.imdbId, poster: input.poster }),
    streamUrl: publicUrlOrUndefined(playingUrl(state, primary)),
    torrentInfoHash: primary.infoHash || undefined,
    torrentFileIdx: primary.fileIdx,
    torrentTitle: input.torrentTitle || undefined,
    preferredEngine: state.activeEngine,
    ...choices,
  };
}
