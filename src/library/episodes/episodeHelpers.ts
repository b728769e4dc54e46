import type { AddonVideo } from '#/addons/addonTypes';
import { timeOf } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { isAnimeCatalogId } from './animeRefs';
import { type EpisodeContext, type EpisodeKey, episodeKeyFor } from './episodeIdMapping';
import { bySeasonAndEpisode } from './markedHistoryRows';

const ownTitle = ({ name, title }: AddonVideo) => name?.trim() || title?.trim() || '';

export const episodeDisplayTitle = (video: AddonVideo): string =>
  ownTitle(video) || t('Episode {episode}', { episode: String(video.episode ?? '') });

export const withEpisodeTitles = (videos: readonly AddonVideo[]): AddonVideo[] =>
  videos.map((video) => ({ ...video, title: ownTitle(video) }));

/** Whether the catalogue gives it a place in a season. */
export const hasPlace = <Video extends AddonVideo>(
  video: Video,
): video is Video & { season: number; episode: number } =>
  Number.isFinite(video.season) && Number.isFinite(video.episode);

/** By season, each in the order of its episodes. An episode that is listed twice shows once. */
export function groupEpisodesBySeason<Video extends AddonVideo>(videos: readonly Video[]): Map<number, Video[]> {
  const seasons = new Map<number, Map<number, Video>>();
  for (const video of videos.filter(hasPlace)) {
    const { season, episode } = video;
    const episodes = seasons.get(season) ?? new Map<number, Video>();
    seasons.set(season, episodes);
    if (!episodes.has(episode)) episodes.set(episode, video);
  }
  return new Map(
    [...seasons].map(([season, episodes]) => [
      season,
      [...episodes].sort(([a], [b]) => a - b).map(([, video]) => video),
    ]),
  );
}

/** Where the episode that plays stands in the list; -1 for nowhere. An anime catalogue's numbers are not the history's. */
export function findCurrentEpisodeIndex(
  videos: readonly AddonVideo[],
  playing: { videoId?: string | null; season?: number | null; episode?: number | null },
  catalogId: string | null | undefined,
): number {
  const { videoId, season, episode } = playing;
  const byId = videoId ? videos.findIndex(({ id }) => id === videoId) : -1;
  if (byId >= 0 || isAnimeCatalogId(catalogId) || season == null || episode == null) return byId;
  return videos.findIndex((video) => video.season === season && video.episode === episode);
}

/** What has no readable day is taken to be out. */
export const hasAired = (video: { released?: unknown } | null | undefined, now = Date.now()): boolean =>
  (timeOf(video?.released) ?? now) <= now;

interface ListedEpisode {
  season: number;
  episode: number;
  released?: string | undefined;
}

/**
 * Those of a list that are out. Many catalogues name a running season to its end, with days for the next few episodes only:
 * what has no day comes no sooner than the episode before it. Specials stand in no order.
 */
export function airedEpisodes<Episode extends ListedEpisode>(listed: readonly Episode[], now = Date.now()): Episode[] {
  const out = new Set<Episode>();
  let isBeforeOut = true;
  for (const listing of listed.toSorted(bySeasonAndEpisode)) {
    const isRegular = listing.season > 0;
    const isOut: boolean = isRegular && timeOf(listing.released) === undefined ? isBeforeOut : hasAired(listing, now);
    if (isOut) out.add(listing);
    if (isRegular) isBeforeOut = isOut;
  }
  return listed.filter((listing) => out.has(listing));
}

/** What follows in a list in playing order. An episode that is listed twice does not follow itself. */
export function episodeAfter(videos: readonly AddonVideo[], index: number): AddonVideo | undefined {
  const { season, episode } = videos[index] ?? {};
  const isSame = (video: AddonVideo) => hasPlace(video) && video.season === season && video.episode === episode;
  return videos.slice(index + 1).find((video) => !isSame(video));
}

/** Specials stand before the first season in a list in playing order, but nobody goes on there after the last of them. */
export const isLastSpecial = (videos: readonly AddonVideo[], index: number): boolean =>
  videos[index]?.season === 0 && episodeAfter(videos, index)?.season !== 0;

/**
 * What a history row says about the episode after it, from a list in playing order: its numbers, null when there is none
 * yet, and nothing when nobody can tell. An anime goes on in another entry of its catalogue.
 */
export function nextEpisodeKeyForHistory(
  videos: readonly AddonVideo[],
  index: number,
  context: EpisodeContext,
): Pick<EpisodeKey, 'season' | 'episode'> | null | undefined {
  if (!videos[index] || isLastSpecial(videos, index)) return undefined;
  const next = episodeAfter(videos, index);
  if (!next) return isAnimeCatalogId(context.catalogId) ? undefined : null;
  if (!hasAired(next)) return null;
  const key = episodeKeyFor(next, context);
  const isOfTitle = key && (!context.titleImdbId || key.imdbId === context.titleImdbId);
  return isOfTitle ? { season: key.season, episode: key.episode } : undefined;
}
