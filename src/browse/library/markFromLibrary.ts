import { seriesEpisodesToMark } from '#/library/episodes/seriesMarks';
import { historyItemKey } from '#/library/history/historyItem';
import { idsOfIndex } from '#/library/history/watchedIndexRules';
import type { LibraryItem } from '#/library/items/libraryItem';
import type { LibraryState } from '#/library/store/libraryStore';

type Episodes = Parameters<typeof seriesEpisodesToMark>[2];

interface SeriesMarkServices {
  library(): LibraryState;
  profileId(): string | undefined;
  knownEpisodes(imdbId: string): Episodes;
  /** Rejects if no add-on could be reached. */
  loadEpisodes(imdbId: string): Promise<Episodes>;
}

/**
 * The series' episodes that are in the history or marked as watched. Marking a series as unwatched needs no others, so
 * it works without add-ons.
 */
function seenEpisodes(imdbId: string, { history, watchedIndex }: LibraryState): Episodes {
  const rows = [...idsOfIndex(watchedIndex), ...history].filter((row) => row.imdbId === imdbId);
  const episodes = rows.map(({ season, episode }) => ({ season: season ?? undefined, episode: episode ?? undefined }));
  return [...new Map(episodes.map((row) => [historyItemKey({ imdbId, ...row }), row])).values()];
}

/**
 * Marks a series and its episodes as watched or unwatched. If the episodes aren't known yet, marks the series at once,
 * and the episodes after loading them. Rejects, and removes the mark, if loading fails or the backend refuses.
 */
export async function markSeriesFromLibrary(
  { library, profileId, knownEpisodes, loadEpisodes }: SeriesMarkServices,
  item: LibraryItem,
  watched: boolean,
): Promise<void> {
  const { imdbId, title, poster } = item;
  const mark = (listed: Episodes) => {
    const episodes = seriesEpisodesToMark(imdbId, watched, listed, library());
    return library().markSeries(item, watched, [{ imdbId, watched, episodes, title, ...(poster && { poster }) }]);
  };
  const listedHere = watched ? knownEpisodes(imdbId) : seenEpisodes(imdbId, library());
  if (!watched || listedHere.length > 0) return mark(listedHere);

  const markedFor = profileId();
  library().setWatched(imdbId, true, 'series', item);
  const isWanted = () =>
    profileId() === markedFor && library().library.some((row) => row.imdbId === imdbId && row.watched);
  try {
    const listed = await loadEpisodes(imdbId);
    if (listed.length > 0 && isWanted()) await mark(listed);
  } catch (error) {
    if (isWanted()) library().setWatched(imdbId, false, 'series', item);
    throw error;
  }
}
