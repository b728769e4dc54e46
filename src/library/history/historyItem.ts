/** How a save came about. All but "autosave" are the user's doing, and their position is exact. */
export type HistoryUpdateSource = 'autosave' | 'seek' | 'pause' | 'exit';

/**
 * A film or an episode as someone left it. A film's row has no season and no episode. Stored rows may hold numbers as
 * text: read them through the progress rules.
 */
export interface HistoryItem {
  imdbId: string;
  type?: 'movie' | 'series' | undefined;
  season?: number | undefined;
  episode?: number | undefined;
  /** Percent; 100 for what was marked as watched. */
  progress?: number | undefined;
  /** Seconds. */
  duration?: number | undefined;
  /** Seconds. Where to go on; in something watched before and begun again it lies before the watched position. */
  currentTime?: number | undefined;
  /** ISO: the last save. */
  watchedAt: string;
  title?: string | null | undefined;
  episodeTitle?: string | null | undefined;
  poster?: string | null | undefined;
  /** The episode after this one: null for none, absent while nobody knows. */
  nextEp?: number | null | undefined;
  nextSeas?: number | null | undefined;
  isSeriesFinale?: boolean | undefined;
  subtitleId?: string | undefined;
  /** Seconds. */
  subtitleOffset?: number | undefined;
  audioTrackId?: string | undefined;
  preferredEngine?: 'exo' | 'mpv' | undefined;
  /** Marked as watched without any playing. What was really seen elsewhere says more than that. */
  isMark?: boolean | undefined;
  /** What the mark covers: where it was left, and comes back to. */
  placeBefore?: HistoryItem | undefined;
  /** The episode as an anime catalogue numbers it, as "namespace:id:episode". */
  animeRef?: string | undefined;

  /** What was played, for going on with the same source. These never leave the device. */
  streamUrl?: string | undefined;
  torrentInfoHash?: string | undefined;
  torrentFileIdx?: number | undefined;
  torrentTitle?: string | undefined;
  torrentQuality?: string | undefined;
  torrentProvider?: string | undefined;
  infoHash?: string | undefined;
  fileIdx?: number | undefined;
  streamTitle?: string | undefined;

  /** Only the account sets these: the position and length it judges by, its last change, and the tracker it came from. */
  progressSeconds?: number | undefined;
  durationSeconds?: number | undefined;
  updatedAt?: string | undefined;
  externalSource?: string | undefined;
}

/** Tells a profile's rows apart. A film's ends in two colons. */
export const historyItemKey = ({ imdbId, season, episode }: Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;
