/** What triggered a save. All but "autosave" are user actions with an exact position. */
export type HistoryUpdateSource = 'autosave' | 'seek' | 'pause' | 'exit';

/**
 * The progress in a film or an episode. Rows of films have no season and episode. Stored rows may hold numbers as text,
 * so read them with the functions in historyProgressRules.ts.
 */
export interface HistoryItem {
  imdbId: string;
  type?: 'movie' | 'series';
  season?: number;
  episode?: number;
  /** Percent; 100 if marked as watched. */
  progress?: number;
  /** Seconds. */
  duration?: number;
  /** Seconds: the resume position. If a watched title is played again, this is the new position. */
  currentTime?: number;
  /** ISO time of the last save. */
  watchedAt: string;
  title?: string | null;
  episodeTitle?: string | null;
  poster?: string | null;
  /** The next episode: null if there is none, absent if unknown. */
  nextEp?: number | null;
  nextSeas?: number | null;
  isSeriesFinale?: boolean;
  subtitleId?: string;
  /** Seconds. */
  subtitleOffset?: number;
  audioTrackId?: string;
  preferredEngine?: 'exo' | 'mpv';
  /** Marked as watched without being played. Real progress from another device takes precedence. */
  isMark?: boolean;
  /** The progress before the mark, which returns when the mark is removed. */
  placeBefore?: HistoryItem;
  /** The episode's number in an anime catalogue, as "namespace:id:episode". */
  animeRef?: string;

  /** The last source, to resume with the same one. These fields never leave the device. */
  streamUrl?: string;
  torrentInfoHash?: string;
  torrentFileIdx?: number;
  torrentTitle?: string;
  torrentQuality?: string;
  torrentProvider?: string;
  infoHash?: string;
  fileIdx?: number;
  streamTitle?: string;

  /** Set only by the backend: position, duration, time of the last change, and the tracker that the row comes from. */
  progressSeconds?: number;
  durationSeconds?: number;
  updatedAt?: string;
  externalSource?: string;
}

/** Unique within a profile. Keys of films end in "::". */
export const historyItemKey = ({ imdbId, season, episode }: Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;
