import type { AddonVideo } from '#/addons/addonTypes';
import { numberOf } from '#/core/values/numbers';
import { dayOfRelease, localDayKey, timeOf } from '#/core/values/times';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { isFartherEpisode, isStartedHistoryItem } from '../history/historyProgressRules';
import { isWatchedRow } from '../history/watchedRule';

/** An episode whose day is known. */
interface EpisodeRelease {
  season: number;
  episode: number;
  releaseDate: Date;
  /** The day that the calendar names, too. */
  day: number;
}

/** What has happened in a series since someone last watched it. */
export interface EpisodeAvailabilitySummary {
  /** Out since that day, and not watched. */
  newEpisodeCount: number;
  /** The last of them came within 30 days. */
  isRecent: boolean;
  /** Where to go on: after the last episode watched, and out already. */
  nextEpisode?: EpisodeRelease | undefined;
  /** The new episodes begin with this season. */
  newSeasonNumber?: number | undefined;
  /** Due within 60 days. */
  nextUpcomingEpisode?: EpisodeRelease | undefined;
  /** Episodes of the history, by their keys, that the series no longer has: they tell nothing of where its viewer is. */
  goneEpisodes?: ReadonlySet<string> | undefined;
}

export type EpisodeSignal =
  | { kind: 'none' }
  | { kind: 'new-episodes'; count: number; recent: boolean; label: string }
  | { kind: 'new-season'; season: number; count: number; label: string }
  | { kind: 'upcoming'; date: Date; label: string };

const COUNT_DISPLAY_CAP = 99;
const RECENT_DAYS = 30;
const UPCOMING_DAYS = 60;
const DAY_MS = 24 * 60 * 60 * 1000;
const SEASON = 10_000;
const NO_SIGNAL: EpisodeSignal = { kind: 'none' };

function parseEpisodeReleaseDate(text: unknown): Date | null {
  const at = timeOf(text);
  return at === undefined ? null : new Date(at);
}

const episodeNumberOf = ({ episodeNumber, episode }: AddonVideo) => episodeNumber ?? episode;

/** A day as its midnight in UTC: so all days are equally long, and two of them compare. */
const dayAt = (day: string): number => Date.parse(day);

/** An episode in the order of the story, read once for all the times that it is looked at. */
interface Placed {
  season: number;
  episode: number;
  /** Of the whole story, so that episodes of different seasons compare. */
  position: number;
  releasedAt: number;
  day: number;
}

/** An episode's day is another one in another time zone. */
const placedLists = new WeakMap<readonly AddonVideo[], { zone: number; list: Placed[] }>();

/** An episode of no season is neither out nor next; it stands last. */
function placed(videos: readonly AddonVideo[]): Placed[] {
  const zone = new Date().getTimezoneOffset();
  const cached = placedLists.get(videos);
  if (cached?.zone === zone) return cached.list;
  const list: Placed[] = [];
  for (const video of videos) {
    const episode = episodeNumberOf(video);
    const releasedAt = timeOf(video.released);
    if (episode === undefined || releasedAt === undefined) continue;
    const season = numberOf(video.season);
    const position = season === undefined ? Number.MAX_SAFE_INTEGER : season * SEASON + episode;
    const day = dayAt(dayOfRelease(video.released, releasedAt));
    list.push({ season: season ?? 0, episode, position, releasedAt, day });
  }
  list.sort((a, b) => a.position - b.position);
  placedLists.set(videos, { zone, list });
  return list;
}

/** Since when episodes count as new: the last time the series was watched, else when it was saved. */
function anchorFor(imdbId: string, history: readonly HistoryItem[], libraryAddedAt?: string): Date | null {
  const times = history.filter((row) => row.imdbId === imdbId).map(({ watchedAt }) => timeOf(watchedAt) ?? 0);
  const watchedAt = Math.max(0, ...times);
  return watchedAt > 0 ? new Date(watchedAt) : parseEpisodeReleaseDate(libraryAddedAt);
}

const numberedLists = new WeakMap<readonly AddonVideo[], ReadonlySet<number>>();

/** Every episode of a list that has numbers, also one whose day nobody knows. */
function positionsIn(videos: readonly AddonVideo[]): ReadonlySet<number> {
  const positions =
    numberedLists.get(videos) ??
    new Set(videos.map((video) => (numberOf(video.season) ?? Number.NaN) * SEASON + (episodeNumberOf(video) ?? 0)));
  numberedLists.set(videos, positions);
  return positions;
}

/**
 * Episodes that were numbered anew, as when a season became part of the one before: those missing from the list that were
 * watched, or whose viewer has gone on in the list since. The one after the last is only too new for it. Where nothing
 * that was started is on the list, somebody else numbers the series.
 */
