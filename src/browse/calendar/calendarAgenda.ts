import { parseReleaseDate } from '#/core/values/times';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import { episodeKeyFor, type VideoNumbers } from '#/library/episodes/episodeIdMapping';

// Days are strings of the form YYYY-MM-DD, which sort chronologically.

interface AgendaVideo extends Omit<VideoNumbers, 'season' | 'episode'> {
  season?: unknown;
  episode?: unknown;
  title?: string | null;
  name?: string | null;
  released?: unknown;
}

export interface AgendaSeries {
  id: string;
  name: string;
  poster?: string | null;
  videos?: readonly AgendaVideo[] | null;
}

/** The episodes of one season of a series that come out on one day. */
export interface AgendaRow {
  key: string;
  seriesId: string;
  name: string;
  poster: AgendaSeries['poster'];
  day: string;
  season: number;
  episodes: number[];
  episodeText: string;
  /** The episode's title, if there is only one. */
  title: string | undefined;
  label: string | null;
  /** The earliest air time, in epoch milliseconds. */
  timeMs: number | null;
  watched: boolean;
}

export interface AgendaDay {
  day: string;
  rows: AgendaRow[];
}

export type AgendaWindow = 'upcoming' | 'recent';
export type Agenda = Record<AgendaWindow, AgendaDay[]>;

const UPCOMING_DAYS = 60;
const RECENT_DAYS = 30;
const AGENDA_CACHE_PAST_DAYS = 90;
const DAY_MS = 86_400_000;

export const addDays = (day: string, days: number): string =>
  new Date(Date.parse(day) + days * DAY_MS).toISOString().slice(0, 10);

/** A `Date` within the day, for formatting it. Noon, since midnight may not exist when daylight saving time begins. */
export const noonOf = (day: string): Date => new Date(`${day}T12:00:00`);

function formatEpisodes(seasonNumber: number, episodes: readonly number[]): string {
  const season = String(seasonNumber);
  const [first = 0] = episodes;
  const value = String(first);
  if (episodes.length === 1) return t('S{season} E{value}', { season, value });
  const isRun = episodes.every((episode, index) => episode === first + index);
  if (isRun) return t('S{season} E{value}-E{value2}', { season, value, value2: String(episodes.at(-1)) });
  return t('S{season} {map}', { season, map: episodes.map((episode) => `E${episode}`).join(', ') });
}

