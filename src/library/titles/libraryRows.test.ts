/*
 * Checks how library titles are sorted into rows and ordered, and how the inputs for that are
 * derived: order keys, episode counts, the ended state and items for titles known only from the
 * history. The fixtures build a minimal item or set of facts, and each case overrides just what it
 * depends on.
 */
import { expect, test } from 'vitest';
import type { HistoryItem } from '../history/historyItem';
import type { LibraryItem } from '../items/libraryItem';
import { collectOrderSources, libraryOrderKey, orderKeyFor } from './libraryOrder';
import {
  airedEpisodeCount,
  finishedEpisodeCounts,
  historyOnlyItems,
  type LibraryFacts,
  NO_FACTS,
  projectLibraryRows,
  rowsOf,
  seriesEndedFromStatus,
} from './libraryRows';

const film = (more: Partial<LibraryItem> = {}): LibraryItem => ({
  imdbId: 'tt1',
  type: 'movie',
  title: 'Film',
  addedAt: '2026-01-01T00:00:00.000Z',
  ...more,
});
/**
 * Has to be an explicit false, since an item without `isInLibrary`, such as a plain `film()`,
 * counts as saved.
 */
const gone = { isInLibrary: false };
/**
 * With ten aired episodes, 8 finished ones put a series in the middle and 10 make it up to date.
 */
const seen = (finishedEpisodes: number, more: Partial<LibraryFacts> = {}) => ({
  finishedEpisodes,
  airedEpisodes: 10,
  ended: false,
  ...more,
});

// The last column holds the row ids in display order, joined by spaces. An empty string means that
// the title is in no row.
test.each<[string, Partial<LibraryItem>, Partial<LibraryFacts>, string]>([
  ['a saved film', {}, {}, 'watchlist'],
  ['a film in progress', {}, { inProgress: true }, ''],
  ['a finished film that was never saved', gone, { finishedPlay: true }, 'watched'],
  ['a film marked as watched', { watched: true }, { inProgress: true }, 'watched'],
  ['a favourite that is saved', { isFavorite: true }, {}, 'watchlist favorites'],
  ['a favourite alone', { ...gone, isFavorite: true }, {}, 'favorites'],
  ['a planned title outside the library', { ...gone, watchlist: true }, {}, 'watchlist'],
  ['a series not begun', { type: 'series' }, seen(0), 'watchlist'],
  ['a series in its first episode', { type: 'series' }, seen(0, { inProgress: true }), ''],
  ['a series in the middle', { type: 'series' }, seen(8), 'watching'],
  ['a series in the middle of an episode', { type: 'series' }, seen(8, { inProgress: true }), ''],
  ['a dropped series', { type: 'series' }, seen(8, { dropped: true }), ''],
  ['a series of unknown length', { type: 'series' }, seen(8, { airedEpisodes: null }), 'watching'],
  ['a series up to date that is watched again', { type: 'series' }, seen(10, { inProgress: true }), 'waiting'],
  ['a dropped series that is up to date', { type: 'series' }, seen(10, { dropped: true }), ''],
  ['a series that has ended', { type: 'series' }, seen(10, { ended: true, dropped: true }), 'watched'],
])('%s', (_, item, info, rows) => {
  expect(rowsOf(film(item), { ...NO_FACTS, ...info }).join(' ')).toBe(rows);
});

test('rows are sorted by orderKey, then by title without case and accents, then by id', () => {
  // Ids fall from tt9 for "zebra" to tt6 for "Apple". "apple" and "Apple" compare as equal titles,
  // so the lower id, tt6, puts "Apple" first. "z" leads only because its key is 2 and the others
  // have 1.
  const items = ['zebra', 'Élan', 'apple', 'Apple'].map((title, index) => film({ title, imdbId: `tt${9 - index}` }));
  const [row, ...others] = projectLibraryRows([...items, film({ imdbId: 'tt2', title: 'z' })], undefined, (item) =>
    item.imdbId === 'tt2' ? 2 : 1,
  );
  expect(row?.items.map(({ title }) => title)).toEqual(['z', 'Apple', 'apple', 'Élan', 'zebra']);
  // All five films are saved and unwatched, so they share one row, and the empty rows are left
  // out.
  expect([row?.title, others]).toEqual(['Plan to watch', []]);
});

