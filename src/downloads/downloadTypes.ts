import { omitNullish } from '#/core/values/records';

type DownloadStatus = 'queued' | 'downloading' | 'paused' | 'completed' | 'failed';

/** The title and its source: part of the request and of the record, and reused by a retry. */
interface DownloadInfo {
  /** From `downloadKey`. */
  key: string;
  imdbId: string;
  type: string;
  season?: number;
  episode?: number;
  /** The add-ons' id of an episode that has no season and episode number. */
  episodeId?: string;
  title: string;
  /** For example "S1 E2". */
  subtitle?: string;
  episodeTitle?: string;
  poster?: string;
  quality?: string;
  addonId?: string;
  infoHash?: string;
  fileIdx?: number;
  /** The source's name or else its title, from the add-on. */
  streamName?: string;
  /** The file's name, or else the first line of the source's text. Distinguishes files with the same `streamName`. */
  fileLine?: string;
  /** The source's id in the sources list, from `sourceIdOf`. */
  sourceId?: string;
  /** The size in the source's description. */
  declaredBytes?: number;
}

export interface DownloadRecord extends DownloadInfo {
  /**
   * Whether a kid's profile shows the download, also when offline. Null until the title's metadata has been loaded,
   * unless a kid's profile downloaded it. Undefined in records of earlier versions.
   */
  isForKids?: boolean | null;
  /** "file://" URL of the poster's copy. */
  posterPath?: string;
  /** "queued" until the host responds. */
  status: DownloadStatus;
  waitingForSlot?: boolean;
  waitingForConnection?: boolean;
  /** "file://" URL. */
  filePath: string;
  fileExt: string;
  bytesDownloaded: number;
  /** 0 while unknown. */
  totalBytes: number;
  speedBps?: number;
  etaSeconds?: number;
  error?: string;
  errorCode?: number;
  /** If the page closes during the deletion, the next start resumes it. */
  isBeingDeleted?: boolean;
  createdAt: string;
  updatedAt: string;
}

/** Records without `isForKids` are shown: the kid's own profile downloaded them, with an earlier version. */
export const isShownTo = (isKid: boolean, { isForKids }: DownloadRecord): boolean =>
  !isKid || isForKids === undefined || isForKids === true;

export interface DownloadRequest extends DownloadInfo {
  profileId: string;
  /** True when a kid's profile requests it. Used if the title's metadata can't be loaded. */
  isForKids?: boolean;
  /** `url` and `headers` are not stored with the record. */
  url: string;
  headers?: Record<string, string>;
  /** Defaults to "mp4". */
  ext?: string;
  wifiOnly?: boolean;
  /** Whether to restart a paused download. A failed one is restarted in any case. */
  replace?: boolean;
}

export type DownloadStartResult =
  'started' | 'queued' | 'already-this-source' | 'exists-other-source' | 'no-space' | 'unavailable';

/** A profile keeps one copy of each film or episode, whichever source it came from. */
export const downloadKey = (imdbId: string, season?: number | null, episode?: number | null): string =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

/** Picks the fields of `DownloadInfo`, so that no URL gets into a record and no old state into a new request. */
export function downloadInfo(from: DownloadInfo): DownloadInfo {
  const { key, imdbId, type, season, episode, episodeId, title, subtitle, episodeTitle, poster } = from;
  const { quality, addonId, infoHash, fileIdx, streamName, fileLine, sourceId, declaredBytes } = from;
  return {
    key,
    imdbId,
    type,
    season,
    episode,
    episodeId,
    title,
    subtitle,
    episodeTitle,
    poster,
    quality,
    addonId,
    infoHash,
    fileIdx,
    streamName,
    fileLine,
    sourceId,
    declaredBytes,
  };
}

/** The add-ons' id of the episode; undefined for a film. */
export function episodeIdOf({ imdbId, season, episode, episodeId }: DownloadInfo): string | undefined {
  if (episodeId) return episodeId;
  return season != null && episode != null ? `${imdbId}:${season}:${episode}` : undefined;
}

/** The route parameters that describe the title. */
export function titleRouteParams(saved: DownloadInfo) {
  const { imdbId: id, type, title, season, episode, episodeTitle, poster } = saved;
  return {
    id,
    type,
    title,
    ...omitNullish({ episodeId: episodeIdOf(saved), season, episode, episodeTitle, poster }),
  };
}
