import { newestFirst, parseTime } from '#/core/values/times';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { historyDurationSeconds, resumeSecondsFor } from '../history/historyProgressRules';
import { isEpisodeWatched, type WatchedIndex } from '../history/watchedIndexRules';
import { WATCHED_RATIO } from '../history/watchedThreshold';
import {
  bySeasonAndEpisode,
  type MarkEpisodesRequest,
  type MarkedEpisode,
  progressWithoutMark,
  savedProgressOf,
} from './markedHistoryRows';

/**
 * The changes made by marking a whole series as watched. Stored in the title's library row, so that any device can undo
 * the mark, which is easily set by mistake.
 */
export interface SeriesMark {
  /** ISO times of the first and the last row that the mark created. */
  from: string;
  until: string;
  /** By `imdbId`, the episodes that were unwatched before, such as "1:2-8 2:1-10". */
  episodes: Readonly<Record<string, string>>;
  /** Earlier progress in some of these episodes. */
  places: readonly HistoryItem[];
}

interface SeenEpisodes {
  history: readonly HistoryItem[];
  watchedIndex: WatchedIndex;
}

/** Limits the size of the mark. Users rarely have more unfinished episodes of one series. */
const MAX_PROGRESS_ROWS = 20;
/** Some backends set the time of a mark by their own clock, in whole seconds, so it may differ by this much. */
const TIME_ERROR_MS = 5000;

function writeRuns(episodes: readonly MarkedEpisode[]): string {
  const runs: { season: number; first: number; last: number }[] = [];
  for (const { season, episode } of episodes.toSorted(bySeasonAndEpisode)) {
    const run = runs.at(-1);
    if (run?.season === season && episode <= run.last + 1) run.last = episode;
    else runs.push({ season, first: episode, last: episode });
  }
  return runs.map(({ season, first, last }) => `${season}:${first}${last > first ? `-${last}` : ''}`).join(' ');
}

function readRuns(text = '') {
  const runs = text.matchAll(/(\d+):(\d+)(?:-(\d+))?/g);
  return [...runs].map(([, season, first, last = first]) => ({
    season: Number(season),
    first: Number(first),
    last: Number(last),
  }));
}

const rowsOf = ({ history }: SeenEpisodes, imdbId: string) =>
  new Map(history.filter((row) => row.imdbId === imdbId).map((row) => [historyItemKey(row), row]));

/** Lists the changes that marking the requested episodes will make. */
export function seriesMarkOf(
  requests: readonly MarkEpisodesRequest[],
  seen: SeenEpisodes,
): Pick<SeriesMark, 'episodes' | 'places'> {
  const index = new Set(seen.watchedIndex);
  const earlierProgress: HistoryItem[] = [];
  const episodes = requests.map(({ imdbId, episodes: wanted }) => {
    const rows = rowsOf(seen, imdbId);
    const changed = wanted.filter(({ season, episode }) => {
      const row = rows.get(historyItemKey({ imdbId, season, episode }));
      if (isEpisodeWatched(row, index, imdbId, season, episode)) return false;
      if (row) earlierProgress.push(savedProgressOf(row));
      return true;
    });
    return [imdbId, writeRuns(changed)];
  });
  const newest = newestFirst(earlierProgress, ({ watchedAt }) => watchedAt).slice(0, MAX_PROGRESS_ROWS);
  return { episodes: Object.fromEntries(episodes), places: newest };
}

/** Whether an episode is watched because of this mark, or was played to its end before or after the mark. */
function originOf({ from, until }: SeriesMark, row: HistoryItem | undefined): 'mark' | 'before' | 'after' {
  const at = parseTime(row?.watchedAt);
  if (!row || row.isMark || at === undefined || resumeSecondsFor(row) !== undefined) return 'mark';
  if (at < (parseTime(from) ?? 0) - TIME_ERROR_MS) return 'before';
  const isAtEnd = (row.currentTime ?? 0) >= historyDurationSeconds(row) * WATCHED_RATIO;
  return isAtEnd && at > (parseTime(until) ?? 0) + TIME_ERROR_MS ? 'after' : 'mark';
}

/** Whether an episode is unwatched although the one before it was played. Specials don't count. */
function hasGap({ imdbId }: MarkEpisodesRequest, seen: SeenEpisodes): boolean {
  const [rows, index] = [rowsOf(seen, imdbId), new Set(seen.watchedIndex)];
  return [...rows.values()].some(({ nextSeas: season, nextEp: episode }) => {
    if (!season || episode == null) return false;
    return !isEpisodeWatched(rows.get(historyItemKey({ imdbId, season, episode })), index, imdbId, season, episode);
  });
}

/**
 * The episodes to unmark when the user unmarks a series: only those that `mark` has changed, with their earlier
 * progress. If all of them were played to their end since, every watched episode of the series is unmarked.
 */
export function withoutSeriesMark(
  mark: SeriesMark | undefined,
  requests: readonly MarkEpisodesRequest[],
  seen: SeenEpisodes,
): readonly MarkEpisodesRequest[] {
  // The player marks a series after its last episode, even if others were skipped. Undoing that keeps all progress.
  if (!mark) return requests.some((request) => hasGap(request, seen)) ? [] : requests;
  const index = new Set(seen.watchedIndex);
  const covered = new Map(mark.places.map((row) => [historyItemKey(row), row]));
  let [marked, seenAfter] = [0, 0];
  const ofMark = requests.map((request) => {
    const { imdbId } = request;
    const earlierProgress: HistoryItem[] = [];
    const rows = rowsOf(seen, imdbId);
    const runs = readRuns(mark.episodes[imdbId]);
    marked += runs.reduce((sum, { first, last }) => sum + last - first + 1, 0);
    const episodes = request.episodes.filter(({ season, episode }) => {
      const key = historyItemKey({ imdbId, season, episode });
      const row = rows.get(key);
      const isMarked = runs.some((run) => run.season === season && run.first <= episode && episode <= run.last);
      if (!isMarked || !isEpisodeWatched(row, index, imdbId, season, episode)) return false;
      const origin = originOf(mark, row);
      if (origin === 'after') seenAfter += 1;
      if (origin !== 'mark') return false;
      earlierProgress.push(...progressWithoutMark(request, row, covered.get(key)));
      return true;
    });
    return { ...request, episodes, earlierProgress };
  });
  // Ignores a mark that changed nothing because the whole series had been watched before. `marked === 0` doesn't prove
  // that: the marked episodes may belong to IMDb titles that aren't in `requests`.
  const coversNothing = Object.values(mark.episodes).every((runs) => runs === '');
  if (!coversNothing && (marked === 0 || seenAfter < marked)) return ofMark;
  return requests.map((request) => {
    const rows = rowsOf(seen, request.imdbId);
    // Unfinished episodes keep their progress.
    const episodes = request.episodes.filter(({ season, episode }) => {
      const row = rows.get(historyItemKey({ imdbId: request.imdbId, season, episode }));
      return isEpisodeWatched(row, index, request.imdbId, season, episode);
    });
    return { ...request, episodes };
  });
}
