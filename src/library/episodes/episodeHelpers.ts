import type { AddonVideo } from '#/addons/addonTypes';
import { parseTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { isAnimeCatalogId } from './animeRefs';
import { type EpisodeContext, type EpisodeKey, episodeKeyFor } from './episodeIdMapping';
import { bySeasonAndEpisode } from './markedHistoryRows';

const ownTitle = ({ name, title }: AddonVideo) => name?.trim() || title?.trim() || '';

export const episodeDisplayTitle = (video: AddonVideo): string =>
  ownTitle(video) || t('Episode {episode}', { episode: String(video.episode ?? '') });

export const withEpisodeTitles = (videos: readonly AddonVideo[]): AddonVideo[] =>
  videos.map((video) => ({ ...video, title: ownTitle(video) }));

export const hasSeasonAndEpisode = <Video extends AddonVideo>(
  video: Video,
): video is Video & { season: number; episode: number } =>
  Number.isFinite(video.season) && Number.isFinite(video.episode);

/** Groups by season and sorts by episode, without duplicates. */
export function groupEpisodesBySeason<Video extends AddonVideo>(videos: readonly Video[]): Map<number, Video[]> {
  const seasons = new Map<number, Map<number, Video>>();
  for (const video of videos.filter(hasSeasonAndEpisode)) {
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

/** The index of the playing episode, or -1. Anime catalogues number differently, so only ids are compared there. */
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

/**
 * Whether an episode can be played and marked, which is also true without a valid date. Screens announce it at its
 * `announcedTime`, which may be some hours later.
 */
export const hasAired = (video: { released?: unknown } | null | undefined, now = Date.now()): boolean =>
  (parseTime(video?.released) ?? now) <= now;

interface ListedEpisode {
  season: number;
  episode: number;
  released?: string;
}

/**
 * The released episodes. Many catalogues list a whole season but date only the next few episodes, so an episode without
 * a date counts as released only if the one before it is. Specials are judged one by one.
 */
export function airedEpisodes<Episode extends ListedEpisode>(listed: readonly Episode[], now = Date.now()): Episode[] {
  const out = new Set<Episode>();
  let isBeforeOut = true;
  for (const listing of listed.toSorted(bySeasonAndEpisode)) {
    const isRegular = listing.season > 0;
    const isOut: boolean =
      isRegular && parseTime(listing.released) === undefined ? isBeforeOut : hasAired(listing, now);
    if (isOut) out.add(listing);
    if (isRegular) isBeforeOut = isOut;
  }
  return listed.filter((listing) => out.has(listing));
}

/** The next entry of `videos`, which are in playing order. Skips duplicates of the current episode. */
export function episodeAfter(videos: readonly AddonVideo[], index: number): AddonVideo | undefined {
  const { season, episode } = videos[index] ?? {};
  const isSame = (video: AddonVideo) =>
    hasSeasonAndEpisode(video) && video.season === season && video.episode === episode;
  return videos.slice(index + 1).find((video) => !isSame(video));
}

/** Whether the episode is the last special. Playback stops after it, although season 1 follows in the list. */
export const isLastSpecial = (videos: readonly AddonVideo[], index: number): boolean =>
  videos[index]?.season === 0 && episodeAfter(videos, index)?.season !== 0;

/**
 * The next episode to store in a history row. `videos` are in playing order. Null if there is none yet, undefined if it
 * is unknown: an anime, for example, may continue in another catalogue entry.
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