test('the order key is the last time a title was watched, or else the first time it was added', () => {
  // tt1 gets the activity times 50 and 70, and the later one wins over its added time. tt2 has no
  // usable activity, as "never" isn't a time, so the earlier of its added times 5000 and 3000 is
  // taken.
  const sources = collectOrderSources({
    historyLastWatched: [['tt1', 50]],
    library: [{ imdbId: 'tt2', addedAt: '1970-01-01T00:00:05.000Z' }],
    trackers: [
      [
        { imdbId: 'tt1', lastWatchedAt: 70, addedAt: 1 },
        { imdbId: 'tt2', addedAt: 3000, lastWatchedAt: 'never' },
      ],
    ],
  });
  // The item's own 999 is ignored because both ids have collected sources. Without an `imdbId`,
  // the item's own time, 9, is the fallback.
  const keys = ['tt1', 'tt2'].map((imdbId) => orderKeyFor(sources, { imdbId, lastWatchedAt: 999 }));
  expect([...keys, orderKeyFor(sources, { lastWatchedAt: 9 })]).toEqual([70, 3000, 9]);
  expect(libraryOrderKey({ activity: [0, Number.NaN], added: [] })).toBe(0);
});

test('released and watched episodes are counted without specials, duplicates and those such as 2.5', () => {
  const video = (season: number, episode: number, released = '2026-01-01') => ({ id: '', season, episode, released });
  // Only 1:1 and 1:2 count: the repeated 1:1 collapses, 2.5 isn't whole, season 0 holds specials,
  // May is after the given date, and "soon" can't be read as a date.
  const videos = [
    video(1, 1),
    video(1, 1),
    video(1, 2),
    video(1, 2.5),
    video(0, 1),
    video(1, 3, '2026-05-01'),
    video(1, 4, 'soon'),
  ];
  expect(airedEpisodeCount(videos, new Date('2026-02-01'))).toBe(2);
  // "tt2" names no episode, and "a:1:1:1" has a fourth part, so neither is counted.
  const watched = ['tt1:1:1', 'tt1:1:1', 'tt1:1:2.5', 'tt1:0:3', 'tt2', 'a:1:1:1'];
  expect([...finishedEpisodeCounts(watched)]).toEqual([['tt1', 1]]);
  expect(['Ended ', 'Returning Series', ' ', null].map(seriesEndedFromStatus)).toEqual([true, false, null, null]);
});

test('a finished title that was never saved gets an item if its name is known', () => {
  const watched = (imdbId: string, watchedAt: string, title?: string): HistoryItem => ({ imdbId, watchedAt, title });
  // The newer tt7 entry supplies both title and date. tt1 is skipped because `film()` already has
  // that id in the library.
  const history = [
    { ...watched('tt7', '2026-01-02T00:00:00.000Z', 'Show'), type: 'series' as const, season: 1, episode: 1 },
    { ...watched('tt7', '2026-01-01T00:00:00.000Z', 'Older name'), type: 'series' as const },
    watched('tt1', '2026-01-01T00:00:00.000Z', 'Saved'),
  ];
  const trackerTitle = (imdbId: string) =>
    imdbId === 'tt3' ? { title: 'Film', year: 1999, lastWatchedAt: 5 } : undefined;
  // tt3 has no history entry, so its name, year and time come from the tracker, and the 5 ms
  // become the end of its `addedAt`. tt4 has no name from either source and gets no item.
  const items = historyOnlyItems([film()], history, new Map([['tt7', 3]]), ['tt1', 'tt3', 'tt4'], trackerTitle);
  expect(items).toMatchObject([
    { imdbId: 'tt7', type: 'series', title: 'Show', addedAt: '2026-01-02T00:00:00.000Z', isInLibrary: false },
    { imdbId: 'tt3', type: 'movie', title: 'Film', addedAt: '1970-01-01T00:00:00.005Z', year: 1999 },
  ]);
  expect(items).toHaveLength(2);
});
