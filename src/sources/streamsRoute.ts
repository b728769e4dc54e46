import type { ProfileSettings } from '#/core/settings/profileSettings';
import { isFullImdbId } from '#/library/titles/fullImdbId';
import type { StreamsRouteParams } from '#/ui/navigation/routes';

/** What the history, the downloads and the media servers know a film or an episode by. */
export interface TitleIdentity {
  imdbId: string;
  season?: number;
  episode?: number;
}

/** Reads "tt0123456:2:5". */
export function episodeNumbersFromId(id: string | undefined): Required<TitleIdentity> | undefined {
  const [, imdbId, season, episode] = /^(tt\d+):(\d+):(\d+)$/.exec(id ?? '') ?? [];
  return imdbId ? { imdbId, season: Number(season), episode: Number(episode) } : undefined;
}

export function titleIdentity(params: StreamsRouteParams): TitleIdentity {
  const { id, episodeId, trackingImdbId, season, episode, untracked } = params;
  const named = episodeNumbersFromId(episodeId);
  if (named && isFullImdbId(named.imdbId)) return named;
  const isTracked = trackingImdbId && season !== undefined && episode !== undefined && !untracked;
  return isTracked ? { imdbId: trackingImdbId, season, episode } : { imdbId: id };
}

/** What the add-ons are asked for. */
export const searchKeyOf = ({ id, episodeId }: StreamsRouteParams): string => episodeId || id;

export const isResumeLaunch = ({ forceAutoPlay, resumeTime = 0 }: StreamsRouteParams): boolean =>
  forceAutoPlay === true || resumeTime > 0;

/** Whether an episode that follows another one starts by itself. If not, its sources are listed for the viewer to choose. */
export const startsNextEpisode = ({ autoPlay }: Pick<ProfileSettings, 'autoPlay'>, isInParty: boolean): boolean =>
  autoPlay || isInParty;

export const resumesSavedSource = (params: StreamsRouteParams): boolean =>
  !params.chooseSource && Boolean(params.torrentInfoHash || params.torrentTitle || params.partyMatchToken);
