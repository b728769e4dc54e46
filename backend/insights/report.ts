import { parseTime } from '../clock';
import type { KnownTitle } from '../metadata/titles';
import { type HistoryRow, isWatched } from '../sync/historyRow';
import type { Viewing } from './viewings';

interface ReportInput {
  range: 'month' | 'year';
  timeZone: string;
  now: number;
  viewings: readonly Viewing[];
  history: readonly HistoryRow[];
  titles: readonly KnownTitle[];
}

const DAY_MS = 86_400_000;
const MAX_LISTED = 8;
/** A longer pause ends a sitting. */
const MAX_PAUSE_MS = 15 * 60_000;
const DEVICE_KINDS = new Map([
  ['android', 'phone'],
  ['ios', 'phone'],
]);

const addDays = (day: string, days: number) => new Date(Date.parse(day) + days * DAY_MS).toISOString().slice(0, 10);
const daysBetween = (from: string, to: string) => (Date.parse(to) - Date.parse(from)) / DAY_MS;
const total = (parts: readonly { seconds: number }[]) => parts.reduce((sum, { seconds }) => sum + seconds, 0);

/** Returns a function that gives the local time, its day and its hour. The Swedish format is "2026-01-05 20:00". */
function localTimes(timeZone: string) {
  const format = new Intl.DateTimeFormat('sv', { timeZone, dateStyle: 'short', timeStyle: 'short' });
  return (at: number) => {
    const time = format.format(at);
    return { time, day: time.slice(0, 10), hour: Number(time.slice(11, 13)) };
  };
}

/** Total seconds per key, highest first. */
function ranked<Part extends { seconds: number }, Key>(
  parts: readonly Part[],
  keysOf: (part: Part) => readonly Key[],
): [Key, number][] {
  const sums = new Map<Key, number>();
  for (const part of parts) for (const key of keysOf(part)) sums.set(key, (sums.get(key) ?? 0) + part.seconds);
  return [...sums].sort(([, a], [, b]) => b - a);
}

/** The episode to continue with: the one in `row`, or the next released one if that was watched. */
function nextOf(row: HistoryRow, title: KnownTitle | undefined, now: number) {
  const { season = 0, episode = 0, nextSeas, nextEp } = row;
  if (!isWatched(row)) return { season, episode };
  if (!title) return typeof nextEp === 'number' ? { season: Number(nextSeas ?? season), episode: nextEp } : undefined;
  return title.episodes.find(
    (one) => (one.season - season || one.episode - episode) > 0 && Date.parse(one.released) <= now,
  );
}

function pausedShows({ history, titles, now }: ReportInput, daysAgo: (at: number) => number) {
  const episodes = history.filter(({ type }) => type === 'series');
  const latestFirst = episodes.toSorted((a, b) => (parseTime(b.watchedAt) ?? 0) - (parseTime(a.watchedAt) ?? 0));
  const rowsByTitle = new Map<string, HistoryRow[]>();
  for (const row of latestFirst) {
    const rows = rowsByTitle.get(row.imdbId);
    if (rows) rows.push(row);
    else rowsByTitle.set(row.imdbId, [row]);
  }
  return [...rowsByTitle]
    .flatMap(([imdbId, rows]) => {
      const farthest = rows.toSorted(
        (a, b) => (b.season ?? 0) - (a.season ?? 0) || (b.episode ?? 0) - (a.episode ?? 0),
      )[0]!;
      const listedTitle = titles.find(({ id }) => id === imdbId);
      const next = nextOf(farthest, listedTitle, now);
      const title = farthest.title ?? listedTitle?.name;
      if (!next || !title) return [];
      const at = parseTime(rows[0]?.watchedAt) ?? now;
      return {
        imdbId,
        title,
        poster: farthest.poster,
        nextSeason: next.season,
        nextEpisode: next.episode,
        daysAgo: daysAgo(at),
      };
    })
    .slice(0, MAX_LISTED);
}

/** The longest time that one title was watched without a long pause. Episodes in a row count together. */
function longestSitting(parts: readonly { viewing: Viewing; startedAt: number; seconds: number }[]) {
  let longest: { title: string; seconds: number } | null = null;
  /** The last sitting of each title so far. */
  const latest = new Map<string, { seconds: number; endedAt: number }>();
  for (const { viewing, startedAt, seconds } of parts.toSorted((a, b) => a.startedAt - b.startedAt)) {
    const { mediaId, title } = viewing;
    const last = latest.get(mediaId);
    const before = last && startedAt - last.endedAt <= MAX_PAUSE_MS ? last : { seconds: 0, endedAt: startedAt };
    // Devices that play at the same time don't make a sitting longer.
    const endedAt = Math.max(before.endedAt, startedAt + seconds * 1000);
    const sitting = { seconds: before.seconds + (endedAt - Math.max(before.endedAt, startedAt)) / 1000, endedAt };
    latest.set(mediaId, sitting);
    if (sitting.seconds > (longest?.seconds ?? 0)) longest = { title, seconds: sitting.seconds };
  }
  return longest;
}

