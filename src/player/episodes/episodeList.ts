import type { AddonMeta, AddonVideo } from '#/addons/addonTypes';
import { omitNullish } from '#/core/values/records';
import { knownEpisodeTitle } from '#/downloads/downloadPresentation';
import type { DownloadRecord } from '#/downloads/downloadTypes';
import { episodeAfter, findCurrentEpisodeIndex, hasAired, isLastSpecial } from '#/library/episodes/episodeHelpers';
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

/** Anime catalogues list each season (cour) as a separate title. This is the first episode of the next one. */
interface NextCourPick {
  hit: NextCourHit;
  name: string | undefined;
  poster: string | undefined;
}

export interface EpisodeList {
  /** In the catalogue's order. */
  videos: readonly AddonVideo[];
  /** Videos with season and episode numbers, in playing order. */
  sorted: readonly AddonVideo[];
  /** Index of `current` in `sorted`, or -1. */
  index: number;
  current: AddonVideo | undefined;
  context: EpisodeContext;
  nextCour: NextCourPick | undefined;
  /** The next episode, if it is downloaded. */
  downloadedNext: AddonVideo | undefined;
}

export const inPlayingOrder = (videos: readonly AddonVideo[]): AddonVideo[] =>
  videos
    .filter(({ season, episode }) => season !== undefined && episode !== undefined)
    .sort((a, b) => a.season! - b.season! || a.episode! - b.episode!);

/** Finds the season's next number, or else the episode that follows in `listed`, such as the next season's first one. */
export function downloadedEpisodeAfter(
  { contentId, season, episode = Number.NaN }: RouteIdentity,
  downloads: readonly DownloadRecord[],
  listed: readonly AddonVideo[],
): DownloadRecord | undefined {
  const find = (next: Pick<AddonVideo, 'season' | 'episode'>) =>
    downloads.find(
      (saved) =>
        saved.status === 'completed' &&
        saved.imdbId === contentId &&
        saved.season === next.season &&
        saved.episode === next.episode,
    );
  const numbered = find({ season, episode: episode + 1 });
  if (numbered) return numbered;
  const sorted = inPlayingOrder(listed);
  const index = findCurrentEpisodeIndex(sorted, { season, episode }, contentId);
  const following = index < 0 || isLastSpecial(sorted, index) ? undefined : episodeAfter(sorted, index);
  return following && find(following);
}

/**
 * Undefined if the next episode isn't out yet. If the list of episodes couldn't be loaded, as when offline, returns the
 * next downloaded episode.
 */
export function nextEpisode(
  { videos, sorted, index, nextCour, downloadedNext }: EpisodeList,
  now: number,
): AddonVideo | undefined {
  if (videos.length === 0) return downloadedNext;
  if (index < 0 || isLastSpecial(sorted, index)) return undefined;
  const next = episodeAfter(sorted, index) ?? nextCour?.hit.video;
  return next && hasAired(next, now) ? next : undefined;
}

interface CourEnd {
  current: AddonVideo | undefined;
  context: EpisodeContext;
  sequelIds: readonly string[];
  /** The episodes of all seasons, with IMDb's numbers. */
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
      // A sequel that fails to load is treated as one without episodes.
      const meta = await getSeries(catalogId).catch(() => null);
      return { catalogId, videos: meta?.videos ?? [], name: meta?.name, poster: meta?.poster };
    }),
  );
  const hit = findNextCourEpisode({ imdbId: key.imdbId, ...next }, sequels);
  const sequel = sequels.find(({ catalogId }) => catalogId === hit?.catalogId);
  return hit && { hit, name: sequel?.name, poster: sequel?.poster };
}

/** Route parameters for the sources of another episode: one of this title, or the first of its sequel. */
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
