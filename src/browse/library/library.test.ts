import { expect, test } from 'vitest';
import type { TrackerItem } from '#/library/trackers/trackerItems';
import { mergeKnownTitles, requiredLookUps, watchedOf } from './libraryFacts';
import { arrangeViewAll } from './viewAll';

test('only titles without a name are looked up, and the later watch time counts', () => {
  const onTracker = {
    imdbId: 'tt3',
    title: 'Renamed',
    poster: 'p',
    lastWatchedAt: '2026-02-01T00:00:00Z',
  } as TrackerItem;
  const trackerTitles = mergeKnownTitles({ tt3: { title: 'Kept', lastWatchedAt: 5 } }, [onTracker]);
  const history = [
    { imdbId: 'tt2', type: 'movie' as const, title: 'Named', progress: 100, watchedAt: '2026-01-01T00:00:00Z' },
    { imdbId: 'tt8', type: 'movie' as const, title: 'Not so here', progress: 10, watchedAt: '2020-01-01T00:00:00Z' },
  ];
  const watched = watchedOf(history, ['tt1', 'tt3:1:1', 'tt4:1:1', 'tt5:0:1', 'tt6:1:1'], trackerTitles);
  const library = [
    { imdbId: 'tt6', type: 'series', title: 'Saved', addedAt: '' },
    { imdbId: 'tt7', type: 'movie', title: 'Without a year', addedAt: '' },
    { imdbId: 'tt8', type: 'movie', title: '', addedAt: '' },
  ];
  const { nameless, seriesIds } = requiredLookUps(library, history, watched, trackerTitles);
  expect(trackerTitles.tt3).toMatchObject({ title: 'Kept', poster: 'p', lastWatchedAt: Date.parse('2026-02-01') });
  expect(nameless).toEqual([
    { type: 'movie', imdbId: 'tt8' },
    { type: 'movie', imdbId: 'tt1' },
    { type: 'series', imdbId: 'tt4' },
  ]);
  expect(seriesIds).toEqual(['tt3', 'tt4', 'tt6']);
});

test.each([
  ['default', 'all', 'cab'],
  ['title', 'all', 'bca'],
  ['lastWatched', 'all', 'acb'],
  ['dateAdded', 'movie', 'bc'],
] as const)('sorted by %s and filtered to %s, a row is %s', (sort, type, order) => {
  const entries = [
    { key: 'c', type: 'movie', title: 'Echo', addedAt: 1, lastWatchedAt: 5, item: null },
    { key: 'a', type: 'series', title: 'Zed', addedAt: 3, lastWatchedAt: 5, item: null },
    { key: 'b', type: 'movie', title: 'écho', addedAt: 2, lastWatchedAt: 0, item: null },
  ];
  expect(
    arrangeViewAll(entries, sort, type)
      .map(({ key }) => key)
      .join(''),
  ).toBe(order);
});
