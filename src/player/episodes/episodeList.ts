import type { AddonMeta, AddonVideo } from '#/addons/addonTypes';
import { omitNullish } from '#/core/values/records';
import { knownEpisodeTitle } from '#/downloads/downloadPresentation';
import type { DownloadRecord } from '#/downloads/downloadTypes';
import { episodeAfter, hasAired, isLastSpecial } from '#/library/episodes/episodeHelpers';
import {
  type EpisodeContext,
  episodeKeyFor,
  episodeTrackingFor,
  findNextCourEpisode,
  type NextCourHit,
  nextImdbEpisode,
} from '#/library/episodes/episodeIdMapping';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import type { RouteIdentity } from '../playerRoute';

/** Anime catalogues keep each season as a title of its own: where the next one begins. */
interface NextCourPick {
  hit: NextCourHit;
  name: string | undefined;
  poster: string | undefined;
}

export interface EpisodeList {
  /** In the catalogue's order. */
  videos: readonly AddonVideo[];
  /** Those with both numbers, in playing order. */
  sorted: readonly AddonVideo[];
  /** Of the playing one among the sorted; -1 when it is not among them. */
  index: number;
  current: AddonVideo | undefined;
  context: EpisodeContext;
  nextCour: NextCourPick | undefined;
  /** The episode after the playing one in its season, when it is among the downloads. */
  savedNext: AddonVideo | undefined;
}

export const inPlayingOrder = (videos: readonly AddonVideo[]): AddonVideo[] =>
  videos
    .filter(({ season, episode }) => season !== undefined && episode !== undefined)
    .sort((a, b) => a.season! - b.season! || a.episode! - b.episode!);

/** By its numbers, as nothing else tells the order of the downloads. */
export const savedEpisodeAfter = (
  { contentId, season, episode = Number.NaN }: RouteIdentity,
  downloads: readonly DownloadRecord[],
): DownloadRecord | undefined =>
  downloads.find(
    (saved) =>
      saved.status === 'completed' &&
      saved.imdbId === contentId &&
      saved.season === season &&
      saved.episode === episode + 1,
  );

/** Nothing when the next one is not out yet. Offline, where nobody tells the episodes, the downloads lead on. */
export function nextEpisode(
  { videos, sorted, index, nextCour, savedNext }: EpisodeList,
  now: number,
): AddonVideo | undefined {
  if (videos.length === 0) return savedNext;
  if (index < 0 || isLastSpecial(sorted, index)) return undefined;
  const next = episodeAfter(sorted, index) ?? nextCour?.hit.video;
  return next && hasAired(next, now) ? next : undefined;
}

interface CourEnd {
  current: AddonVideo | undefined;
  context: EpisodeContext;
  sequelIds: readonly string[];
  /** The episodes of all seasons, as IMDb numbers them. */
  wholeSeries: readonly AddonVideo[];
}

export async function findNextCour(
  { current, context, sequelIds, wholeSeries }: CourEnd,
  getSeries: (id: string) => Promise<AddonMeta | null | undefined>,
): Promise<NextCourPick | undefined> {
  const key = current && episodeKeyFor(current, context);
  const next = key && nextImdbEpisode(wholeSeries, key);
  if (!key || !next) return undefined;
  const sequels = await Promise.all(
    sequelIds.map(async (catalogId) => {
      // A sequel that can't be read is one that doesn't hold the episode.
      const meta = await getSeries(catalogId).catch(() => null);
      return { catalogId, videos: meta?.videos ?? [], name: meta?.name, poster: meta?.poster };
    }),
  );
  const hit = findNextCourEpisode({ imdbId: key.imdbId, ...next }, sequels);
  const sequel = sequels.find(({ catalogId }) => catalogId === hit?.catalogId);
  return hit && { hit, name: sequel?.name, poster: sequel?.poster };
}

/** Opens the sources of another episode: one of this title, or the first of its sequel. */
export function episodeSourcesParams(
  video: AddonVideo,
  { context, nextCour }: EpisodeList,
  route: PlayerRouteParams,
): StreamsRouteParams {
  const cour = nextCour?.hit.videoId === video.id ? nextCour : undefined;
  const own = cour ? { catalogId: cour.hit.catalogId, titleImdbId: cour.hit.key.imdbId } : context;
  return {
    id: own.catalogId ?? '',
    type: 'series',
    title: (cour ? cour.name : route.title) ?? '',
    episodeId: video.id,
    ...omitNullish({
      ...episodeTrackingFor(video, own),
      episodeTitle: knownEpisodeTitle(video),
      poster: cour ? cour.poster : route.poster,
      backdrop: route.backdrop,
    }),
  };
}
