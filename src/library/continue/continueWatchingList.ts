import { parseNumber } from '#/core/values/numbers';
import { isoTime, newestFirst, parseTime } from '#/core/values/times';
import type { EpisodeAvailabilitySummary } from '../episodes/episodeAvailability';
import {
  type CwDismissal,
  isDismissalInForce,
  isDismissedSince,
  newestActivityByTitle,
} from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import {
  calculateProgressPercent,
  historyDurationSeconds,
  historyProgressSeconds,
  isLaterEpisode,
  isMovieRewatchResume,
  isStartedHistoryItem,
  resumeSecondsFor,
} from '../history/historyProgressRules';
import { isWatchedRow } from '../history/watchedRule';
import type { LibraryItem } from '../items/libraryItem';
import { TRACKER_LIST, type TrackerDescriptor } from '../trackers/trackerRegistry';

// Decides for all screens which titles are in Continue Watching, in which order and with which episode. Two rules are
// elsewhere: the player saves no progress of live channels (`countsAsProgress`), and screens filter titles for kids'
// profiles (`useAllowedTitles`).

export interface ContinueWatchingItem extends HistoryItem {
  /** The row is the last watched episode; the entry opens the next one. */
  isNextUp?: boolean;
  nextSeason?: number;
  nextEpisode?: number;
  nextEpisodeTitle?: string;
  /** ISO time by which the list is sorted. The default is `watchedAt`. */
  sortAt?: string;
  /** The linked media server that the entry comes from. */
  serverEntryId?: string;
}

type Entries = readonly ContinueWatchingItem[];

export const episodeToOpen = ({ isNextUp, nextSeason, nextEpisode, season, episode }: ContinueWatchingItem) =>
  isNextUp ? { season: nextSeason, episode: nextEpisode } : { season, episode };

/**
 * The row if it can be resumed, else null. A watched film that was started again can be resumed, with its new progress;
 * a watched episode can't.
 */
function resumableRow(row: HistoryItem): HistoryItem | null {
  const duration = historyDurationSeconds(row);
  if (duration === 0) return null;
  if (isMovieRewatchResume(row)) {
    return { ...row, progress: calculateProgressPercent(Number(row.currentTime), duration) };
  }
  const hasProgress = historyProgressSeconds(row) > 0 || (parseNumber(row.progress) ?? 0) > 0;
  return hasProgress && !isWatchedRow(row) ? row : null;
}

/** The farthest episode of a series that the user has played. */
interface Frontier {
  row: HistoryItem;
  /** When any episode of the series was last played. */
  activeAt: number;
}

type Summaries = Readonly<Record<string, EpisodeAvailabilitySummary>>;

/**
 * The farthest episode of each series. `rows` must be sorted newest first, since a series' first row sets `activeAt`.
 * Episodes that the series no longer has count only if there are no others.
 */
function seriesFrontiers(rows: readonly HistoryItem[], summaries: Summaries): Frontier[] {
  const isGone = (row: HistoryItem) => !!summaries[row.imdbId]?.goneEpisodes?.has(historyItemKey(row));
  const frontiers = new Map<string, Frontier>();
  for (const row of rows) {
    if (row.type !== 'series') continue;
    const held = frontiers.get(row.imdbId);
    if (!held) frontiers.set(row.imdbId, { row, activeAt: parseTime(row.watchedAt) ?? 0 });
    else if (isGone(row) === isGone(held.row) ? isLaterEpisode(row, held.row) : isGone(held.row)) held.row = row;
  }
  return [...frontiers.values()];
}

/** The farthest episode if it is unfinished, else the next one if it has been released. */
function seriesEntry({ row, activeAt }: Frontier, next: EpisodeAvailabilitySummary['nextEpisode']): Entries {
  if (resumableRow(row)) return [{ ...row, sortAt: isoTime(activeAt) }];
  if (!next || row.season == null || row.episode == null || !isWatchedRow(row)) return [];
  const sortAt = isoTime(Math.max(next.releaseDate.getTime(), activeAt));
  const { season: nextSeason, episode: nextEpisode, title: nextEpisodeTitle } = next;
  return [{ ...row, isNextUp: true, nextSeason, nextEpisode, nextEpisodeTitle, sortAt }];
}

const sortText = ({ sortAt, watchedAt }: ContinueWatchingItem) => sortAt ?? watchedAt;
const sortTime = (entry: ContinueWatchingItem) => parseTime(sortText(entry)) ?? 0;
const rank = ({ isNextUp, type }: ContinueWatchingItem) => (isNextUp ? 0 : type === 'series' ? 2 : 1);

/**
 * Keeps one entry for each title, newest first. An unfinished entry takes precedence over a next episode, and an
 * episode over a film with the same id. Otherwise the latest entry is kept, or at equal times the one with the farthest
 * position.
 */
export function dedupeContinueWatching<Entry extends ContinueWatchingItem>(entries: readonly Entry[]): Entry[] {
  const kept = new Map<string, Entry>();
  for (const entry of entries) {
    const held = kept.get(entry.imdbId);
    const isBetter =
      !held ||
      (rank(entry) - rank(held) ||
        sortTime(entry) - sortTime(held) ||
        (parseNumber(entry.currentTime) ?? 0) - (parseNumber(held.currentTime) ?? 0)) > 0;
    if (isBetter) kept.set(entry.imdbId, entry);
  }
  return newestFirst([...kept.values()], sortText);
}

