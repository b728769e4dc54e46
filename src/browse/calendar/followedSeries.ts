import type { HistoryItem } from '#/library/history/historyItem';
import type { LibraryItem } from '#/library/items/libraryItem';
import { isLibraryEntry } from '#/library/titles/libraryRows';
import type { AgendaSeries } from './calendarAgenda';

interface FollowedSeries {
  imdbId: string;
  type: 'series';
  title: string | null | undefined;
  poster: string | null | undefined;
  /** False if the series is only in the history. */
  inLibrary: boolean;
}

const CALENDAR_MIN_WATCHED_PERCENT = 5;

/** Saved series, followed by others of which at least `CALENDAR_MIN_WATCHED_PERCENT` of an episode was watched. */
export function mergeSeriesSet(library: readonly LibraryItem[], history: readonly HistoryItem[]): FollowedSeries[] {
  const followed = new Map<string, FollowedSeries>();
  for (const { imdbId, type, title, poster } of library.filter(isLibraryEntry)) {
    if (type === 'series' && imdbId && !followed.has(imdbId))
      followed.set(imdbId, { imdbId, type, title, poster, inLibrary: true });
  }
  const episodes = history.filter(({ type, imdbId }) => type === 'series' && imdbId);
  const begun = new Set(
    episodes.filter(({ progress }) => (progress ?? 100) >= CALENDAR_MIN_WATCHED_PERCENT).map(({ imdbId }) => imdbId),
  );
  for (const { imdbId, title, poster } of episodes) {
    const held = followed.get(imdbId);
    if (held?.inLibrary || !begun.has(imdbId)) continue;
    followed.set(imdbId, {
      imdbId,
      type: 'series',
      title: held?.title || title,
      poster: held?.poster || poster,
      inLibrary: false,
    });
  }
  return [...followed.values()];
}

/** Saved series keep the title and poster of the library. Series without known episodes are left out. */
export const agendaSeriesOf = (
  followed: readonly FollowedSeries[],
  metas: Readonly<Record<string, AgendaSeries>>,
): AgendaSeries[] =>
  followed.flatMap(({ imdbId: id, title, poster, inLibrary }) => {
    const meta = metas[id];
    if (!meta) return [];
    const name = (inLibrary && title) || meta.name || title || '';
    return { id, name, poster: (inLibrary && poster) || meta.poster || poster, videos: meta.videos };
  });
