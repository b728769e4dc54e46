import type { AddonStream } from '#/addons/addonTypes';
import { withoutCounts } from '#/addons/streams/releaseTokens';
import { normalizeReleaseName, releaseTitleOf, streamInfoHash } from '#/addons/streams/sourceIdentity';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { omitNullish } from '#/core/values/records';
import type { HistoryItem } from '#/library/history/historyItem';
import type { ConvertedPlay } from '#/mediaservers/play/serverPlay';
import type { PlayerSession, PlayerSourceParams } from '#/playback/session/playerSession';
import { streamSizeBytes } from '#/sources/ranking/streamOrdering';
import { streamFileHints } from '#/subtitles/search/subtitleRequest';
import type { SavedTrackChoices } from '#/subtitles/trackTypes';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { StreamFileHints } from '#/ui/navigation/streamFileHints';

/** The source that plays, and all that is true only of it: another one chosen in the player replaces the whole. */
export interface CurrentSource extends PlayerSourceParams {
  sizeBytes: number | undefined;
  streamHints: StreamFileHints | undefined;
  mediaServer: ServerPlayRef | undefined;
  resumeTime: number | undefined;
  /** The subtitle and sound to go on with. */
  tracks: SavedTrackChoices;
  /** The app chose it, not the viewer. */
  appPick: boolean;
  /** It takes over from another source of the same title. */
  isSwitch: boolean;
}

type Headers = Pick<PlayerSourceParams, 'headers' | 'responseHeaders'>;

/**
 * Add-ons give one file ever new addresses, so its torrent or its name tells. What was played on another device has
 * neither here: it is taken for the same, since its timing came along to be used.
 */
function isOtherFile(route: PlayerRouteParams, lastTime: HistoryItem): boolean {
  const hash = streamInfoHash({ infoHash: route.torrentInfoHash, url: route.uri });
  const lastHash = streamInfoHash({ infoHash: lastTime.torrentInfoHash, url: lastTime.streamUrl });
  const [part, lastPart] = [route.torrentFileIdx, lastTime.torrentFileIdx];
  if (hash && lastHash) return hash !== lastHash || (part != null && lastPart != null && part !== lastPart);
  // Many add-ons write below the name how many people share it just now.
  const nameOf = ({ torrentTitle }: PlayerRouteParams | HistoryItem) =>
    normalizeReleaseName(withoutCounts(torrentTitle ?? ''));
  const [name, lastName] = [nameOf(route), nameOf(lastTime)];
  return route.uri !== lastTime.streamUrl && name !== '' && lastName !== '' && name !== lastName;
}

/** Only Continue Watching hands the choices of the last time over. Any other way here would lose them at the first save. */
function tracksOfRoute(route: PlayerRouteParams, lastTime: HistoryItem | undefined): SavedTrackChoices {
  const { initialSubtitleId, initialSubtitleOffset, initialAudioTrackId } = route;
  const subtitleOffset = initialSubtitleId ? initialSubtitleOffset : lastTime?.subtitleOffset;
  return omitNullish({
    subtitleId: initialSubtitleId ?? lastTime?.subtitleId,
    subtitleOffset: lastTime && isOtherFile(route, lastTime) ? undefined : subtitleOffset,
    audioTrackId: initialAudioTrackId ?? lastTime?.audioTrackId,
  });
}

/** The history keeps an address without its headers, so a route without any takes those remembered with the link. */
export function sourceOfRoute(
  route: PlayerRouteParams,
  cachedHeaders: () => Headers | null,
  lastTime?: HistoryItem,
): CurrentSource {
  const { headers, responseHeaders } = route.headers || route.responseHeaders ? route : (cachedHeaders() ?? route);
  return {
    uri: route.uri,
    headers,
    responseHeaders,
    videoType: route.videoType,
    infoHash: route.torrentInfoHash,
    fileIdx: route.torrentFileIdx,
    releaseTitle: route.torrentTitle,
    sizeBytes: route.streamSizeBytes,
    streamHints: route.streamHints,
    addonId: route.addonId,
    preferredEngine: route.preferredEngine,
    mediaServer: route.mediaServer,
    resumeTime: route.resumeTime,
    tracks: tracksOfRoute(route, lastTime),
    appPick: route.sourcePick?.byViewer === false,
    isSwitch: false,
  };
}

/** What was chosen by language holds for it too. An offset does not: that was set for another cut. */
export function sourceOfStream(
  stream: AddonStream,
  session: PlayerSession,
  position: number,
  { subtitleOffset: _, ...tracks }: SavedTrackChoices,
): CurrentSource {
  const { url: uri, headers, responseHeaders, videoType } = session.primary;
  return {
    uri,
    headers,
    responseHeaders,
    videoType,
    infoHash: streamInfoHash(stream),
    fileIdx: stream.fileIdx,
    releaseTitle: releaseTitleOf(stream),
    sizeBytes: streamSizeBytes(stream),
    streamHints: streamFileHints(stream.behaviorHints) ?? undefined,
    addonId: stream.addonId,
    preferredEngine: session.preferredEngine,
    mediaServer: undefined,
    resumeTime: position > 0 ? position : undefined,
    tracks,
    appPick: false,
    isSwitch: true,
  };
}

/** The same file of a media server, converted. */
export function sourceOfConversion(
  source: CurrentSource,
  { url: uri, headers, ref }: ConvertedPlay,
  position: number,
  chosen: SavedTrackChoices,
): CurrentSource {
  // A subtitle in the picture takes the place of the one that was drawn over it.
  const tracks = ref.subtitleStreamIndex === undefined ? chosen : { ...chosen, subtitleId: 'off' };
  const resumeTime = position > 0 ? position : undefined;
  return { ...source, uri, headers, videoType: 'hls', mediaServer: ref, resumeTime, tracks, isSwitch: true };
}
