import { expect, test } from 'vitest';
import type { HomeRow } from '#/cards/rows/homeRow';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { SERVER_CONTINUE_ROW_ID } from '#/mediaservers/home/serverRowIds';
import { featuredItems, homeListData } from './homeFeed';

const film = { id: 'tt1', type: 'movie', name: 'A film' };
const cinemeta = 'com.linvo.cinemeta';

const row = (id: string, addonId: string, more: Partial<HomeRow> = {}): HomeRow => ({
  id,
  title: id,
  type: 'movie',
  catalog: 'top',
  addonId,
  addonName: `${addonId}'s name`,
  items: [film],
  ...more,
});

const shown = (rows: HomeRow[], homeRowOrder: string[] = ['continue'], hiddenHomeRows: string[] = []) =>
  homeListData(rows, { homeRowOrder, hiddenHomeRows }).map((entry) =>
    typeof entry === 'string' ? entry : entry.id + (entry.source ? ` from ${entry.source}` : ''),
  );

test('rows follow the chosen order, without empty ones', () => {
  const rows = [row('a', 'x'), row('b', 'x', { items: [] }), row('c', 'x'), row('d', 'x')];
  expect(shown(rows, ['c', 'b', 'gone', 'continue'], ['d'])).toEqual(['hero', 'c', 'continue', 'a']);
});

test('rows name their add-on if there are several', () => {
  expect(shown([row('a', 'x'), row('b', 'x')])).toEqual(['hero', 'continue', 'a', 'b']);
  expect(shown([row('a', 'x'), row('b', cinemeta, { items: [] }), row('c', cinemeta)])).toEqual([
    ...['hero', 'continue', "a from x's name", 'c'],
  ]);
});

test('titles in progress on media servers follow those in Kinzo, unless the user moved the row', () => {
  const entry = { imdbId: 'tt1', watchedAt: '' } satisfies ContinueWatchingItem;
  const servers = row(SERVER_CONTINUE_ROW_ID, 'mediaserver:all', { items: [], continueItems: [entry] });
  const rows = [row('a', 'x'), servers];
  expect(shown(rows, ['a', 'continue'])).toEqual(['hero', 'a', 'continue', SERVER_CONTINUE_ROW_ID]);
  expect(shown(rows, ['a', 'continue'], ['continue'])).toEqual(['hero', SERVER_CONTINUE_ROW_ID, 'a']);
  expect(shown(rows, [SERVER_CONTINUE_ROW_ID, 'a'])).toEqual(['hero', SERVER_CONTINUE_ROW_ID, 'a', 'continue']);
});

test('the hero shows the first five of the first films that have a name', () => {
  const rows = ['series', 'movie', 'movie'].map((type, at) => ({ key: `${at}`, type }));
  const films = Array.from({ length: 9 }, (_, at) => ({ id: `tt${at}`, name: `${at || ' '}` }));
  expect(featuredItems(rows, { 0: [film], 1: [{ id: 'tt9' }], 2: films })).toEqual(films.slice(1, 6));
  expect(featuredItems(rows, { 0: [film] })).toEqual([]);
});
