import { numberOf } from '#/core/values/numbers';
import { isoTime, newestFirst, timeOf } from '#/core/values/times';
import type { EpisodeAvailabilitySummary } from '../episodes/episodeAvailability';
import { type CwDismissal, isDismissalInForce, newestActivityByTitle } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import {
  calculateProgressPercent,
  historyDurationSeconds,
  historyProgressSeconds,
  isFartherEpisode,
  isMovieRewatchResume,
  isStartedHistoryItem,
} from '../history/historyProgressRules';
import { isWatchedRow } from '../history/watchedRule';
import type { LibraryItem } from '../items/libraryItem';
import { TRACKER_LIST, type TrackerDescriptor } from '../trackers/trackerRegistry';

// Why a title is in "Continue Watching" or not, why there, and why with this episode: that is decided here, for every screen.
// Two things are not. The player saves no place in a live channel (`isTitlePosition`), so none is in the history; and on a
// kid's profile each screen leaves out what is not for children, as in all its lists (`useAllowedTitles`).

export interface ContinueWatchingItem extends HistoryItem {
  /** The row is the last episode that was watched, and what follows it is ready to begin. */
  isNextUp?: boolean;
  nextSeason?: number;
  nextEpisode?: number;
  /** ISO: where the entry stands in the list. Without it, it stands by `watchedAt`. */
  sortAt?: string;
}

type Entries = readonly ContinueWatchingItem[];

/** The episode that an entry opens. */
export const episodeToOpen = ({ isNextUp, nextSeason, nextEpisode, season, episode }: ContinueWatchingItem) =>
  isNextUp ? { season: nextSeason, episode: nextEpisode } : { season, episode };

/** A film that is watched again counts, and shows how far it is this time. An episode that is looked at again does not. */
function leftHalfWay(row: HistoryItem): HistoryItem | null {
  const duration = historyDurationSeconds(row);
  if (duration === 0) return null;
  if (isMovieRewatchResume(row)) {
    return { ...row, progress: calculateProgressPercent(Number(row.currentTime), duration) };
  }
  const hasPlace = historyProgressSeconds(row) > 0 || (numberOf(row.progress) ?? 0) > 0;
  return hasPlace && !isWatchedRow(row) ? row : null;
}

/** A series where its viewer is farthest. */
interface Frontier {
  row: HistoryItem;
  /** The last time that any of its episodes was watched. */
  activeAt: number;
}

type Summaries = Readonly<Record<string, EpisodeAvailabilitySummary>>;

/**
 * From rows that are ordered newest first, so that a title's first row tells when it was last watched. An episode that the
 * series no longer has is nobody's place.
 */
function seriesFrontiers(rows: readonly HistoryItem[], summaries: Summaries): Frontier[] {
  const isGone = (row: HistoryItem) => !!summaries[row.imdbId]?.goneEpisodes?.has(historyItemKey(row));
  const frontiers = new Map<string, Frontier>();
  for (const row of rows) {
    if (row.type !== 'series') continue;
    const held = frontiers.get(row.imdbId);
    if (!held) frontiers.set(row.imdbId, { row, activeAt: timeOf(row.watchedAt) ?? 0 });
    else if (isGone(row) === isGone(held.row) ? isFartherEpisode(row, held.row) : isGone(held.row)) held.row = row;
  }
  return [...frontiers.values()];
}

/** The episode that was left half-way, or once it is watched the next one that is out. */
function seriesEntry({ row, activeAt }: Frontier, next: EpisodeAvailabilitySummary['nextEpisode']): Entries {
  if (leftHalfWay(row)) return [{ ...row, sortAt: isoTime(activeAt) }];
  if (!next || row.season == null || row.episode == null || !isWatchedRow(row)) return [];
  const sortAt = isoTime(Math.max(next.releaseDate.getTime(), activeAt));
  return [{ ...row, isNextUp: true, nextSeason: next.season, nextEpisode: next.episode, sortAt }];
}

