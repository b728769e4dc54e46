import { parseTime } from '#/core/values/times';
import type { HistoryItem } from '#/library/history/historyItem';
import { finishedMoviesFromIndex, type WatchedIndex, watchedKeyForRow } from '#/library/history/watchedIndexRules';
import type { LibraryItem } from '#/library/items/libraryItem';
import { compareIds, type OrderSources, orderKeyFor } from '#/library/titles/libraryOrder';
import {
  finishedEpisodeCounts,
  type KnownTitle,
  type LibraryFacts,
  lastWatchedById,
} from '#/library/titles/libraryRows';
import type { TitleId } from '#/library/titles/titleMetaCache';
import type { TrackerItem } from '#/library/trackers/trackerItems';

/** Titles from trackers, by IMDb id. With them, watched titles have names before the trackers' lists have loaded. */
export type KnownTitles = Readonly<Record<string, KnownTitle | undefined>>;

/** Stored values take precedence over those of `items`. Of two `lastWatchedAt` times, the later one is kept. */
export function mergeKnownTitles(stored: KnownTitles, items: readonly TrackerItem[]): KnownTitles {
  const merged = { ...stored };
  for (const { imdbId, title, poster, year, lastWatchedAt } of items) {
    if (!imdbId) continue;
    const earlier = merged[imdbId];
    merged[imdbId] = {
      title: earlier?.title || title,
      poster: earlier?.poster || poster,
      year: earlier?.year ?? year,
      lastWatchedAt: Math.max(earlier?.lastWatchedAt ?? 0, parseTime(lastWatchedAt) ?? 0),
    };
  }
  return merged;
}

/** What the profile has watched, by IMDb id. */
interface Watched {
  episodeCounts: ReadonlyMap<string, number>;
  movies: ReadonlySet<string>;
  /** When each title was last watched, in epoch milliseconds. */
  lastAt: ReadonlyMap<string, number>;
}

export function watchedOf(history: readonly HistoryItem[], index: WatchedIndex, trackerTitles: KnownTitles): Watched {
  const keys = [...index, ...history.flatMap((row) => watchedKeyForRow(row) ?? [])];
  const lastAt = lastWatchedById(history);
  for (const [imdbId, title] of Object.entries(trackerTitles)) {
    const at = title?.lastWatchedAt ?? 0;
    if (at > (lastAt.get(imdbId) ?? 0)) lastAt.set(imdbId, at);
  }
  return { episodeCounts: finishedEpisodeCounts(keys), movies: new Set(finishedMoviesFromIndex(keys)), lastAt };
}

/** What must be looked up to sort all titles into rows: the names of `nameless` and the episodes of `seriesIds`. */
export function requiredLookUps(
  library: readonly LibraryItem[],
  history: readonly HistoryItem[],
  watched: Watched,
  trackerTitles: KnownTitles,
) {
  const saved = new Set(library.map(({ imdbId }) => imdbId));
  const namedInHistory = new Set(history.filter(({ title }) => title).map(({ imdbId }) => imdbId));
  const lastAt = ({ imdbId }: TitleId) => watched.lastAt.get(imdbId) ?? 0;
  const byLastWatched = (a: TitleId, b: TitleId) => lastAt(b) - lastAt(a) || compareIds(a.imdbId, b.imdbId);
  const unsaved = [
    ...[...watched.episodeCounts.keys()].map((imdbId) => ({ type: 'series', imdbId })),
    ...[...watched.movies].map((imdbId) => ({ type: 'movie', imdbId })),
  ]
    .filter(({ imdbId }) => !saved.has(imdbId))
    .sort(byLastWatched);
  const isSeries = ({ type }: TitleId) => type === 'series';
  const savedSeries = library.filter(isSeries);
  return {
    nameless: [...library.filter(({ title }) => !title), ...unsaved.filter(({ imdbId }) => !namedInHistory.has(imdbId))]
      .filter(({ imdbId }) => !trackerTitles[imdbId]?.title)
      .map(({ type, imdbId }) => ({ type, imdbId }))
      .sort(byLastWatched),
    seriesIds: [...unsaved.filter(isSeries), ...savedSeries].map(({ imdbId }) => imdbId),
    addedAt: Object.fromEntries(savedSeries.map(({ imdbId, addedAt }) => [imdbId, addedAt])),
  };
}

interface FactSources {
  watched: Watched;
  inProgressIds: ReadonlySet<string>;
  hiddenIds: ReadonlySet<string>;
  seriesFacts(imdbId: string): Pick<LibraryFacts, 'airedEpisodes' | 'ended'>;
}

export function factsOf(
  { imdbId, type }: LibraryItem,
  { watched, inProgressIds, hiddenIds, seriesFacts }: FactSources,
): LibraryFacts {
  const series = type === 'series' ? seriesFacts(imdbId) : null;
  return {
    inProgress: inProgressIds.has(imdbId),
    finishedEpisodes: watched.episodeCounts.get(imdbId) ?? 0,
    airedEpisodes: series?.airedEpisodes ?? null,
    ended: series?.ended ?? null,
    lastWatchedAt: watched.lastAt.get(imdbId) ?? null,
    finishedPlay: watched.movies.has(imdbId),
    dropped: hiddenIds.has(imdbId),
  };
}

export const kinzoOrderKey = (sources: OrderSources, { imdbId, watchedAt, addedAt }: LibraryItem): number =>
  orderKeyFor(sources, { imdbId, lastWatchedAt: watchedAt, addedAt });
