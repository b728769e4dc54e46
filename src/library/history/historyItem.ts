/** What triggered a save. All but "autosave" are user actions with an exact position. */
export type HistoryUpdateSource = 'autosave' | 'seek' | 'pause' | 'exit';

/**
 * The progress in a film or an episode. Rows of films have no season and episode. Stored rows may hold numbers as text,
 * so read them with the functions in historyProgressRules.ts.
 */
export interface HistoryItem {
  imdbId: string;
  type?: 'movie' | 'series' | undefined;
  season?: number | undefined;
  episode?: number | undefined;
  /** Percent; 100 if marked as watched. */
  progress?: number | undefined;
  /** Seconds. */
  duration?: number | undefined;
  /** Seconds: the resume position. If a watched title is played again, this is the new position. */
  currentTime?: number | undefined;
  /** ISO time of the last save. */
  watchedAt: string;
  title?: string | null | undefined;
  episodeTitle?: string | null | undefined;
  poster?: string | null | undefined;
  /** The next episode: null if there is none, absent if unknown. */
  nextEp?: number | null | undefined;
  nextSeas?: number | null | undefined;
  isSeriesFinale?: boolean | undefined;
  subtitleId?: string | undefined;
  /** Seconds. */
  subtitleOffset?: number | undefined;
  audioTrackId?: string | undefined;
  preferredEngine?: 'exo' | 'mpv' | undefined;
  /** Marked as watched without being played. Real progress from another device takes precedence. */
  isMark?: boolean | undefined;
  /** The progress before the mark, which returns when the mark is removed. */
  placeBefore?: HistoryItem | undefined;
  /** The episode's number in an anime catalogue, as "namespace:id:episode". */
  animeRef?: string | undefined;

  /** The last source, to resume with the same one. These fields never leave the device. */
  streamUrl?: string | undefined;
  torrentInfoHash?: string | undefined;
  torrentFileIdx?: number | undefined;
  torrentTitle?: string | undefined;
  torrentQuality?: string | undefined;
  torrentProvider?: string | undefined;
  infoHash?: string | undefined;
  fileIdx?: number | undefined;
  streamTitle?: string | undefined;

  /** Set only by the backend: position, duration, time of the last change, and the tracker that the row comes from. */
  progressSeconds?: number | undefined;
  durationSeconds?: number | undefined;
  updatedAt?: string | undefined;
  externalSource?: string | undefined;
}

/** Unique within a profile. Keys of films end in "::". */
export const historyItemKey = ({ imdbId, season, episode }: Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;
