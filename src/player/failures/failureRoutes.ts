import { omitNullish } from '#/core/values/records';
import { isFileUrl } from '#/playback/engine/engineTransitions';
import type { PlayerError } from '#/playback/engineTypes';
import type { FailureOutcome, SourceInfo } from '#/playback/failures/playerErrors';
import { withFailedSource } from '#/playback/failures/sourceFailover';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import { episodeStreamId, routeIdentity } from '../playerRoute';
import type { CurrentSource } from '../playerSource';

export const sourceInfo = (
  route: PlayerRouteParams,
  source: CurrentSource,
  { autoSwitch, inParty }: Pick<SourceInfo, 'autoSwitch' | 'inParty'>,
): SourceInfo => ({
  autoSwitch,
  inParty,
  appPick: source.appPick,
  isLocal: isFileUrl(source.uri),
  fromMediaServer: source.mediaServer !== undefined,
  canFindAgain: Boolean(route.recoverWithSourceHints && (source.infoHash || source.releaseTitle)),
  failedBefore: route.failedSources?.urls.length ?? 0,
});

/** How the player returns to the sources: automatically after an error, or `chosen` by the viewer. */
export type ReturnMode = Exclude<FailureOutcome, 'shown' | 'shownNoneLeft'> | 'chosen';

/** Null if the player shows the error instead of returning, as it always does when offline. */
export const automaticReturn = ({ next }: PlayerError, offline: boolean): ReturnMode | null =>
  offline || next === 'shown' || next === 'shownNoneLeft' ? null : next;

export function streamsReturnParams(
  way: ReturnMode,
  route: PlayerRouteParams,
  source: CurrentSource,
  position: number,
  error: PlayerError | null,
): StreamsRouteParams {
  const { uri: url, infoHash, fileIdx } = source;
  const release = { torrentInfoHash: infoHash, torrentFileIdx: fileIdx, torrentTitle: source.releaseTitle };
  const failed = withFailedSource(route.failedSources, { url, infoHash, fileIdx }, error?.message, error?.reportedType);
  const ofWay: Record<ReturnMode, Partial<StreamsRouteParams>> = {
    findAgain: { ...release, launch: { kind: 'findAgain', failedUrl: url, wasPickedByApp: source.appPick } },
    nextSource: { launch: { kind: 'nextSource', failed } },
    markedInList: { ...release, launch: { kind: 'choose', deadLinks: { ...failed, viaDeadLinkList: true } } },
    chosen: { ...release, launch: { kind: 'choose' } },
  };
  const { title, episodeTitle, poster, backdrop, logo, season, episode, trackingImdbId, untracked, anime } = route;
  const { initialSubtitleId, initialSubtitleOffset, initialAudioTrackId } = route;
  return {
    id: routeIdentity(route).contentId ?? '',
    // Keeps types such as "tv", since the add-on wouldn't find a channel's id under "movie".
    type: route.type || 'movie',
    ...omitNullish({
      title,
      poster,
      backdrop,
      logo,
      episodeId: episodeStreamId(route),
      season,
      episode,
      episodeTitle,
      trackingImdbId,
      untracked,
      anime,
      resumeTime: position > 0 ? position : undefined,
      initialSubtitleId,
      initialSubtitleOffset,
      initialAudioTrackId,
      ...ofWay[way],
    }),
  };
}
