import { omitNullish } from '#/core/values/records';

type DownloadStatus = 'queued' | 'downloading' | 'paused' | 'completed' | 'failed';

/** What is saved, and from which source. It goes from the request into the record, and from there into a retry. */
interface DownloadInfo {
  /** From `downloadKey`. */
  key: string;
  imdbId: string;
  type: string;
  season?: number | undefined;
  episode?: number | undefined;
  /** Of an episode that the history does not know: the id that add-ons know it by. */
  episodeId?: string | undefined;
  title: string;
  /** A short tag of the episode, such as "S1 E2". */
  subtitle?: string | undefined;
  episodeTitle?: string | undefined;
  poster?: string | undefined;
  quality?: string | undefined;
  addonId?: string | undefined;
  infoHash?: string | undefined;
  fileIdx?: number | undefined;
  /** The source's name, else its title, as the add-on gave it. */
  streamName?: string | undefined;
  /** From `fileLineOf`. */
  fileLine?: string | undefined;
  /** The source's row in the sources list, from `sourceIdOf`. */
  sourceId?: string | undefined;
  /** The size that the source's description names. */
  declaredBytes?: number | undefined;
}

export interface DownloadRecord extends DownloadInfo {
  /**
   * Told while the title can be looked up, for a kid's profile that is offline. Until then null, unless a kid has saved
   * it. Absent in records of earlier versions, which did not tell who has.
   */
  isForKids?: boolean | null | undefined;
  /** The "file://" address of the poster's copy. */
  posterPath?: string | undefined;
  /** "queued" until the host has answered. */
  status: DownloadStatus;
  waitingForSlot?: boolean | undefined;
  waitingForConnection?: boolean | undefined;
  /** A "file://" address. */
  filePath: string;
  fileExt: string;
  bytesDownloaded: number;
  /** 0 while nobody knows. */
  totalBytes: number;
  speedBps?: number | undefined;
  etaSeconds?: number | undefined;
  error?: string | undefined;
  errorCode?: number | undefined;
  /** Where the page is closed meanwhile, the next one goes on with it. */
  isBeingDeleted?: boolean | undefined;
  createdAt: string;
  updatedAt: string;
}

/** What an earlier version has saved in a kid's profile is the kid's own. */
export const isShownTo = (isKid: boolean, { isForKids }: DownloadRecord): boolean =>
  !isKid || isForKids === undefined || isForKids === true;

export interface DownloadRequest extends DownloadInfo {
  profileId: string;
  /** A kid could open it. That counts where nothing else is known of the title. */
  isForKids?: boolean | undefined;
  /** Neither the address nor the headers are stored with the record. */
  url: string;
  headers?: Record<string, string> | undefined;
  /** "mp4" when absent. */
  ext?: string | undefined;
  wifiOnly?: boolean | undefined;
  /** A paused download may be started afresh too. */
  replace?: boolean | undefined;
}

export type DownloadStartResult =
  'started' | 'queued' | 'already-this-source' | 'exists-other-source' | 'no-space' | 'unavailable';

/** A profile keeps one copy of each film or episode, whichever source it came from. */
export const downloadKey = (imdbId: string, season?: number | null, episode?: number | null): string =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

/** The facts alone, so that neither an address gets into a record nor an old state into a new request. */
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

/** The id that add-ons know a saved episode by. Nothing for a film. */
export function episodeIdOf({ imdbId, season, episode, episodeId }: DownloadInfo): string | undefined {
  if (episodeId) return episodeId;
  return season != null && episode != null ? `${imdbId}:${season}:${episode}` : undefined;
}

/** What a route tells of it, wherever it leads. */
export function titleOf(saved: DownloadInfo) {
  const { imdbId: id, type, title, season, episode, episodeTitle, poster } = saved;
  return {
    id,
    type,
    title,
    ...omitNullish({ episodeId: episodeIdOf(saved), season, episode, episodeTitle, poster }),
  };
}