const sortText = ({ sortAt, watchedAt }: ContinueWatchingItem) => sortAt ?? watchedAt;
const sortTime = (entry: ContinueWatchingItem) => timeOf(sortText(entry)) ?? 0;
const rank = ({ isNextUp, type }: ContinueWatchingItem) => (isNextUp ? 0 : type === 'series' ? 2 : 1);

/**
 * One entry for each title, newest first. Of several, what was left half-way counts before what comes next, and an episode
 * before a film that is known by its series' id; then the latest, and of the same moment the farthest.
 */
export function dedupeContinueWatching<Entry extends ContinueWatchingItem>(entries: readonly Entry[]): Entry[] {
  const kept = new Map<string, Entry>();
  for (const entry of entries) {
    const held = kept.get(entry.imdbId);
    const isBetter =
      !held ||
      (rank(entry) - rank(held) ||
        sortTime(entry) - sortTime(held) ||
        (numberOf(entry.currentTime) ?? 0) - (numberOf(held.currentTime) ?? 0)) > 0;
    if (isBetter) kept.set(entry.imdbId, entry);
  }
  return newestFirst([...kept.values()], sortText);
}

/**
 * What a profile is in the middle of, newest first: films, and of each series one entry, where its viewer is farthest. An
 * earlier episode that someone looks at again does not count, and a new episode brings its series to the front. A title that
 * was taken off the list stays away until something of it is watched again, or saved again if it left with the library.
 */
export function buildContinueWatchingList(
  history: readonly HistoryItem[],
  /** By IMDb id. */
  summaries: Summaries,
  dismissals: readonly CwDismissal[],
  library: readonly LibraryItem[],
): ContinueWatchingItem[] {
  const titleOf = (id: string) => library.find(({ imdbId }) => imdbId === id);
  const started = newestFirst(history.filter(isStartedHistoryItem), ({ watchedAt }) => watchedAt);
  const films = started.flatMap((row) => (row.type !== 'series' && leftHalfWay(row)) || []);
  const series = seriesFrontiers(started, summaries).flatMap((one) =>
    seriesEntry(one, summaries[one.row.imdbId]?.nextEpisode),
  );
  const watchedAt = newestActivityByTitle(history);
  const isDismissed = ({ imdbId }: ContinueWatchingItem) =>
    dismissals.some(
      (dismissal) =>
        dismissal.imdbId === imdbId &&
        (timeOf(dismissal.dismissedAt) ?? 0) >= (watchedAt.get(imdbId) ?? Number.POSITIVE_INFINITY) &&
        isDismissalInForce(dismissal, titleOf(imdbId), history),
    );
  return dedupeContinueWatching([...films, ...series]).filter((entry) => !isDismissed(entry));
}

/** Home shows no more than this. */
export const MOST_CONTINUED = 12;

/** Home leaves out what came from a tracker whose titles the user does not want there. */
export const filterTrackerContinueWatching = (
  entries: Entries,
  settings: Record<TrackerDescriptor['cwToggleKey'], boolean>,
): Entries =>
  entries.filter(
    ({ externalSource }) =>
      !TRACKER_LIST.some(({ id, cwToggleKey }) => id === externalSource && !settings[cwToggleKey]),
  );

/** The Library shows what was left half-way, save the series that were put aside. Next episodes are in its other rows. */
export const libraryInProgress = (entries: Entries, hiddenIds: ReadonlySet<string>): Entries =>
  entries.filter(({ isNextUp, imdbId }) => !isNextUp && !hiddenIds.has(imdbId));

/** What the media servers know has a row of its own on Home, without the films and episodes of the profile's own list. */
export function withoutOwnEntries(ofServers: Entries, own: Entries): Entries {
  const keyOf = (entry: ContinueWatchingItem) =>
    entry.type === 'series' ? historyItemKey({ imdbId: entry.imdbId, ...episodeToOpen(entry) }) : entry.imdbId;
  const ownKeys = new Set(own.map(keyOf));
  return dedupeContinueWatching(ofServers.filter((entry) => !ownKeys.has(keyOf(entry))));
}
