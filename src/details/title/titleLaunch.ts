import type { AddonMeta } from '#/addons/addonTypes';
import { filmIdOf, metaProtocol } from '#/addons/protocol/addonProtocolHelpers';
import { usesChannelLayout } from '#/addons/titles/titleTypes';
import { omitNullish } from '#/core/values/records';
import { knownEpisodeTitle } from '#/downloads/downloadPresentation';
import { hasAired } from '#/library/episodes/episodeHelpers';
import { episodeKeyString, episodeTrackingFor } from '#/library/episodes/episodeIdMapping';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { resumeSourceParams } from '#/sources/autoPicks/resumeSource';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import {
  type EpisodeProgress,
  firstUnwatchedEpisode,
  type KeyedVideo,
  type TitleEpisode,
  type TitleEpisodes,
  videoToContinue,
} from '../episodes/titleEpisodes';
import { resumeTargetFor } from './detailsResume';

/** A title with the data that its page shows. */
export interface ShownTitle {
  /** The id in the route. */
  id: string;
  type: string;
  meta: AddonMeta;
  trackingId: string | null;
  /** The title's name in the history and the library. */
  historyTitle: string;
  episodes: TitleEpisodes;
  /** Whether the tracking ids of the episodes are still loading. */
  isMapping: boolean;
  /** The season whose episodes are listed. */
  season: number;
  /** Whether the user has chosen that season on this page. */
  isSeasonChosen: boolean;
  history: readonly HistoryItem[];
  progress: EpisodeProgress;
  /** Decides which episodes have been released. Updated every minute. */
  now: number;
}

export interface ResumeTarget {
  row: HistoryItem;
  /** Undefined for a film. */
  episode?: KeyedVideo;
}

export function resumeTargetOf({ id, type, trackingId, episodes, history }: ShownTitle): ResumeTarget | null {
  if (type === 'movie') {
    const row = resumeTargetFor(history, trackingId ?? id, true);
    return row && { row };
  }
  const byKey = new Map<string, KeyedVideo>();
  for (const video of episodes.videos) if (video.key) byKey.set(episodeKeyString(video.key), video);
  const ownRows = history.filter((row) => byKey.has(historyItemKey(row)));
  const row = resumeTargetFor(ownRows, null, false);
  return row && { row, episode: byKey.get(historyItemKey(row)) };
}

const seasonOf = ({ episodes, season }: ShownTitle) => episodes.seasons.get(season) ?? [];

/**
 * Returns the episode of the listed season with which the profile continues, even if it has skipped earlier ones. By now
 * that may be one of a later season, unless the user has chosen this season, perhaps to watch it again. Undefined if
 * nothing in the season has been released.
 */
export function startEpisode(title: ShownTitle): TitleEpisode | undefined {
  const listed = seasonOf(title);
  // The calendar also opens the specials, which no season follows.
  const goesOn = title.season > 0 && !title.isSeasonChosen;
  const later = [...title.episodes.seasons].flatMap(([season, episodes]) =>
    goesOn && season > title.season ? episodes : [],
  );
  const entry = videoToContinue(title.episodes, title.history);
  return (
    [...listed, ...later].find(({ video }) => video === entry && hasAired(video, title.now)) ??
    firstUnwatchedEpisode(listed, title.progress, title.now)
  );
}

function baseParams({ id, type, meta, trackingId, episodes }: ShownTitle, episode?: KeyedVideo): StreamsRouteParams {
  const { name: title, poster, background: backdrop, logo } = meta;
  const film = type === 'movie' ? { id: filmIdOf(id, meta), trackingImdbId: trackingId } : null;
  return {
    id,
    type,
    ...omitNullish({ title, poster, backdrop, logo, ...film }),
    ...(episode && {
      episodeId: episode.video.id,
      ...omitNullish(episodeTrackingFor(episode.video, episodes.context)),
    }),
  };
}

/** Returns the route params to play a title or episode from the start. */
export const playFromStartParams = (title: ShownTitle, episode?: KeyedVideo): StreamsRouteParams => ({
  ...baseParams(title, episode),
  launch: { kind: 'startOver' },
});

/** Returns the route params to play an episode from its saved position. */
export function episodeLaunch(title: ShownTitle, episode: KeyedVideo): StreamsRouteParams {
  const episodeTitle = knownEpisodeTitle(episode.video);
  const resumeTime = resumeSecondsFor(title.progress.rowOf(episode));
  return { ...baseParams(title, episode), ...omitNullish({ episodeTitle, resumeTime }) };
}

function filmLaunch(title: ShownTitle): StreamsRouteParams {
  const { id, trackingId, history } = title;
  const row = history.find(({ imdbId, season }) => imdbId === (trackingId ?? id) && season == null);
  return { ...baseParams(title), ...omitNullish({ resumeTime: resumeSecondsFor(row) }) };
}

/** The first release date in the listed season. */
export const premiereOf = (title: ShownTitle): string | undefined =>
  seasonOf(title)
    .map(({ video }) => video.released)
    .sort()[0];

/** Returns the route params of the Play button, or null if there is nothing to play. */
export function playLaunch(title: ShownTitle, target: ResumeTarget | null): StreamsRouteParams | null {
  const { type, meta, episodes } = title;
  if (usesChannelLayout(type, meta)) return baseParams(title);
  const savedSource = target && resumeSourceParams(target.row);

  if (type === 'movie') {
    const launch = filmLaunch(title);
    return { ...launch, ...(launch.resumeTime && savedSource) };
  }
  if (target?.episode) return { ...episodeLaunch(title, target.episode), ...savedSource };

  const { directVideoId } = metaProtocol(meta);
  const listed = episodes.videos.find(({ video }) => video.id === directVideoId);
  if (directVideoId && !listed) return { ...baseParams(title), episodeId: directVideoId };
  const episode = listed ?? startEpisode(title);
  return episode && hasAired(episode.video, title.now) ? episodeLaunch(title, episode) : null;
}

export function chooseSourceLaunch(title: ShownTitle, target: ResumeTarget | null): StreamsRouteParams | null {
  const { type, meta } = title;
  if (usesChannelLayout(type, meta)) return { ...baseParams(title), launch: { kind: 'choose' } };
  if (type === 'movie') return { ...filmLaunch(title), launch: { kind: 'choose' } };
  const episode = target?.episode ?? startEpisode(title);
  return episode ? { ...episodeLaunch(title, episode), launch: { kind: 'choose' } } : null;
}