/**
 * Anime catalogues list a series, or each of its seasons, under their own id and name. Those viewings get the id and
 * name of the series if the history has one of their episodes.
 */
function viewingsBySeries({ viewings, history }: ReportInput): Viewing[] {
  const rows = new Map(history.map((row) => [String(row.animeRef ?? '').replace(/:\d+$/, ''), row]));
  return viewings.map((viewing) => {
    const row = rows.get(viewing.mediaId);
    return row ? { ...viewing, mediaId: row.imdbId, title: row.title ?? viewing.title } : viewing;
  });
}

/**
 * Statistics of the current month or year so far, with the watch time of the previous one up to the same day and time
 * for comparison. Titles that were only marked as watched add no watch time.
 */
export function insightsReport(input: ReportInput) {
  const { range, now, history, titles } = input;
  const viewings = viewingsBySeries(input);
  const localTime = localTimes(input.timeZone);
  const { time: localNow, day: today } = localTime(now);
  /** Such as "2026" or "2026-03". */
  const period = today.slice(0, range === 'year' ? 4 : 7);
  const first = range === 'year' ? `${period}-01-01` : `${period}-01`;
  const previousPeriod = addDays(first, -1).slice(0, period.length);
  // On 31 March, this is 31 February, which sorts after the rest of February.
  const previousNow = previousPeriod + localNow.slice(period.length);
  const isInWindow = (day: string) => day >= first && day <= today;

  const all = viewings.flatMap((viewing) =>
    viewing.checkpoints.map(({ startedAt, activeSeconds }) => ({
      viewing,
      startedAt,
      seconds: activeSeconds,
      ...localTime(startedAt),
    })),
  );
  const parts = all.filter(({ day }) => isInWindow(day));
  const byDay = new Map(ranked(all, ({ day }) => [day]));
  const dailyActivity = Array.from({ length: daysBetween(first, today) + 1 }, (_, index) => {
    const date = addDays(first, index);
    return { date, seconds: byDay.get(date) ?? 0 };
  });

  // If nothing was watched today, the streak is counted up to yesterday, since the day isn't over yet.
  const streakEnd = byDay.has(today) ? today : addDays(today, -1);
  let currentStreakDays = 0;
  while (byDay.has(addDays(streakEnd, -currentStreakDays))) currentStreakDays += 1;

  const blocks = new Map(
    ranked(parts, ({ day, hour }) => [((new Date(day).getUTCDay() + 6) % 7) * 8 + Math.floor(hour / 3)]),
  );
  const [peak] = blocks.keys();
  // Titles that were only marked as watched are left out, since nobody knows when they were watched.
  const finished = history.filter(
    (row) => isWatched(row) && !row.isMark && isInWindow(localTime(parseTime(row.watchedAt) ?? 0).day),
  );
  const genres = new Map(titles.map((title) => [title.id, title.genres]));

  return {
    range,
    dailyActivity,
    currentStreakDays,
    windowDays: dailyActivity.length,
    totalActiveSeconds: total(parts),
    previousTotalActiveSeconds: total(all.filter(({ time }) => time.startsWith(previousPeriod) && time < previousNow)),
    completedEpisodes: finished.filter(({ type }) => type === 'series').length,
    completedMovies: finished.filter(({ type }) => type === 'movie').length,
    activeDays: dailyActivity.filter(({ seconds }) => seconds > 0).length,
    pausedShows: pausedShows(input, (at) => daysBetween(localTime(at).day, today)),
    rhythm: Array.from({ length: 7 }, (_, weekday) =>
      Array.from({ length: 8 }, (_, block) => blocks.get(weekday * 8 + block) ?? 0),
    ),
    rhythmPeak: peak === undefined ? null : { weekday: Math.floor(peak / 8), block: peak % 8 },
    devices: ranked(parts, ({ viewing: { platform } }) => [DEVICE_KINDS.get(platform) ?? platform]).map(
      ([kind, seconds]) => ({ kind, seconds }),
    ),
    topTitles: ranked(parts, ({ viewing }) => [viewing.mediaId])
      .slice(0, MAX_LISTED)
      .map(([imdbId, seconds]) => {
        const { mediaType: type, title } = viewings.find(({ mediaId }) => mediaId === imdbId)!;
        return { imdbId, type, title, seconds, poster: history.find((row) => row.imdbId === imdbId)?.poster ?? null };
      }),
    longestSession: longestSitting(parts),
    topGenres: ranked(parts, ({ viewing }) => genres.get(viewing.mediaId) ?? [])
      .slice(0, MAX_LISTED)
      .map(([genre, seconds]) => ({ genre, seconds })),
  };
}
