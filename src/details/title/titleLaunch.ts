import type { AddonMeta } from '#/addons/addonTypes';
import { metaProtocol } from '#/addons/protocol/addonProtocolHelpers';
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
  entryVideo,
  type KeyedVideo,
  startEpisodeOf,
  type TitleEpisode,
  type TitleEpisodes,
} from '../episodes/titleEpisodes';
import { resumeTargetFor } from './detailsResume';

/** A title as its page has it now. */
export interface ShownTitle {
  /** As it was opened. */
  id: string;
  type: string;
  meta: AddonMeta;
  trackingId: string | null;
  /** The name under which the history and the library keep it. */
  historyTitle: string;
  episodes: TitleEpisodes;
  /** Which of them can be tracked is still being looked up. */
  isMapping: boolean;
  /** The season whose episodes are listed. */
  season: number;
  history: readonly HistoryItem[];
  progress: EpisodeProgress;
}

export interface ResumeTarget {
  row: HistoryItem;
  /** Absent for a film. */
  episode?: KeyedVideo | undefined;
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
 * In the season where the profile stands, the episode with which it goes on, whatever it left out before. None while
 * nothing of the season is out.
 */
export function startEpisode(title: ShownTitle): TitleEpisode | undefined {
  const listed = seasonOf(title);
  const entry = entryVideo(title.episodes, title.history);
  return listed.find(({ video }) => video === entry && hasAired(video)) ?? startEpisodeOf(listed, title.progress);
}

/** The title, or one of its episodes, from its beginning. */
export function freshLaunch({ id, type, meta, episodes }: ShownTitle, episode?: KeyedVideo): StreamsRouteParams {
  const { name: title, poster, background: backdrop, logo } = meta;
  return {
    id,
    type,
    ...omitNullish({ title, poster, backdrop, logo }),
    ...(episode && {
      episodeId: episode.video.id,
      ...omitNullish(episodeTrackingFor(episode.video, episodes.context)),
    }),
  };
}

/** An episode from where it was left. */
export function episodeLaunch(title: ShownTitle, episode: KeyedVideo): StreamsRouteParams {
  const episodeTitle = knownEpisodeTitle(episode.video);
  const resumeTime = resumeSecondsFor(title.progress.rowOf(episode));
  return { ...freshLaunch(title, episode), ...omitNullish({ episodeTitle, resumeTime }) };
}

/** The film from where it was left. */
function filmLaunch(title: ShownTitle): StreamsRouteParams {
  const { id, trackingId, history } = title;
  const row = history.find(({ imdbId, season }) => imdbId === (trackingId ?? id) && season == null);
  return { ...freshLaunch(title), ...omitNullish({ resumeTime: resumeSecondsFor(row) }) };
}

/** The first day of the season that is listed. */
export const premiereOf = (title: ShownTitle): string | undefined =>
  seasonOf(title)
    .map(({ video }) => video.released)
    .sort()[0];

/** Where Play leads; null while there is nothing to play. */
export function playLaunch(title: ShownTitle, target: ResumeTarget | null): StreamsRouteParams | null {
  const { type, meta, episodes } = title;
  if (usesChannelLayout(type, meta)) return freshLaunch(title);
  const savedSource = target && resumeSourceParams(target.row);

  if (type === 'movie') {
    const launch = filmLaunch(title);
    return { ...launch, ...(launch.resumeTime && savedSource) };
  }
  if (target?.episode) return { ...episodeLaunch(title, target.episode), ...savedSource };

  const { directVideoId } = metaProtocol(meta);
  const listed = episodes.videos.find(({ video }) => video.id === directVideoId);
  if (directVideoId && !listed) return { ...freshLaunch(title), episodeId: directVideoId };
  const episode = listed ?? startEpisode(title);
  return episode && hasAired(episode.video) ? episodeLaunch(title, episode) : null;
}

export function chooseSourceLaunch(title: ShownTitle, target: ResumeTarget | null): StreamsRouteParams | null {
  const { type, meta } = title;
  if (usesChannelLayout(type, meta)) return { ...freshLaunch(title), launch: { kind: 'choose' } };
  if (type === 'movie') return { ...filmLaunch(title), launch: { kind: 'choose' } };
  const episode = target?.episode ?? startEpisode(title);
  return episode ? { ...episodeLaunch(title, episode), launch: { kind: 'choose' } } : null;
}
