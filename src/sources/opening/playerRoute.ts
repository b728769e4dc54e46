import type { AddonStream } from '#/addons/addonTypes';
import { releaseTitleOf, streamInfoHash } from '#/addons/streams/sourceIdentity';
import { detectStreamType } from '#/addons/streams/streamType';
import { omitNullish } from '#/core/values/records';
import type { CachedLink } from '#/playback/linkCache';
import type { PlayerSession } from '#/playback/session/playerSession';
import { streamFileHints } from '#/subtitles/search/subtitleRequest';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import { p2pResumeIdentity } from '../p2p/p2pSources';
import { streamSizeBytes } from '../ranking/streamOrdering';

/** Route parameters about the title, without those that only the search for sources needs. */
function titleParams({
  launch,
  preferServer,
  partyMatchKey,
  partyMatchToken,
  torrentInfoHash,
  torrentFileIdx,
  torrentTitle,
  title = '',
  ...others
}: StreamsRouteParams) {
  return omitNullish({ ...others, title, imdbId: others.id });
}

/**
 * Returns the player's parameters. The source's identity comes from the listed `row`, since the session's URL may be
 * that of the torrent engine or of a streaming server.
 */
export function playerParamsForRow(
  params: StreamsRouteParams,
  row: AddonStream,
  session: PlayerSession,
): PlayerRouteParams {
  const { url: uri, headers, responseHeaders, videoType } = session.primary;
  const torrent = p2pResumeIdentity(row);
  return {
    ...titleParams(params),
    uri,
    headers,
    responseHeaders,
    videoType,
    preferredEngine: session.preferredEngine,
    ...omitNullish({
      torrentInfoHash: streamInfoHash(row) ?? torrent.infoHash,
      torrentFileIdx: row.fileIdx ?? torrent.fileIdx,
      torrentTitle: releaseTitleOf(row),
      streamSizeBytes: streamSizeBytes(row),
      streamHints: streamFileHints(row.behaviorHints),
      addonId: row.addonId,
    }),
  };
}

export function playerParamsForLink(params: StreamsRouteParams, link: CachedLink): PlayerRouteParams {
  const { url: uri, headers = {}, responseHeaders = {} } = link;
  return {
    ...titleParams(params),
    uri,
    headers,
    responseHeaders,
    videoType: detectStreamType(uri),
    fromAutoResume: true,
    fromLinkCache: true,
    recoverWithSourceHints: true,
    ...omitNullish({
      torrentInfoHash: params.torrentInfoHash ?? link.infoHash,
      torrentFileIdx: params.torrentFileIdx ?? link.fileIdx,
      torrentTitle: params.torrentTitle ?? link.title,
      addonId: link.addonId,
    }),
  };
}
