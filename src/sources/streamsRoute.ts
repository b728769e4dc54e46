import type { ProfileSettings } from '#/core/settings/profileSettings';
import { isFullImdbId } from '#/library/titles/fullImdbId';
import type { CachedLink } from '#/playback/linkCache';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { computeMatchToken } from './partySource';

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

/** Whoever opened it expects to go on, and not to look at a list. */
export const isContinued = ({ launch }: StreamsRouteParams): boolean =>
  launch?.kind === 'resume' || launch?.kind === 'best' || launch?.kind === 'findAgain';

export const isResumeLaunch = (params: StreamsRouteParams): boolean =>
  isContinued(params) || (params.resumeTime ?? 0) > 0;

/** The source that failed just now, where its release is looked for again. */
export const failedJustNow = ({ launch }: StreamsRouteParams) => (launch?.kind === 'findAgain' ? launch : undefined);

/** The sources after which the player asks for the next one. */
export const failedBefore = ({ launch }: StreamsRouteParams): FailedSources | undefined =>
  launch?.kind === 'nextSource' ? launch.failed : undefined;

/** Those whose rows are marked, for the viewer to choose another one. */
export const deadLinksOf = ({ launch }: StreamsRouteParams): FailedSources | undefined =>
  launch?.kind === 'choose' ? launch.deadLinks : undefined;

/** Whether an episode that follows another one starts by itself. If not, its sources are listed for the viewer to choose. */
export const startsNextEpisode = ({ autoPlay }: Pick<ProfileSettings, 'autoPlay'>, isInParty: boolean): boolean =>
  autoPlay || isInParty;

export const resumesSavedSource = (params: StreamsRouteParams): boolean =>
  params.launch?.kind !== 'choose' && Boolean(params.torrentInfoHash || params.torrentTitle || params.partyMatchToken);

export const isPartysFile = (
  { partyMatchKey, partyMatchToken }: StreamsRouteParams,
  infoHash: string | undefined,
  fileIdx: number | undefined,
): boolean => Boolean(partyMatchToken) && computeMatchToken(partyMatchKey, infoHash, fileIdx) === partyMatchToken;

/** Whether a link that this device remembers is what a party's member has chosen now. Alone, the last one played is. */
export function isChosenLink(params: StreamsRouteParams, { url, infoHash, fileIdx }: CachedLink): boolean {
  const { launch, partyMatchToken } = params;
  if (launch?.kind === 'resume' && launch.chosenUrl) return url === launch.chosenUrl;
  return !partyMatchToken || isPartysFile(params, infoHash, fileIdx);
}