const PLACEHOLDER_TITLE = /^(?:tb[adc]|to be announced|to be determined|episode\s*#?\s*\d[\d.]*)\.?$/i;

function realTitleOf({ title, name }: AgendaVideo): string | undefined {
  const text = (title || name || '').trim();
  return text && !PLACEHOLDER_TITLE.test(text) ? text : undefined;
}

function episodeLabel(season: number, episode: number, ofSeason: ReadonlySet<number>): string | null {
  if (season <= 0) return null;
  if (episode === 1) return season === 1 ? t('Series premiere') : t('Season premiere');
  return ofSeason.size > 1 && episode === Math.max(...ofSeason) ? t('Season finale') : null;
}

type Numbered = AgendaVideo & { season: number; episode: number };

const videosOf = ({ videos }: AgendaSeries): readonly AgendaVideo[] => (Array.isArray(videos) ? videos : []);
const isNumbered = (video: AgendaVideo): video is Numbered =>
  Number.isFinite(video?.season) && Number.isFinite(video.episode);

/** Expects IMDb's numbers, as in the history. An add-on may show others, or list the episode under another series. */
export type IsWatched = (imdbId: string, season: number, episode: number) => boolean;

function rowsOf(series: AgendaSeries, today: string, isWatched: IsWatched): AgendaRow[] {
  const [from, until] = [addDays(today, -RECENT_DAYS), addDays(today, UPCOMING_DAYS)];
  const seasons = new Map<number, Set<number>>();
  const groups = new Map<string, { day: string; videos: Numbered[]; times: number[] }>();
  for (const video of videosOf(series).filter(isNumbered)) {
    seasons.set(video.season, (seasons.get(video.season) ?? new Set<number>()).add(video.episode));
    const release = parseReleaseDate(video.released);
    if (!release || release.day < from || release.day > until) continue;
    const key = `${series.id}|${release.day}|${video.season}`;
    const group = groups.get(key) ?? { day: release.day, videos: [], times: [] };
    group.videos.push(video);
    if (release.timeMs !== null) group.times.push(release.timeMs);
    groups.set(key, group);
  }
  return [...groups].map(([key, { day, videos, times }]) => {
    const first = videos.sort((a, b) => a.episode - b.episode)[0]!;
    const { season } = first;
    const episodes = [...new Set(videos.map(({ episode }) => episode))];
    return {
      key,
      day,
      season,
      episodes,
      seriesId: series.id,
      name: series.name,
      poster: series.poster,
      episodeText: formatEpisodes(season, episodes),
      title: episodes.length === 1 ? realTitleOf(first) : undefined,
      label: episodeLabel(season, first.episode, seasons.get(season)!),
      timeMs: times.length > 0 ? Math.min(...times) : null,
      watched:
        day < today &&
        videos
          .map((video) => episodeKeyFor(video, { titleImdbId: series.id }) ?? { ...video, imdbId: series.id })
          .every(({ imdbId, season, episode }) => isWatched(imdbId, season, episode)),
    };
  });
}

const inDayOrder = (a: AgendaRow, b: AgendaRow) =>
  Number(a.watched) - Number(b.watched) ||
  (a.timeMs ?? Number.MAX_SAFE_INTEGER) - (b.timeMs ?? Number.MAX_SAFE_INTEGER) ||
  a.name.localeCompare(b.name) ||
  a.season - b.season ||
  a.episodes[0]! - b.episodes[0]!;

/** Groups episodes by day: today and the next 60 days, soonest first, and the 30 days before, latest first. */
export function buildAgenda(
  series: readonly AgendaSeries[],
  today: string,
  isWatched: IsWatched = () => false,
): Agenda {
  const byDay = new Map<string, AgendaRow[]>();
  for (const row of series.flatMap((one) => rowsOf(one, today, isWatched))) {
    byDay.set(row.day, [...(byDay.get(row.day) ?? []), row]);
  }
  const days = [...byDay.keys()].sort().map((day) => ({ day, rows: byDay.get(day)!.sort(inDayOrder) }));
  return { upcoming: days.filter(({ day }) => day >= today), recent: days.filter(({ day }) => day < today).reverse() };
}

/**
 * Shrinks a series for the cache. Keeps only the seasons that a calendar can show, but with all their episodes, which
 * are needed to detect a finale.
 */
export function compactAgendaSeries(series: AgendaSeries, today: string): AgendaSeries {
  const from = addDays(today, -AGENDA_CACHE_PAST_DAYS);
  const all = videosOf(series).filter((video) => Number.isFinite(video?.season));
  const kept = new Set(
    all.filter(({ released }) => (parseReleaseDate(released)?.day ?? '') >= from).map(({ season }) => season),
  );
  const videos = all
    .filter(({ season }) => kept.has(season))
    .map(({ id, season, episode, title, name, released, imdb_id, imdbSeason, imdbEpisode }) => ({
      id,
      season,
      episode,
      title,
      name,
      released,
      imdb_id,
      imdbSeason,
      imdbEpisode,
    }));
  return { id: series.id, name: series.name, poster: series.poster, videos };
}

export function dayLabel(day: string, today: string, locale = formatLocale()): string {
  if (day === today) return t('Today');
  if (day === addDays(today, 1)) return t('Tomorrow');
  if (day === addDays(today, -1)) return t('Yesterday');
  const year = day.slice(0, 4) === today.slice(0, 4) ? undefined : 'numeric';
  return noonOf(day).toLocaleDateString(locale, { weekday: 'short', day: 'numeric', month: 'short', year });
}
