import { message, t } from '#/i18n/messages';
import { airedEpisodes, hasAired } from './episodeHelpers';
import { bySeasonAndEpisode } from './markedHistoryRows';

interface EpisodeMarkCandidate {
  /** In the catalogue's numbering. */
  season: number;
  episode: number;
  released?: string;
  watched: boolean;
  /** The caller's id for the episode. Episodes without one can't be marked. */
  key?: unknown;
}

const EPISODE_MARK_LABELS = {
  'watch-one': message('Mark as watched'),
  'unwatch-one': message('Mark as unwatched'),
  'watch-season': message('Mark season as watched'),
  'unwatch-season': message('Mark season as unwatched'),
  'watch-previous': message('Mark previous as watched'),
} as const;

type EpisodeMarkAction = keyof typeof EPISODE_MARK_LABELS;

export interface EpisodeMarkItem<Candidate extends EpisodeMarkCandidate = EpisodeMarkCandidate> {
  action: EpisodeMarkAction;
  label: string;
  /** The new state of the episodes. */
  watched: boolean;
  episodes: Candidate[];
}

/** The menu of a long press on an episode: marks the episode, its season or all previous episodes. */
export function episodeMarkItems<Candidate extends EpisodeMarkCandidate>(
  candidates: readonly Candidate[],
  target: Candidate,
  now = Date.now(),
): EpisodeMarkItem<Candidate>[] {
  if (!target.key) return [];
  const out = new Set(airedEpisodes(candidates, now));
  const markable = candidates.filter(
    (candidate) => candidate.key && (candidate.watched ? hasAired(candidate, now) : out.has(candidate)),
  );
  const season = markable.filter((candidate) => candidate.season === target.season);
  const unwatched = season.filter(({ watched }) => !watched);
  const isBefore = (candidate: Candidate) => candidate.season >= 1 && bySeasonAndEpisode(candidate, target) < 0;
  const previous = target.season === 0 ? [] : markable.filter((other) => !other.watched && isBefore(other));

  const offers: [EpisodeMarkAction, Candidate[]][] = [
    [target.watched ? 'unwatch-one' : 'watch-one', hasAired(target, now) ? [target] : []],
    unwatched.length > 0 ? ['watch-season', unwatched] : ['unwatch-season', season],
    ['watch-previous', previous],
  ];
  return offers
    .filter(([, episodes]) => episodes.length > 0)
    .map(([action, episodes]) => ({
      action,
      label: t(EPISODE_MARK_LABELS[action]),
      watched: !action.startsWith('unwatch'),
      episodes: episodes.toSorted(bySeasonAndEpisode),
    }));
}