/**
 * The Continue Watching list, newest first: unfinished films, and one entry for each series at its farthest episode. A
 * newly released episode moves its series to the front. A dismissed title stays hidden until it is watched again. A
 * title that was removed from the library also returns when it is saved again.
 */
export function buildContinueWatchingList(
  history: readonly HistoryItem[],
  /** By `imdbId`. */
  summaries: Summaries,
  dismissals: readonly CwDismissal[],
  library: readonly LibraryItem[],
): ContinueWatchingItem[] {
  const titleOf = (id: string) => library.find(({ imdbId }) => imdbId === id);
  const started = newestFirst(history.filter(isStartedHistoryItem), ({ watchedAt }) => watchedAt);
  const films = started.flatMap((row) => (row.type !== 'series' && resumableRow(row)) || []);
  const series = seriesFrontiers(started, summaries).flatMap((one) =>
    seriesEntry(one, summaries[one.row.imdbId]?.nextEpisode),
  );
  const watchedAt = newestActivityByTitle(history);
  const isDismissed = ({ imdbId }: ContinueWatchingItem) =>
    dismissals.some(
      (dismissal) =>
        dismissal.imdbId === imdbId &&
        (parseTime(dismissal.dismissedAt) ?? 0) >= (watchedAt.get(imdbId) ?? Number.POSITIVE_INFINITY) &&
        isDismissalInForce(dismissal, titleOf(imdbId), history),
    );
  return dedupeContinueWatching([...films, ...series]).filter((entry) => !isDismissed(entry));
}

/** The most entries that Home shows. */
export const MAX_CONTINUE_WATCHING = 12;

/** Leaves out the entries of trackers that the user has hidden from Home. */
export const filterTrackerContinueWatching = (
  entries: Entries,
  settings: Record<TrackerDescriptor['cwToggleKey'], boolean>,
): Entries =>
  entries.filter(
    ({ externalSource }) =>
      !TRACKER_LIST.some(({ id, cwToggleKey }) => id === externalSource && !settings[cwToggleKey]),
  );

/** The unfinished entries for the Library, without series hidden from the calendar. Next episodes are in other rows. */
export const libraryInProgress = (entries: Entries, hiddenIds: ReadonlySet<string>): Entries =>
  entries.filter(({ isNextUp, imdbId }) => !isNextUp && !hiddenIds.has(imdbId));

/** Home shows the media servers' entries in a separate row, without those of the profile's own list. */
export function excludeListed(ofServers: Entries, own: Entries): Entries {
  const keyOf = (entry: ContinueWatchingItem) =>
    entry.type === 'series' ? historyItemKey({ imdbId: entry.imdbId, ...episodeToOpen(entry) }) : entry.imdbId;
  const ownKeys = new Set(own.map(keyOf));
  return dedupeContinueWatching(ofServers.filter((entry) => !ownKeys.has(keyOf(entry))));
}

/**
 * Omits the media servers' entries that the profile dismissed or finished after the server last played them. Servers
 * don't date next episodes. Those that the profile has finished are always omitted. One that comes after the profile's
 * own next episode shows that the series was continued.
 */
export function excludeSettled(
  ofServers: Entries,
  history: readonly HistoryItem[],
  summaries: Summaries,
  dismissals: readonly CwDismissal[],
): Entries {
  return ofServers.filter((entry) => {
    const key = historyItemKey({ imdbId: entry.imdbId, ...episodeToOpen(entry) });
    const rows = history.filter(({ imdbId }) => imdbId === entry.imdbId);
    const isFinished = (row: HistoryItem) =>
      // A watched title with a resume position is being watched again.
      historyItemKey(row) === key && isWatchedRow(row) && resumeSecondsFor(row) === undefined;
    if (entry.isNextUp) {
      const ownNext = summaries[entry.imdbId]?.nextEpisode;
      const isOpen = !ownNext || isLaterEpisode(episodeToOpen(entry), ownNext) || !isDismissedSince(dismissals, entry);
      return isOpen && !rows.some(isFinished);
    }
    const playedAt = parseTime(entry.watchedAt);
    // Media servers may omit the date.
    if (!playedAt) return true;
    const isFinishedSince = (row: HistoryItem) => isFinished(row) && (parseTime(row.watchedAt) ?? 0) >= playedAt;
    return !isDismissedSince(dismissals, entry) && !rows.some(isFinishedSince);
  });
}

/**
 * The media servers' entries, with the profile's own position where it has played the title elsewhere since. A title that
 * was only opened for a moment keeps the server's position.
 */
export const withOwnPositions = (ofServers: Entries, history: readonly HistoryItem[]): Entries =>
  ofServers.map((entry) => {
    const rows = history.filter(({ imdbId }) => imdbId === entry.imdbId);
    const own = rows.find((row) => historyItemKey(row) === historyItemKey(entry) && isStartedHistoryItem(row));
    const playedAt = parseTime(entry.watchedAt);
    const isLater = own && playedAt && (parseTime(own.watchedAt) ?? 0) > playedAt;
    const begun = isLater && !entry.isNextUp && resumableRow(own);
    if (!begun) return entry;
    const { progress, duration, currentTime, watchedAt } = begun;
    return { ...entry, progress, duration, currentTime, watchedAt };
  });