function goneEpisodes(videos: readonly AddonVideo[], rows: readonly HistoryItem[]): ReadonlySet<string> {
  const positions = positionsIn(videos);
  const positionOf = ({ season, episode }: HistoryItem) => Number(season) * SEASON + Number(episode);
  const numbered = rows.filter(
    ({ season, episode }) => numberOf(season) !== undefined && numberOf(episode) !== undefined,
  );
  const unlisted = numbered.filter((row) => !positions.has(positionOf(row)));
  if (unlisted.length === 0) return new Set();
  const listed = numbered.filter((row) => positions.has(positionOf(row)) && isStartedHistoryItem(row));
  if (listed.length === 0) return new Set();
  const farthest = listed.reduce((held, row) => (isFartherEpisode(row, held) ? row : held));
  const wentOnAt = timeOf(farthest.watchedAt) ?? 0;
  const tooNew = Math.max(...[...positions].filter(Number.isFinite)) + 1;
  const isGone = (row: HistoryItem) =>
    positionOf(row) !== tooNew && (isWatchedRow(row) || wentOnAt > (timeOf(row.watchedAt) ?? 0));
  return new Set(unlisted.filter(isGone).map(historyItemKey));
}

const isCounted = (number: number | undefined): number is number => Number.isInteger(number) && number! > 0;

/** Only what comes after the last episode watched counts: whoever skipped one is not sent back to it. */
export function buildEpisodeAvailabilitySummary(
  imdbId: string,
  videos: readonly AddonVideo[],
  history: readonly HistoryItem[],
  { now = new Date(), libraryAddedAt }: { now?: Date; libraryAddedAt?: string | undefined } = {},
): EpisodeAvailabilitySummary {
  const at = now.getTime();
  const rows = history.filter((row) => row.imdbId === imdbId);
  const watched = new Set<number>();
  const gone = goneEpisodes(videos, rows);
  let lastWatched = -1;
  for (const row of rows) {
    const season = numberOf(row.season);
    const episode = numberOf(row.episode);
    if (season === undefined || episode === undefined || !isWatchedRow(row)) continue;
    watched.add(season * SEASON + episode);
    if (!isCounted(season) || !isCounted(episode) || gone.has(historyItemKey(row))) continue;
    lastWatched = Math.max(lastWatched, season * SEASON + episode);
  }

  const episodes = placed(videos);
  const unwatched = episodes.filter(
    ({ season, releasedAt, position }) =>
      season > 0 && releasedAt <= at && position > lastWatched && !watched.has(position),
  );
  const anchor = anchorFor(imdbId, rows, libraryAddedAt);
  const anchorDay = anchor ? dayAt(localDayKey(anchor)) : Number.POSITIVE_INFINITY;
  const fresh = unwatched.filter(({ day }) => day >= anchorDay);
  const first = fresh[0];
  const last = fresh.at(-1);
  const opensSeason = first?.episode === 1 && lastWatched >= 0 && first.season > Math.floor(lastWatched / SEASON);

  const today = dayAt(localDayKey(now));
  const upcoming = episodes.find(({ releasedAt, day }) => releasedAt > at && day <= today + UPCOMING_DAYS * DAY_MS);
  const releaseOf = (found: Placed | undefined): EpisodeRelease | undefined =>
    found && { season: found.season, episode: found.episode, releaseDate: new Date(found.releasedAt), day: found.day };
  return {
    newEpisodeCount: fresh.length,
    isRecent: last !== undefined && last.day >= today - RECENT_DAYS * DAY_MS,
    nextEpisode: releaseOf(unwatched[0]),
    newSeasonNumber: opensSeason ? first.season : undefined,
    nextUpcomingEpisode: releaseOf(upcoming),
    goneEpisodes: gone,
  };
}

/** "Today", "Tomorrow", "Fri", "Mar 12" */
function formatUpcomingLabel(day: number, now: Date): string {
  const days = (day - dayAt(localDayKey(now))) / DAY_MS;
  if (days <= 0) return t('Today');
  if (days === 1) return t('Tomorrow');
  const parts = days < 7 ? ({ weekday: 'short' } as const) : ({ day: 'numeric', month: 'short' } as const);
  return new Date(day).toLocaleDateString(formatLocale(), { ...parts, timeZone: 'UTC' });
}

function newEpisodes({ newEpisodeCount: count, isRecent: recent }: EpisodeAvailabilitySummary): EpisodeSignal {
  const isCapped = count > COUNT_DISPLAY_CAP;
  const several = isCapped
    ? t('{COUNT_DISPLAY_CAP}+ new', { COUNT_DISPLAY_CAP: String(COUNT_DISPLAY_CAP) })
    : t('{count} new', { count: String(count) });
  return { kind: 'new-episodes', count, recent, label: count === 1 ? t('New episode') : several };
}

/** The one thing that a series' card says. */
export function episodeSignal(
  summary: EpisodeAvailabilitySummary | null | undefined,
  now = new Date(),
  /** For cards that name the next episode anyway: a season that has just begun goes without saying. */
  { suppressSeasonLabel = false } = {},
): EpisodeSignal {
  if (!summary) return NO_SIGNAL;
  const { newSeasonNumber, newEpisodeCount: count, nextUpcomingEpisode } = summary;
  if (newSeasonNumber !== undefined) {
    if (suppressSeasonLabel) return count > 1 ? newEpisodes(summary) : NO_SIGNAL;
    const label = t('Season {newSeasonNumber}', { newSeasonNumber: String(newSeasonNumber) });
    return { kind: 'new-season', season: newSeasonNumber, count, label };
  }
  if (count > 0) return newEpisodes(summary);
  if (!nextUpcomingEpisode) return NO_SIGNAL;
  const { releaseDate: date, day } = nextUpcomingEpisode;
  return { kind: 'upcoming', date, label: formatUpcomingLabel(day, now) };
}
