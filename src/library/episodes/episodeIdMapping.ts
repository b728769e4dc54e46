import type { AddonMeta, AddonVideo } from '#/addons/addonTypes';
import type { ServerEpisodeMap } from '#/addons/titles/catalogService';
import { isFullImdbId } from '../titles/fullImdbId';
import {
  type AnimeRef,
  animeRefFor,
  catalogEpisodeNumber,
  decodeId,
  encodeAnimeRef,
  isAnimeCatalogId,
} from './animeRefs';

/** An episode in IMDb's numbering. */
export interface EpisodeKey {
  imdbId: string;
  season: number;
  episode: number;
}

/** The fields of a catalogue's video that identify its IMDb episode. */
export type VideoNumbers = Partial<
  Pick<AddonVideo, 'id' | 'season' | 'episode' | 'imdb_id' | 'imdbSeason' | 'imdbEpisode'>
>;

/** The title whose videos are mapped to IMDb episodes. */
export interface EpisodeContext {
  /** The id that the title was opened under. */
  catalogId?: string | null;
  titleImdbId?: string | null;
  /** For anime catalogues whose videos have no IMDb numbers; see `needsServerEpisodeMap`. */
  serverMap?: ServerEpisodeMap | null;
}

export const isWhole = (number: unknown, least: number): number is number =>
  Number.isInteger(number) && (number as number) >= least;

export const episodeKeyString = ({ imdbId, season, episode }: EpisodeKey): string => `${imdbId}:${season}:${episode}`;

/** Parses "tt0123456:2:5". The IMDb id may be too short to be valid. */
export function episodeNumbersFromId(id: string | undefined): EpisodeKey | undefined {
  const [, imdbId, season, episode] = /^(tt\d+):(\d+):(\d+)$/.exec(id ?? '') ?? [];
  return imdbId ? { imdbId, season: Number(season), episode: Number(episode) } : undefined;
}

/**
 * Reads the IMDb episode from the video's own fields. Returns undefined if they lack its season or number, and null if
 * only the title's IMDb id is unknown.
 */
function ownKey(video: VideoNumbers, titleImdbId: string | null | undefined): EpisodeKey | null | undefined {
  const named = episodeNumbersFromId(video.id);
  if (isFullImdbId(named?.imdbId)) return named;
  const { imdbSeason: season, imdbEpisode: episode } = video;
  if (!isWhole(season, 0) || !isWhole(episode, 1)) return undefined;
  const imdbId = [video.imdb_id, titleImdbId].find(isFullImdbId);
  return imdbId ? { imdbId, season, episode } : null;
}

function mappedKey(video: VideoNumbers, { titleImdbId, serverMap }: EpisodeContext): EpisodeKey | undefined {
  const number = catalogEpisodeNumber(video);
  if (!serverMap || !isFullImdbId(serverMap.imdbId) || number === undefined) return undefined;
  if (titleImdbId && titleImdbId !== serverMap.imdbId) return undefined;
  const [, season, episode] = serverMap.episodes.find(([catalogNumber]) => catalogNumber === number) ?? [];
  return season === undefined || episode === undefined ? undefined : { imdbId: serverMap.imdbId, season, episode };
}

/**
 * Maps a catalogue's video to its IMDb episode. The video's own fields come first. Anime catalogues list each season as
 * a separate title, so the backend's map is needed. Other catalogues use the same numbers as IMDb.
 */
export function episodeKeyFor(video: VideoNumbers, context: EpisodeContext): EpisodeKey | undefined {
  const { catalogId, titleImdbId } = context;
  const own = ownKey(video, titleImdbId);
  if (own !== undefined) return own ?? undefined;
  if (isAnimeCatalogId(catalogId)) return mappedKey(video, context);
  const { season, episode } = video;
  const isKnown = isFullImdbId(titleImdbId) && isWhole(season, 0) && isWhole(episode, 0);
  return isKnown ? { imdbId: titleImdbId, season, episode } : undefined;
}

/** Whether an anime catalogue's videos can only be mapped with the backend's map. */
export const needsServerEpisodeMap = (videos: readonly AddonVideo[], catalogId: string | null | undefined): boolean =>
  isAnimeCatalogId(catalogId) && videos.length > 0 && !videos.some((video) => ownKey(video, null));

/** How an episode that is about to be played is stored in the history. */
interface EpisodeTracking {
  season?: number;
  episode?: number;
  trackingImdbId?: string;
  /** The IMDb episode is unknown, so nothing is stored. */
  untracked?: true;
  anime?: string;
}

export function episodeTrackingFor(video: AddonVideo, context: EpisodeContext): EpisodeTracking {
  const anime = encodeAnimeRef(animeRefFor(video, context.catalogId));
  const key = episodeKeyFor(video, context);
  if (key) return { season: key.season, episode: key.episode, trackingImdbId: key.imdbId, anime };
  if (isAnimeCatalogId(context.catalogId)) return { untracked: true, anime };
  return { season: video.season, episode: video.episode };
}

const SEQUEL_PAGE = /^[a-z][a-z\d+.-]*:\/\/\/detail\/(?:series|anime)\/([^/?#]+)$/;

/** The entries that an anime catalogue links as sequels. */
export function sequelCatalogIds(meta: Pick<AddonMeta, 'links'> | null | undefined): string[] {
  const ids = new Set<string>();
  for (const { name, url, category } of Array.isArray(meta?.links) ? meta.links : []) {
    const isFranchise = typeof category !== 'string' || category.toLowerCase() === 'franchise';
    if (!isFranchise || typeof name !== 'string' || typeof url !== 'string' || !/^\s*sequel\b/i.test(name)) continue;
    const id = decodeId(SEQUEL_PAGE.exec(url.trim())?.[1] ?? '');
    if (isAnimeCatalogId(id)) ids.add(id);
  }
  return [...ids];
}

type EpisodeNumbers = Pick<EpisodeKey, 'season' | 'episode'>;

/** `videos` are in IMDb's numbering. */
export function nextImdbEpisode(
  videos: readonly AddonVideo[],
  { season, episode }: EpisodeNumbers,
): EpisodeNumbers | undefined {
  const episodes = videos
    .filter((video): video is AddonVideo & EpisodeNumbers => isWhole(video.season, 1) && isWhole(video.episode, 1))
    .sort((a, b) => a.season - b.season || a.episode - b.episode);
  const isCurrent = (video: EpisodeNumbers) => video.season === season && video.episode === episode;
  const at = episodes.findIndex(isCurrent);
  const next = at < 0 ? undefined : episodes[at + 1];
  return next && !isCurrent(next) ? { season: next.season, episode: next.episode } : undefined;
}

export interface NextCourHit {
  key: EpisodeKey;
  videoId: string;
  animeRef: AnimeRef | undefined;
  catalogId: string;
  video: AddonVideo;
}

/** Finds the video of the `target` episode in several anime entries. Undefined if more than one matches. */
export function findNextCourEpisode(
  target: EpisodeKey,
  catalogs: readonly { catalogId: string; videos: readonly AddonVideo[] }[],
): NextCourHit | undefined {
  const hits: NextCourHit[] = [];
  for (const { catalogId, videos } of catalogs) {
    if (!isAnimeCatalogId(catalogId)) continue;
    for (const video of videos) {
      const key = video.id ? episodeKeyFor(video, { catalogId, titleImdbId: target.imdbId }) : undefined;
      if (!key || episodeKeyString(key) !== episodeKeyString(target)) continue;
      hits.push({ key, videoId: video.id, animeRef: animeRefFor(video, catalogId), catalogId, video });
    }
  }
  return hits.length === 1 ? hits[0] : undefined;
}
