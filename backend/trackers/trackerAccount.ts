import type { KnownTitle } from '../metadata/titles';
import type { WatchedElsewhere } from '../sync/historyImport';

/** A title's status on a tracker. Each tracker has its own names for them. */
export type ListStatus = 'watching' | 'waiting' | 'planned' | 'paused' | 'dropped' | 'watched';

export interface TrackerEntry {
  imdbId: string;
  type: 'movie' | 'series';
  title: string;
  year: number | null;
  poster: string | null;
  trackerId: number;
  shelf: ListStatus;
  addedAt: string;
  lastWatchedAt: string | null;
}

const DAY = 86_400_000;

export const entryOf = (title: KnownTitle, shelf: ListStatus, addedAt: string, lastWatchedAt: string | null) => ({
  imdbId: title.id,
  type: title.type,
  title: title.name,
  year: title.year,
  poster: title.poster,
  trackerId: title.tmdbId,
  shelf,
  addedAt,
  lastWatchedAt,
});

/**
 * A typical account after long use, with titles of every status, an unfinished series and a half-watched episode.
 * `shift` gives each tracker different titles.
 */
export function sampleAccount(titles: KnownTitle[], shift: number, now: number) {
  const entries: TrackerEntry[] = [];
  const watched: WatchedElsewhere[] = [];
  const daysAgo = (days: number) => new Date(now - days * DAY).toISOString();
  const pick = (type: string, index: number) => titles.filter((title) => title.type === type)[index + shift];

  const films: [number, ListStatus][] = [
    [2, 'watched'],
    [5, 'watched'],
    [8, 'planned'],
    [11, 'planned'],
    [14, 'dropped'],
  ];
  for (const [index, shelf] of films) {
    const film = pick('movie', index);
    if (!film) continue;
    const seenAt = daysAgo(20 + index);
    entries.push(entryOf(film, shelf, daysAgo(40 + index), shelf === 'planned' ? null : seenAt));
    if (shelf !== 'watched') continue;
    const { id: imdbId, type, name: title, poster, runtime } = film;
    watched.push({ imdbId, type, title, poster, runtimeSeconds: runtime * 60, progress: 100, at: seenAt });
  }

  const series: [number, ListStatus, number][] = [
    [0, 'watching', 3],
    [2, 'paused', 1],
    [4, 'planned', 0],
  ];
  for (const [index, shelf, seen] of series) {
    const show = pick('series', index);
    if (!show) continue;
    entries.push(entryOf(show, shelf, daysAgo(30 + index), seen ? daysAgo(3 + index) : null));
    const begun = show.episodes.filter(({ season }) => season > 0).slice(0, shelf === 'watching' ? seen + 1 : seen);
    begun.forEach(({ season, episode, name, runtime }, number) => {
      watched.push({
        imdbId: show.id,
        type: show.type,
        title: show.name,
        poster: show.poster,
        season,
        episode,
        episodeTitle: name,
        runtimeSeconds: runtime * 60,
        progress: number < seen ? 100 : 40,
        at: daysAgo(3 + index + (begun.length - number) / 10),
      });
    });
  }
  return { entries, watched };
}
