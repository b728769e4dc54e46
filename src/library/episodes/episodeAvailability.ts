import type { AddonVideo } from '#/addons/addonTypes';
import { parseNumber } from '#/core/values/numbers';
import { announcedTime, dayOfRelease, localDayKey, parseTime } from '#/core/values/times';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { isLaterEpisode, isStartedHistoryItem } from '../history/historyProgressRules';
import { isWatchedRow } from '../history/watchedRule';
import { isWhole } from './episodeIdMapping';

interface EpisodeRelease {
  season: number;
  episode: number;
  title?: string;
  releaseDate: Date;
  /** The user's local date of the release, as that date's midnight in UTC, in epoch milliseconds. */
  day: number;
}

/** New and upcoming episodes of a series. */
export interface EpisodeAvailabilitySummary {
  /** Unwatched episodes released since the series was last watched or, if it never was, saved to the library. */
  newEpisodeCount: number;
  /** Whether the last of the new episodes was released in the past 30 days. */
  isRecent: boolean;
  /** The first released episode after the last one watched. */
  nextEpisode?: EpisodeRelease;
  /** Set if the new episodes begin with a new season. */
  newSeasonNumber?: number;
  /** The next episode that is released within 60 days and wasn't started early. */
  nextUpcomingEpisode?: EpisodeRelease;
  /** Keys of history rows whose episodes the series no longer has. They don't count as progress. */
  goneEpisodes?: ReadonlySet<string>;
}

export type EpisodeSignal =
  | { kind: 'none' }
  | { kind: 'new-episodes'; count: number; recent: boolean; label: string }
  | { kind: 'new-season'; season: number; count: number; label: string }
  | { kind: 'upcoming'; date: Date; label: string };

const COUNT_DISPLAY_CAP = 99;
const RECENT_DAYS = 30;
const UPCOMING_DAYS = 60;
const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;
const WEEK_MS = 7 * DAY_MS;
const SEASON = 10_000;
const NO_SIGNAL: EpisodeSignal = { kind: 'none' };

const episodeNumberOf = ({ episodeNumber, episode }: AddonVideo) => episodeNumber ?? episode;

/** Midnight UTC of a day. Days in UTC are equally long, so differences can be counted in days. */
const dayAt = (day: string): number => Date.parse(day);

/** A parsed episode with a release date. */
interface DatedEpisode {
  season: number;
  episode: number;
  title?: string;
  /** Orders episodes across seasons. */
  position: number;
  releasedAt: number;
  day: number;
}

/** `zone` is part of the cache, since an episode's day depends on the time zone. */
const datedLists = new WeakMap<readonly AddonVideo[], { zone: number; list: DatedEpisode[] }>();

/**
 * Parses and sorts the episodes with a release date. Those without a season come last, and never count as new. Omits
 * episodes such as 2.5, which the backend can't store as watched.
 */
function datedEpisodes(videos: readonly AddonVideo[]): DatedEpisode[] {
  const zone = new Date().getTimezoneOffset();
  const cached = datedLists.get(videos);
  if (cached?.zone === zone) return cached.list;
  const list: DatedEpisode[] = [];
  const timesOfWeek = new Set(videos.map(({ released }) => (parseTime(released) ?? 0) % WEEK_MS));
  // Midnight UTC is a real time if other episodes came out an hour earlier or later in the week: 8 pm in New York is
  // 00:00 UTC in summer, and 01:00 UTC in winter.
  const isRealTime = (at: number) => [HOUR_MS, -HOUR_MS].some((shift) => timesOfWeek.has((at + shift) % WEEK_MS));
  for (const video of videos) {
    const episode = episodeNumberOf(video);
    const at = parseTime(video.released);
    const releasedAt = at !== undefined && isRealTime(at) ? at : announcedTime(video.released);
    if (!isWhole(episode, 0) || releasedAt === undefined) continue;
    const season = parseNumber(video.season);
    const position = season === undefined ? Number.MAX_SAFE_INTEGER : season * SEASON + episode;
    const day = dayAt(dayOfRelease(video.released, releasedAt));
    list.push({ season: season ?? 0, episode, title: video.title, position, releasedAt, day });
  }
  list.sort((a, b) => a.position - b.position);
  datedLists.set(videos, { zone, list });
  return list;
}

/** Whether an episode came out between `since` and `now`. */
export const hasReleaseSince = (videos: readonly AddonVideo[], since: number, now: number): boolean =>
  datedEpisodes(videos).some(({ releasedAt }) => releasedAt > since && releasedAt <= now);

/**
 * The time from which episodes count as new: when the series was last watched or, if it never was, saved. A time more
 * than a day ahead comes from a wrong clock. It counts as a month ago, so that recent episodes are new.
 */
