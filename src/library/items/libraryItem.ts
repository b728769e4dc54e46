import type { SeriesMark } from '../episodes/wholeSeriesMark';

/**
 * A title of a profile's library. A library holds at most one row for each id. Unknown fields are kept, and sent to the
 * backend.
 */
export interface LibraryItem {
  /** Usually an IMDb id. */
  imdbId: string;
  /** "movie" or "series"; a row of any other type stays on the device. */
  type: string;
  title: string;
  year?: number | undefined;
  /** Minutes. */
  runtime?: number | undefined;
  poster?: string | null | undefined;
  backdrop?: string | null | undefined;
  /** The public rating, 0 to 10. */
  rating?: number | undefined;
  genres?: string[] | undefined;
  /** ISO, like all times here: when the row was first created, on any device. */
  addedAt: string;
  updatedAt?: string | undefined;
  /** False for a title that is stored only for other fields, such as `isFavorite` or `notes`. */
  isInLibrary?: boolean | undefined;
  savedAt?: string | null | undefined;
  watchlist?: boolean | undefined;
  watchlistedAt?: string | null | undefined;
  isFavorite?: boolean | undefined;
  /** Set only by the backend. */
  favoritedAt?: string | undefined;
  watched?: boolean | undefined;
  watchedAt?: string | undefined;
  /** Set if the whole series was marked as watched. Not all backends store it. */
  seriesMark?: SeriesMark | undefined;
  /** 1 to 10. */
  userRating?: number | null | undefined;
  notes?: string | null | undefined;
  tags?: string[] | null | undefined;
}
