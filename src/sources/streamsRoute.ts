import type { ProfileSettings } from '#/core/settings/profileSettings';
import { episodeNumbersFromId } from '#/library/episodes/episodeIdMapping';
import { isFullImdbId } from '#/library/titles/fullImdbId';
import type { CachedLink } from '#/playback/linkCache';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { computeMatchToken } from './partySource';

/** Identifies a film or an episode in the history, in the downloads and on media servers. */
export interface TitleIdentity {
  imdbId: string;
  season?: number;
  episode?: number;
}

export function titleIdentity(params: StreamsRouteParams): TitleIdentity {
  const { id, type, episodeId, trackingImdbId, season, episode, untracked } = params;
  if (type === 'movie') return { imdbId: trackingImdbId ?? id };
  const named = episodeNumbersFromId(episodeId);
  if (named && isFullImdbId(named.imdbId)) return named;
  const isTracked = trackingImdbId && season !== undefined && episode !== undefined && !untracked;
  return isTracked ? { imdbId: trackingImdbId, season, episode } : { imdbId: id };
}

/** The id in requests to add-ons. */
export const searchKeyOf = ({ id, episodeId }: StreamsRouteParams): string => episodeId || id;

/** Whether the viewer expects playback to continue, instead of a list. */
export const continuesPlayback = ({ launch }: StreamsRouteParams): boolean =>
  launch?.kind === 'resume' || launch?.kind === 'best' || launch?.kind === 'findAgain';

export const isResumeLaunch = (params: StreamsRouteParams): boolean =>
  continuesPlayback(params) || (params.resumeTime ?? 0) > 0;

/** The source that has just failed, if the app is searching for the same release again. */
export const failedSourceOf = ({ launch }: StreamsRouteParams) => (launch?.kind === 'findAgain' ? launch : undefined);

/** The failed sources, if the player requests the next one. */
export const failedBefore = ({ launch }: StreamsRouteParams): FailedSources | undefined =>
  launch?.kind === 'nextSource' ? launch.failed : undefined;

/** The dead links to mark in the list, if the viewer has to choose another source. */
export const deadLinksOf = ({ launch }: StreamsRouteParams): FailedSources | undefined =>
  launch?.kind === 'choose' ? launch.deadLinks : undefined;

/** Whether the next episode starts automatically. If not, its sources are listed. */
export const startsNextEpisode = ({ autoPlay }: Pick<ProfileSettings, 'autoPlay'>, isInParty: boolean): boolean =>
  autoPlay || isInParty;

export const resumesSavedSource = (params: StreamsRouteParams): boolean =>
  params.launch?.kind !== 'choose' && Boolean(params.torrentInfoHash || params.torrentTitle || params.partyMatchToken);

export const isPartyFile = (
  { partyMatchKey, partyMatchToken }: StreamsRouteParams,
  infoHash: string | undefined,
  fileIdx: number | undefined,
): boolean => Boolean(partyMatchToken) && computeMatchToken(partyMatchKey, infoHash, fileIdx) === partyMatchToken;

/** Whether a cached link is the source chosen for a party. Always true if none was chosen. */
export function isChosenLink(params: StreamsRouteParams, { url, infoHash, fileIdx }: CachedLink): boolean {
  const { launch, partyMatchToken } = params;
  if (launch?.kind === 'resume' && launch.chosenUrl) return url === launch.chosenUrl;
  return !partyMatchToken || isPartyFile(params, infoHash, fileIdx);
}