function anchorFor(rows: readonly HistoryItem[], now: number, libraryAddedAt?: string): number | undefined {
  const timeOf = (text: unknown) => {
    const at = parseTime(text);
    return at !== undefined && at > now + DAY_MS ? now - RECENT_DAYS * DAY_MS : at;
  };
  return Math.max(0, ...rows.map(({ watchedAt }) => timeOf(watchedAt) ?? 0)) || timeOf(libraryAddedAt);
}

const positionOf = ({ season, episode }: HistoryItem) => Number(season) * SEASON + Number(episode);

const numberedLists = new WeakMap<readonly AddonVideo[], ReadonlySet<number>>();

/** The positions of all numbered episodes, also of those without a release date. */
function positionsIn(videos: readonly AddonVideo[]): ReadonlySet<number> {
  const positions =
    numberedLists.get(videos) ??
    new Set(videos.map((video) => (parseNumber(video.season) ?? Number.NaN) * SEASON + (episodeNumberOf(video) ?? 0)));
  numberedLists.set(videos, positions);
  return positions;
}

/**
 * Keys of history rows whose episodes were renumbered, for example because the catalogue merged two seasons. A row
 * counts as renumbered if `videos` lacks its episode, and the row is older than that of the farthest listed episode, or
 * both are watched.
 *
 * Other unlisted episodes may just be too new to be listed: the one right after the last listed episode, and those that
 * were watched after the farthest listed one was left unfinished. If no listed episode was started, no row counts: the
 * history then has the numbers of another catalogue.
 */
function goneEpisodes(videos: readonly AddonVideo[], rows: readonly HistoryItem[]): ReadonlySet<string> {
  const positions = positionsIn(videos);
  const numbered = rows.filter(
    ({ season, episode }) => parseNumber(season) !== undefined && parseNumber(episode) !== undefined,
  );
  const unlisted = numbered.filter((row) => !positions.has(positionOf(row)));
  if (unlisted.length === 0) return new Set();
  const listed = numbered.filter((row) => positions.has(positionOf(row)) && isStartedHistoryItem(row));
  if (listed.length === 0) return new Set();
  const farthest = listed.reduce((held, row) => (isLaterEpisode(row, held) ? row : held));
  const wentOnAt = parseTime(farthest.watchedAt) ?? 0;
  const tooNew = Math.max(...[...positions].filter(Number.isFinite)) + 1;
  const isGone = (row: HistoryItem) =>
    positionOf(row) !== tooNew &&
    (wentOnAt > (parseTime(row.watchedAt) ?? 0) || (isWatchedRow(row) && isWatchedRow(farthest)));
  return new Set(unlisted.filter(isGone).map(historyItemKey));
}

/** Finds new and upcoming episodes. Only those after the last one watched can be new: skipped ones aren't offered. */
export function buildEpisodeAvailabilitySummary(
  imdbId: string,
  videos: readonly AddonVideo[],
  history: readonly HistoryItem[],
  { now = new Date(), libraryAddedAt }: { now?: Date; libraryAddedAt?: string } = {},
): EpisodeAvailabilitySummary {
  const at = now.getTime();
  const rows = history.filter((row) => row.imdbId === imdbId);
  const watched = new Set<number>();
  const gone = goneEpisodes(videos, rows);
  let lastWatched = -1;
  for (const row of rows) {
    const season = parseNumber(row.season);
    const episode = parseNumber(row.episode);
    if (season === undefined || episode === undefined || !isWatchedRow(row)) continue;
    watched.add(season * SEASON + episode);
    if (!isWhole(season, 1) || !isWhole(episode, 1) || gone.has(historyItemKey(row))) continue;
    lastWatched = Math.max(lastWatched, season * SEASON + episode);
  }

  const episodes = datedEpisodes(videos);
  const unwatched = episodes.filter(
    ({ season, releasedAt, position }) =>
      season > 0 && releasedAt <= at && position > lastWatched && !watched.has(position),
  );
  const anchor = anchorFor(rows, at, libraryAddedAt);
  const anchorDay = anchor === undefined ? Number.POSITIVE_INFINITY : dayAt(localDayKey(new Date(anchor)));
  const fresh = unwatched.filter(({ day }) => day >= anchorDay);
  const first = fresh[0];
  const last = fresh.at(-1);
  const opensSeason = first?.episode === 1 && lastWatched >= 0 && first.season > Math.floor(lastWatched / SEASON);

  const today = dayAt(localDayKey(now));
  // An episode can be played some hours before it is announced as out.
  const started = new Set(rows.filter(isStartedHistoryItem).map(positionOf));
  const upcoming = episodes.find(
    ({ releasedAt, day, position }) =>
      releasedAt > at && day <= today + UPCOMING_DAYS * DAY_MS && !started.has(position),
  );
  const releaseOf = (found: DatedEpisode | undefined): EpisodeRelease | undefined =>
    found && { ...found, releaseDate: new Date(found.releasedAt) };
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

/** The badge on a series' card. */
export function episodeSignal(
  summary: EpisodeAvailabilitySummary | null | undefined,
  now = new Date(),
  /** For cards that show the next episode, which already tells that a season has begun. */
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
