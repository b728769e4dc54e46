import { numberOf } from '#/core/values/numbers';
import { presentFields } from '#/core/values/records';
import { downloadKey } from '#/downloads/downloadTypes';
import { type ContinueWatchingItem, episodeToOpen } from '#/library/continue/continueWatchingList';
import { startTiming } from '#/playback/startTiming';
import type {
  MetadataRouteParams,
  PlayerRouteParams,
  RootNavigation,
  StreamsRouteParams,
} from '#/ui/navigation/routes';
import { trackParams } from '#/ui/navigation/trackParams';

/** A finished download of what an entry opens. */
export interface SavedCopy {
  filePath: string;
  infoHash?: string | undefined;
  fileIdx?: number | undefined;
}

type ContinueTarget =
  | { route: 'Player'; params: PlayerRouteParams; isRemembered: boolean }
  | { route: 'Streams'; params: StreamsRouteParams };

/** The key under which downloads keep what an entry opens. */
export function downloadKeyOf(entry: ContinueWatchingItem): string {
  const { season, episode } = episodeToOpen(entry);
  return downloadKey(entry.imdbId, season, episode);
}

interface ContinueLaunch {
  /** Straight to the remembered stream, or to the sources, with or without hints about the one that was played. */
  kind: 'player' | 'streams-hinted' | 'streams';
  /** The player can look for the same source should its address have died. */
  recoverWithSourceHints?: boolean;
  /** The sources are opened in order to go on playing. */
  forceAutoPlay?: boolean;
  /** The best source starts by itself, whatever the profile's settings say. */
  autoPlayBest?: boolean;
}

export function continueWatchingLaunch(item: ContinueWatchingItem): ContinueLaunch {
  const hasStream = !!item.streamUrl;
  // Enough is known of the torrent to find it again.
  const hasHint = !!item.torrentInfoHash || !!item.torrentTitle;
  if (hasStream && !item.isNextUp) return { kind: 'player', recoverWithSourceHints: hasHint };
  if (hasHint && !item.isNextUp) return { kind: 'streams-hinted', forceAutoPlay: true };
  const hasPosition = (numberOf(item.currentTime) ?? 0) > 0 || (numberOf(item.progress) ?? 0) > 0;
  const goesOn = !item.isNextUp && hasPosition;
  // The next episode is another file: what is known of the last one only says which release to prefer.
  return { kind: 'streams', forceAutoPlay: goesOn || hasStream || hasHint, autoPlayBest: goesOn || hasHint };
}

/**
 * Where going on with a title leads: to its downloaded file, else to the stream that was playing, else to its sources.
 * Only Home brings back the player that was used last.
 */
export function continueTarget(
  entry: ContinueWatchingItem,
  saved: SavedCopy | null,
  { keepsEngine, preferServer }: { keepsEngine: boolean; preferServer?: boolean },
): ContinueTarget {
  const { imdbId, type = 'movie', title, isNextUp, poster, torrentInfoHash, torrentFileIdx, torrentTitle } = entry;
  const { season, episode } = episodeToOpen(entry);
  const resumeTime = isNextUp ? undefined : entry.currentTime;
  const isEpisode = type === 'series' && season !== undefined && episode !== undefined;
  const episodeId = isEpisode ? `${imdbId}:${season}:${episode}` : undefined;
  const source = { torrentInfoHash, torrentFileIdx, torrentTitle };
  const tracks = trackParams(entry);

  const ofPlayer = {
    ...{ id: imdbId, imdbId, type, title: title ?? '' },
    ...presentFields({ season, episode, episodeTitle: entry.episodeTitle, poster, resumeTime }),
  };
  if (saved) {
    const { filePath: uri, infoHash, fileIdx } = saved;
    const ofFile = presentFields({ episodeId, torrentInfoHash: infoHash, torrentFileIdx: fileIdx });
    return { route: 'Player', params: { ...ofPlayer, ...ofFile, uri, videoType: 'progressive' }, isRemembered: false };
  }

  // Without a saved copy, a file that was played has been deleted since, or lies on another device.
  const { streamUrl, ...withoutStream } = entry;
  const launch = continueWatchingLaunch(streamUrl?.startsWith('file://') ? withoutStream : entry);
  if (launch.kind === 'player' && streamUrl) {
    const { recoverWithSourceHints } = launch;
    const preferredEngine = keepsEngine ? entry.preferredEngine : undefined;
    const ofStream = presentFields({ ...source, ...tracks, recoverWithSourceHints, preferredEngine });
    return { route: 'Player', params: { ...ofPlayer, ...ofStream, uri: streamUrl }, isRemembered: true };
  }

  const { forceAutoPlay = false } = launch;
  const ofStreams = {
    id: imdbId,
    type,
    forceAutoPlay,
    ...(preferServer && { preferServer }),
    ...presentFields({ title: title || null, episodeId, poster, resumeTime }),
  };
  if (launch.kind === 'streams-hinted') {
    return { route: 'Streams', params: { ...ofStreams, ...presentFields({ ...source, ...tracks }) } };
  }
  // Subtitles that were set right for one episode are wrong for the next.
  const chosen = isNextUp ? { initialAudioTrackId: entry.audioTrackId, previousRelease: torrentTitle } : tracks;
  const autoPlayBest = launch.autoPlayBest || undefined;
  return { route: 'Streams', params: { ...ofStreams, ...presentFields({ ...chosen, autoPlayBest }) } };
}

export function openContinueTarget(navigation: RootNavigation, target: ContinueTarget): void {
  if (target.route === 'Streams') {
    navigation.navigate('Streams', target.params);
    return;
  }
  if (target.isRemembered) startTiming.tap('resume_cached', Date.now());
  navigation.navigate('Player', target.params);
}

/** The title's own page, on the season that the entry stands in. */
export function detailsOf(entry: ContinueWatchingItem): MetadataRouteParams {
  const { season } = episodeToOpen(entry);
  return { id: entry.imdbId, type: entry.type ?? 'movie', ...(season !== undefined && { season }) };
}
