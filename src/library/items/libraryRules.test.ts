import { expect, test } from 'vitest';
import type { LibraryItem } from './libraryItem';
import { applyLibraryRemoval, shouldAutoMarkSeriesWatched } from './libraryRemoval';
import { applyLibraryRenames, STALE_LIBRARY_ROW_AT } from './libraryRowRules';
import { libraryWireRow } from './libraryWireRow';
import { syncableLibraryItems } from './syncableLibraryItems';
import { parseRuntimeMinutes, parseYear } from './yearAndRuntimeParsing';

const at = (minute: number) => new Date(Date.UTC(2026, 2, 1, 12, minute)).toISOString();
const title = (imdbId: string, more: Partial<LibraryItem> = {}): LibraryItem => ({
  imdbId,
  type: 'movie',
  title: imdbId,
  addedAt: at(0),
  ...more,
});

test('years and runtimes are parsed in the formats of catalogues', () => {
  expect([1899, 2000.5, 2024, '99', '2024-05-01', '12345 (2019)', null].map(parseYear)).toEqual([
    undefined,
    undefined,
    2024,
    undefined,
    2024,
    undefined,
    undefined,
  ]);
  const times = ['1h 30min', '2 h', '45 min', '90', '1 hour 5 minutes', '0h 0m', 'soon', 0, 10_000, 89.6];
  const minutes = [90, 120, 45, 90, 65, undefined, undefined, undefined, undefined, 90];
  expect(times.map(parseRuntimeMinutes)).toEqual(minutes);
  // Takes minutes if the search begins again at each digit.
  expect(parseRuntimeMinutes('1'.repeat(200_000))).toBeUndefined();
});

test('rows are renamed in order, unless the new id exists already', () => {
  const rows = [title('a'), title('b', { notes: 'own' }), title('c'), title('d')];
  const renamed = [
    { from: 'a', to: 'x' },
    { from: 'x', to: 'y' },
    { from: 'c', to: 'b' },
    { from: 'nobody', to: 'd' },
  ];
  const after = applyLibraryRenames(rows, renamed, ['y', 'b']);
  expect(after.map(({ imdbId }) => imdbId)).toEqual(['y', 'b', 'd']);
  expect(after[0]?.updatedAt).toBe(STALE_LIBRARY_ROW_AT);
  expect(after[1]).toBe(rows[1]);
  expect(applyLibraryRenames(rows, [])).toBe(rows);
});

test('sent rows stay within the limits of the backend, and omit empty fields', () => {
  const row = title('tt1', {
    title: `  ${'x'.repeat(600)}`,
    year: '2019–2021' as unknown as number,
    rating: 11,
    userRating: 0.4,
    poster: 'https://host/a picture.jpg',
    backdrop: 'ftp://host/a.jpg',
    savedAt: null,
    notes: '',
    tags: [],
    genres: Array.from({ length: 30 }, () => 'g'.repeat(60)),
  });
  expect(libraryWireRow({ ...row, future: 'kept' } as LibraryItem)).toEqual({
    imdbId: 'tt1',
    type: 'movie',
    title: 'x'.repeat(500),
    year: 2019,
    rating: 10,
    userRating: 1,
    addedAt: at(0),
    genres: Array.from({ length: 20 }, () => 'g'.repeat(50)),
    future: 'kept',
  });
  const rows = [title('x'.repeat(21)), title('tt2', { type: 'channel' }), title('kitsu:1')];
  expect(syncableLibraryItems(rows)).toEqual([rows[2]]);
});

test('a removed title is deleted unless it has marks or notes', () => {
  const noted = applyLibraryRemoval([title('tt1', { notes: 'good', savedAt: at(0) })], 'tt1');
  expect(noted).toMatchObject({ library: [{ isInLibrary: false, savedAt: null }], physicallyDeleted: false });
  expect(applyLibraryRemoval([title('tt1', { notes: '  ' })], 'tt1')).toEqual({ library: [], physicallyDeleted: true });
  expect(shouldAutoMarkSeriesWatched(true, ' Canceled ')).toBe(true);
  expect(shouldAutoMarkSeriesWatched(true, 'Returning')).toBe(false);
});
