import { releaseWithoutNames } from '#/addons/streams/sourceIdentity';
import { parseNumber } from '#/core/values/numbers';
import { omitNullish } from '#/core/values/records';
import type { DownloadsState } from '#/downloads/downloadsState';
import { downloadKey } from '#/downloads/downloadTypes';
import { type ContinueWatchingItem, episodeToOpen } from '#/library/continue/continueWatchingList';
import { startTiming } from '#/playback/startTiming';
import type {
  MetadataRouteParams,
  PlayerRouteParams,
  RootNavigation,
  StreamsRouteParams,
} from '#/ui/navigation/routes';
import type { SourcesLaunch } from '#/ui/navigation/sourcesLaunch';
import { trackParams } from '#/ui/navigation/trackParams';

/** The finished download of an entry's film or episode. */
export interface CompletedDownload {
  filePath: string;
  infoHash?: string;
  fileIdx?: number;
  episodeTitle?: string;
}

type ContinueTarget =
  | { route: 'Player'; params: PlayerRouteParams; isRemembered: boolean }
  | { route: 'Streams'; params: StreamsRouteParams };

/** Download key of the film or episode that an entry opens. */
export function downloadKeyOf(entry: ContinueWatchingItem): string {
  const { season, episode } = episodeToOpen(entry);
  return downloadKey(entry.imdbId, season, episode);
}

/** Whether the entry can be played offline. Other downloaded episodes of its series don't count. */
export const opensDownload = (entry: ContinueWatchingItem, getDownload: DownloadsState['getDownload']): boolean =>
  getDownload(downloadKeyOf(entry))?.status === 'completed';

/** Whether the entry identifies its release, so that a new search can find the same one if the last link is dead. */
const isReleaseKnown = ({ torrentInfoHash, torrentTitle }: ContinueWatchingItem) => !!torrentInfoHash || !!torrentTitle;

function sourcesLaunch(entry: ContinueWatchingItem, hasStream: boolean): SourcesLaunch | undefined {
  const { isNextUp, torrentTitle, currentTime, progress } = entry;
  if (isReleaseKnown(entry)) {
    if (!isNextUp) return { kind: 'resume' };
    return { kind: 'best', previousRelease: releaseWithoutNames(torrentTitle, [entry.title, entry.episodeTitle]) };
  }
  if (hasStream) return { kind: 'resume' };
  const isBegun = !isNextUp && ((parseNumber(currentTime) ?? 0) > 0 || (parseNumber(progress) ?? 0) > 0);
  return isBegun ? { kind: 'best' } : undefined;
}

/**
 * Where resuming a title leads: to its download, else to its last stream, else to its sources. `keepsEngine` selects
 * the player engine that was used last.
 */
export function continueTarget(
  entry: ContinueWatchingItem,
  download: CompletedDownload | null,
  { keepsEngine }: { keepsEngine: boolean },
): ContinueTarget {
  const { imdbId, type = 'movie', title, isNextUp, poster, torrentInfoHash, torrentFileIdx, torrentTitle } = entry;
  const { season, episode } = episodeToOpen(entry);
  const resumeTime = isNextUp ? undefined : entry.currentTime;
  const episodeTitle = isNextUp ? (download?.episodeTitle ?? entry.nextEpisodeTitle) : entry.episodeTitle;
  const isEpisode = type === 'series' && season !== undefined && episode !== undefined;
  const episodeId = isEpisode ? `${imdbId}:${season}:${episode}` : undefined;
  const source = { torrentInfoHash, torrentFileIdx, torrentTitle };
  const tracks = trackParams(entry);

  const ofPlayer = {
    id: imdbId,
    imdbId,
    type,
    title: title ?? '',
    ...omitNullish({ season, episode, episodeTitle, poster, resumeTime }),
  };
  if (download) {
    const { filePath: uri, infoHash, fileIdx } = download;
    const ofFile = omitNullish({ episodeId, torrentInfoHash: infoHash, torrentFileIdx: fileIdx });
    return { route: 'Player', params: { ...ofPlayer, ...ofFile, uri, videoType: 'progressive' }, isRemembered: false };
  }

  // Ignores a file URL: without a download here, the file was deleted or is on another device.
  const streamUrl = entry.streamUrl?.startsWith('file://') ? undefined : entry.streamUrl;
  if (streamUrl && !isNextUp) {
    const recoverWithSourceHints = isReleaseKnown(entry);
    const preferredEngine = keepsEngine ? entry.preferredEngine : undefined;
    const ofStream = omitNullish({ ...source, ...tracks, recoverWithSourceHints, preferredEngine });
    return { route: 'Player', params: { ...ofPlayer, ...ofStream, uri: streamUrl }, isRemembered: true };
  }

  // The next episode only keeps the audio choice: its file is another one, and needs its own subtitle and offset.
  const carriedOver = isNextUp ? { initialAudioTrackId: entry.audioTrackId } : { ...source, ...tracks };
  const launch = sourcesLaunch(entry, !!streamUrl);
  const ofTitle = omitNullish({ title: title || null, episodeId, episodeTitle, poster, resumeTime });
  const ofSource = omitNullish({ preferServer: entry.serverEntryId, ...carriedOver, launch });
  return { route: 'Streams', params: { id: imdbId, type, ...ofTitle, ...ofSource } };
}

export function openContinueTarget(navigation: RootNavigation, target: ContinueTarget): void {
  if (target.route === 'Streams') {
    navigation.navigate('Streams', target.params);
    return;
  }
  if (target.isRemembered) startTiming.tap('resume_cached', Date.now());
  navigation.navigate('Player', target.params);
}

/** Route parameters of the title's page, opened at the entry's season. */
export function detailsParamsOf(entry: ContinueWatchingItem): MetadataRouteParams {
  const { season } = episodeToOpen(entry);
  return { id: entry.imdbId, type: entry.type ?? 'movie', ...(season !== undefined && { season }) };
}
