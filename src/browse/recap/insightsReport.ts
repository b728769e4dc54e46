import { isRecord, recordsIn } from '#/core/values/records';
import type { InsightsRange } from '../backendQueries';

export interface PausedShow {
  imdbId: string;
  title: string;
  poster?: string | null;
  nextSeason: number;
  nextEpisode: number;
  daysAgo: number;
}

export interface DayActivity {
  /** YYYY-MM-DD, in the user's time zone. */
  date: string;
  seconds: number;
}

export interface RhythmPeak {
  /** 0 is Monday. */
  weekday: number;
  /** A block of three hours, 0 to 7. */
  block: number;
}

export interface DeviceTime {
  kind: string;
  seconds: number;
}

export interface TopTitle {
  imdbId?: string | null;
  type: string;
  title: string;
  poster?: string | null;
  seconds: number;
}

export interface LongestSession {
  seconds: number;
  title?: string | null;
}

export interface GenreTime {
  genre: string;
  seconds: number;
}

/** What a profile watched in this month or year. The lists are in display order. */
export interface InsightsReport {
  range: InsightsRange;
  windowDays: number;
  totalActiveSeconds: number;
  previousTotalActiveSeconds: number;
  completedEpisodes: number;
  completedMovies: number;
  activeDays: number;
  currentStreakDays: number;
  pausedShows: readonly PausedShow[];
  /** Every day of the window, with today last. */
  dailyActivity: readonly DayActivity[];
  /** Seconds by weekday and block. */
  rhythm: readonly (readonly number[])[];
  rhythmPeak?: RhythmPeak | null;
  devices: readonly DeviceTime[];
  topTitles: readonly TopTitle[];
  longestSession?: LongestSession | null;
  topGenres: readonly GenreTime[];
}

const LISTS = ['pausedShows', 'dailyActivity', 'devices', 'topTitles', 'topGenres'] as const;

/** Adds defaults for fields that the backend may omit. */
export function readInsightsReport(data: unknown): InsightsReport | null {
  if (!isRecord(data)) return null;
  return {
    ...data,
    ...Object.fromEntries(LISTS.map((name) => [name, recordsIn(data[name])])),
    windowDays: data.windowDays ?? (data.range === 'year' ? 365 : 30),
    previousTotalActiveSeconds: data.previousTotalActiveSeconds ?? 0,
    rhythm: Array.isArray(data.rhythm) ? data.rhythm.filter(Array.isArray) : [],
  } as unknown as InsightsReport;
}
