import type { SeriesMark } from '../episodes/wholeSeriesMark';

/**
 * A title of a profile's library. A list holds at most one row for each id. Fields that are not listed here travel with
 * the row to the account and back.
 */
export interface LibraryItem {
  /** An IMDb id as a rule. */
  imdbId: string;
  /** "movie" or "series"; a row of any other type stays on the device. */
  type: string;
  title: string;
  year?: number | undefined;
  /** Minutes. */
  runtime?: number | undefined;
  poster?: string | null | undefined;
  backdrop?: string | null | undefined;
  /** The public one, 0 to 10. */
  rating?: number | undefined;
  genres?: string[] | undefined;
  /** ISO, like all times here: when the row was first made, on any device. */
  addedAt: string;
  updatedAt?: string | undefined;
  /** False for a title that is known only for its other marks. */
  isInLibrary?: boolean | undefined;
  savedAt?: string | null | undefined;
  watchlist?: boolean | undefined;
  watchlistedAt?: string | null | undefined;
  isFavorite?: boolean | undefined;
  /** Written by the account alone, like `watchedAt`. */
  favoritedAt?: string | undefined;
  watched?: boolean | undefined;
  watchedAt?: string | undefined;
  /** Of a series that was marked as a whole. Not every account keeps it. */
  seriesMark?: SeriesMark | undefined;
  /** 1 to 10. */
  userRating?: number | null | undefined;
  notes?: string | null | undefined;
  tags?: string[] | null | undefined;
}
