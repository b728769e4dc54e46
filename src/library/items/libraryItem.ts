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
  year?: number;
  /** Minutes. */
  runtime?: number;
  poster?: string | null;
  backdrop?: string | null;
  /** The public rating, 0 to 10. */
  rating?: number;
  genres?: string[];
  /** ISO, like all times here: when the row was first created, on any device. */
  addedAt: string;
  updatedAt?: string;
  /** False for a title that is stored only for other fields, such as `isFavorite` or `notes`. */
  isInLibrary?: boolean;
  savedAt?: string | null;
  watchlist?: boolean;
  watchlistedAt?: string | null;
  isFavorite?: boolean;
  /** Set only by the backend. */
  favoritedAt?: string;
  watched?: boolean;
  watchedAt?: string;
  /** Set if the user marked the whole series as watched, not if the player did. Not all backends store it. */
  seriesMark?: SeriesMark;
  /** 1 to 10. */
  userRating?: number | null;
  notes?: string | null;
  tags?: string[] | null;
}
