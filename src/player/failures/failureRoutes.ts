import { presentFields } from '#/core/values/records';
import type { PlayerError } from '#/playback/engineTypes';
import { type SourceAdvanceContext, shouldAdvanceSource, withFailedSource } from '#/playback/failures/sourceFailover';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import { episodeStreamId, routeIdentity } from '../playerRoute';
import type { CurrentSource } from '../playerSource';

export interface FailureFacts {
  route: PlayerRouteParams;
  source: CurrentSource;
  /** The profile's setting. */
  autoSwitch: boolean;
  inParty: boolean;
}

export function advanceContext(
  { route, source, autoSwitch, inParty }: FailureFacts,
  { bothEnginesFailed = false, deadAtStart = false }: Pick<PlayerError, 'bothEnginesFailed' | 'deadAtStart'>,
): SourceAdvanceContext {
  return {
    autoSwitch,
    inParty,
    bothEnginesFailed,
    appPick: source.appPick,
    deadAppPick: deadAtStart && source.appPick,
    reResolveFirst: Boolean(route.recoverWithSourceHints && (source.infoHash || source.releaseTitle)),
    isLocal: source.uri.startsWith('file://'),
    fromMediaServer: source.mediaServer !== undefined,
    failedBefore: route.failedSources?.urls.length ?? 0,
  };
}

/** Look for the same release again, go on to the next source, list the sources, or list them with this one marked. */
export type WayBack = 'refind' | 'advance' | 'choose' | 'deadLink';

/** Where an error leads by itself. Null leaves it to the overlay, as always without a connection. */
export function automaticWayBack(error: PlayerError, offline: boolean, facts: FailureFacts): WayBack | null {
  if (offline) return null;
  const context = advanceContext(facts, error);
  if (context.reResolveFirst) return 'refind';
  if (shouldAdvanceSource(context)) return 'advance';
  return error.deadLinkPicker ? 'deadLink' : null;
}

export function streamsReturnParams(
  way: WayBack,
  { route, source }: Pick<FailureFacts, 'route' | 'source'>,
  position: number,
  error: PlayerError | null,
): StreamsRouteParams {
  const { uri: url, infoHash, fileIdx } = source;
  const release = { torrentInfoHash: infoHash, torrentFileIdx: fileIdx, torrentTitle: source.releaseTitle };
  const list = { ...release, chooseSource: true, forceAutoPlay: false };
  const failed = withFailedSource(route.failedSources, { url, infoHash, fileIdx }, error?.message, error?.reportedType);
  const ofWay: Record<WayBack, Partial<StreamsRouteParams>> = {
    refind: { ...release, failedStreamUrl: url, savedPickByApp: source.appPick, forceAutoPlay: true },
    advance: { failedStreamUrl: url, advanceFrom: failed },
    choose: list,
    deadLink: { ...list, deadLinkUrl: url, deadLinkFrom: { ...failed, viaDeadLinkList: true } },
  };
  const { title, poster, backdrop, logo, season, episode, trackingImdbId, untracked, anime } = route;
  const { initialSubtitleId, initialSubtitleOffset, initialAudioTrackId } = route;
  return {
    id: routeIdentity(route).contentId ?? '',
    // The add-on of a channel has no film of that id.
    type: route.type || 'movie',
    ...presentFields({
      title,
      poster,
      backdrop,
      logo,
      episodeId: episodeStreamId(route),
      season,
      episode,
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
