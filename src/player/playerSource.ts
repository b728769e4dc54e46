import type { AddonStream } from '#/addons/addonTypes';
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

/** The playing source and everything specific to it. Choosing another source replaces the whole object. */
export interface CurrentSource extends PlayerSourceParams {
  sizeBytes: number | undefined;
  streamHints: StreamFileHints | undefined;
  mediaServer: ServerPlayRef | undefined;
  resumeTime: number | undefined;
  /** Subtitle and audio choices to start with. */
  tracks: SavedTrackChoices;
  /** True if the app chose the source, not the viewer. */
  appPick: boolean;
  /** True if it replaces another source of the same title. */
  isSwitch: boolean;
}

type Headers = Pick<PlayerSourceParams, 'headers' | 'responseHeaders'>;

/**
 * Whether another file is played than last time. Compares torrents or names, since add-ons return new URLs for the
 * same file. A history row from another device has neither. It counts as the same file, to keep the subtitle offset.
 */
function isOtherFile(route: PlayerRouteParams, lastTime: HistoryItem): boolean {
  const hash = streamInfoHash({ infoHash: route.torrentInfoHash, url: route.uri });
  const lastHash = streamInfoHash({ infoHash: lastTime.torrentInfoHash, url: lastTime.streamUrl });
  const [part, lastPart] = [route.torrentFileIdx, lastTime.torrentFileIdx];
  if (hash && lastHash) return hash !== lastHash || (part != null && lastPart != null && part !== lastPart);
  const [name, lastName] = [route, lastTime].map(({ torrentTitle }) => normalizeReleaseName(torrentTitle));
  return route.uri !== lastTime.streamUrl && name !== '' && lastName !== '' && name !== lastName;
}

/**
 * Subtitle and audio choices to start with. If the route has none, they are read from the history, so that the next
 * save keeps them.
 */
function tracksOfRoute(route: PlayerRouteParams, lastTime?: HistoryItem, lastAudio?: string): SavedTrackChoices {
  const { initialSubtitleId, initialSubtitleOffset, initialAudioTrackId } = route;
  const subtitleOffset = initialSubtitleId ? initialSubtitleOffset : lastTime?.subtitleOffset;
  return omitNullish({
    subtitleId: initialSubtitleId ?? lastTime?.subtitleId,
    subtitleOffset: lastTime && isOtherFile(route, lastTime) ? undefined : subtitleOffset,
    audioTrackId: initialAudioTrackId ?? lastAudio,
  });
}

/** The history stores URLs without headers, so a route without headers uses the cached ones. */
export function sourceOfRoute(
  route: PlayerRouteParams,
  cachedHeaders: () => Headers | null,
  lastTime?: HistoryItem,
  lastAudio?: string,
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
    tracks: tracksOfRoute(route, lastTime, lastAudio),
    appPick: route.sourcePick?.byViewer === false,
    isSwitch: false,
  };
}

/** Keeps the chosen tracks, but not the subtitle offset, which was set for another file. */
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

/** The same file, transcoded by its media server. */
export function sourceOfConversion(
  source: CurrentSource,
  { url: uri, headers, ref }: ConvertedPlay,
  position: number,
  chosen: SavedTrackChoices,
): CurrentSource {
  const tracks = { ...chosen };
  // Only a conversion has this index. A different one means that the viewer chose another audio track.
  const before = source.mediaServer?.audioStreamIndex;
  const audio = ref.audioStreams.find(({ index }) => index === ref.audioStreamIndex);
  if (audio && before !== undefined && before !== audio.index) {
    tracks.audioTrackId = `audio:${audio.language ?? audio.label}`;
  }
  const resumeTime = position > 0 ? position : undefined;
  return { ...source, uri, headers, videoType: 'hls', mediaServer: ref, resumeTime, tracks, isSwitch: true };
}
