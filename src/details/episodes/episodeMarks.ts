import type { AddonMeta } from '#/addons/addonTypes';
import { episodeDisplayTitle, nextEpisodeKeyForHistory } from '#/library/episodes/episodeHelpers';
import { type EpisodeMarkItem, episodeMarkItems } from '#/library/episodes/episodeMarkActions';
import { bySeasonAndEpisode, type MarkEpisodesRequest, type MarkedEpisode } from '#/library/episodes/markedHistoryRows';
import { episodesToMark } from '#/library/episodes/seriesMarks';
import { parseRuntimeMinutes } from '#/library/items/yearAndRuntimeParsing';
import type { EpisodeProgress, TitleEpisode, TitleEpisodes } from './titleEpisodes';

type Candidate = TitleEpisode & { watched: boolean; position: number };
export type MarkMenuItem = EpisodeMarkItem<Candidate>;

export interface EpisodeMarks {
  watched: boolean;
  episodes: (TitleEpisode & { position: number })[];
}

const inPlayingOrder = ({ seasons }: TitleEpisodes) => [...seasons.values()].flat().sort(bySeasonAndEpisode);

export function markMenuItems(
  episodes: TitleEpisodes,
  progress: EpisodeProgress,
  target: TitleEpisode,
): MarkMenuItem[] {
  const candidates = inPlayingOrder(episodes).map((episode, position) => ({
    ...episode,
    watched: progress.isWatched(episode),
    position,
  }));
  const entry = candidates.find((candidate) => bySeasonAndEpisode(candidate, target) === 0);
  return entry ? episodeMarkItems(candidates, entry) : [];
}

export function seriesEpisodeMarks(episodes: TitleEpisodes, progress: EpisodeProgress, watched: boolean): EpisodeMarks {
  const listed = inPlayingOrder(episodes)
    .map((episode, position) => ({ ...episode, position }))
    .filter(({ key }) => key);
  return { watched, episodes: episodesToMark(listed, watched, (episode) => progress.percentOf(episode) > 0) };
}

/** Returns one request per IMDb title, since an anime catalogue's title may span several. */
export function markRequests(
  { watched, episodes: chosen }: EpisodeMarks,
  episodes: TitleEpisodes,
  { runtime, poster }: Pick<AddonMeta, 'runtime' | 'poster'>,
  title: string,
): MarkEpisodesRequest[] {
  const videos = inPlayingOrder(episodes).map(({ video }) => video);
  const minutes = parseRuntimeMinutes(runtime);
  const byTitle = new Map<string, MarkedEpisode[]>();
  for (const { key, video, position } of chosen) {
    if (!key) continue;
    const marked = byTitle.get(key.imdbId) ?? [];
    byTitle.set(key.imdbId, marked);
    marked.push({
      season: key.season,
      episode: key.episode,
      runtimeSeconds: minutes && minutes * 60,
      episodeTitle: episodeDisplayTitle(video),
      next: watched ? nextEpisodeKeyForHistory(videos, position, episodes.context) : undefined,
    });
  }
  return [...byTitle].map(([imdbId, marked]) => ({ imdbId, watched, episodes: marked, title, poster }));
}
