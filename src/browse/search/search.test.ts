import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import type { CatalogPage, CatalogPosition } from '#/addons/catalogs/catalogPaging';
import { IncompleteSearchError } from '#/addons/catalogs/catalogRowService';
import { systemClock } from '#/core/clock';
import { ALWAYS_VISIBLE, createScreenVisibility, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { choiceAfter, selectionOf } from './browseChoice';
import { createCatalogPagesStore } from './catalogPagesStore';
import { createSearchStore, isSearchBusy } from './searchStore';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const film = (id: string, releaseInfo?: string) => ({ id, type: 'movie', name: id, releaseInfo }) as CatalogItem;
const row = (key: string, type: string, genreOptions: string[] = [], requiredExtras: string[] = []) =>
  ({ key, type, genreOptions, requiredExtras, supportsGenre: genreOptions.length > 0 }) as CatalogRow;

const alreadyVisible = () => Promise.resolve();

/** A fake add-on whose responses the test triggers. */
function createFakeAddon() {
  const results: ((items: CatalogItem[]) => void)[] = [];
  const request = vi.fn((..._: unknown[]) => new Promise<CatalogItem[]>((resolve) => void results.push(resolve)));
  const respond = async (index: number, ...items: CatalogItem[]) => {
    results[index]!(items);
    await vi.advanceTimersByTimeAsync(0);
  };
  return { request, respond };
}

test('a search starts after a pause in typing, and only the newest counts', async () => {
  const { request, respond } = createFakeAddon();
  const search = createSearchStore(request, systemClock);
  for (const [text, pause] of [
    ['h', 500],
    ['ha', 399],
    ['har ', 400],
  ] as const) {
    search.setText(text);
    vi.advanceTimersByTime(pause);
  }
  search.setKind('movie');
  expect(request.mock.calls.map((call) => call.slice(0, 2))).toEqual([
    ['har', null],
    ['har', 'movie'],
  ]);
  await respond(1, film('new'));
  await respond(0, film('old'));
  expect(search.store.getState().results).toEqual([film('new')]);

  search.setKind('all');
  search.clear();
  await respond(2, film('late'));
  expect(search.store.getState().results).toEqual([]);
  // While the search waits for more typing, it counts as busy, so that "No results" doesn't show yet.
  search.setKind('movie');
  search.setText('har');
  expect(isSearchBusy(search.store.getState())).toBe(true);
});

test('a search without results reports add-ons that did not respond', async () => {
  let failure: Error | null = new Error('away');
  const search = createSearchStore(async () => (failure ? Promise.reject(failure) : []), systemClock);
  const submit = async () => {
    search.submit();
    await vi.advanceTimersByTimeAsync(0);
    return search.store.getState();
  };
  search.setText('harbour');
  expect(await submit()).toMatchObject({ results: [], searching: false, silent: 'all' });
  failure = new IncompleteSearchError(true);
  expect(await submit()).toMatchObject({ results: [], searching: false, silent: 'some' });
  failure = null;
  expect(await submit()).toMatchObject({ results: [], searching: false, silent: null });
});

test('a choice during a load ignores the old page, and paging ends with a page without new titles', async () => {
  const results: ((page: CatalogPage) => void)[] = [];
  const request = vi.fn((..._: unknown[]) => new Promise<CatalogPage>((resolve) => void results.push(resolve)));
  const respond = async (index: number, ...items: CatalogItem[]) => {
    results[index]!({ items, readIds: new Set(items.map(({ id }) => id)), next: [(index + 1) * 10] });
    await vi.advanceTimersByTimeAsync(0);
  };
  const pages = createCatalogPagesStore(request, alreadyVisible);
  void pages.show({ row: row('a', 'movie'), genre: '2023', year: '2023' });
  void pages.show({ row: row('a', 'movie'), genre: '2024', year: '2024' });
  await respond(0, film('old', '2023'));
  expect(pages.store.getState()).toMatchObject({ items: [], loading: 'first' });
  await respond(1, film('right', '2024'), film('stray', '2020'));
  void pages.loadMore();
  void pages.loadMore();
  await respond(2, film('right', '2024'));
  void pages.loadMore();
  expect(pages.store.getState()).toMatchObject({ items: [film('right', '2024')], hasMore: false });
  expect(request).toHaveBeenCalledTimes(3);
});

test('the next page begins after all titles read, and paging goes on after a page without matches', async () => {
  const requested: unknown[] = [];
  const pages = createCatalogPagesStore(async (_, { from } = {}) => {
    requested.push(from);
    const at = from?.[0] ?? 0;
    if (at === 60 && requested.length < 5) throw new Error('away');
    const all =
      at < 80 ? Array.from({ length: 20 }, (_, index) => film(`${at + index}`, at === 40 ? '2020' : '2024')) : [];
    return {
      items: all.slice(0, 5),
      readIds: new Set(all.map(({ id }) => id)),
      next: all.length > 0 ? [at + 20] : null,
    };
  }, alreadyVisible);
  const shown = () => [pages.store.getState().items.length, pages.store.getState().hasFailed];
  await pages.show({ row: row('a', 'movie'), genre: '2024', year: '2024' });
  expect([requested, shown()]).toEqual([
    [undefined, [20], [40], [60]],
    [10, true],
  ]);
  await pages.loadMore();
  expect([requested.slice(4), shown(), pages.store.getState().hasMore]).toEqual([[[60], [80]], [15, false], false]);
});

test('an endless catalogue without matches is read a few pages at a time, and not while its screen is hidden', async () => {
  const requested: unknown[] = [];
  const visibility = createScreenVisibility(ALWAYS_VISIBLE);
  const fetchPage = async (_: CatalogRow, { from }: { from?: CatalogPosition } = {}) => {
    const at = from?.[0] ?? 0;
    requested.push(at);
    const genres = [at === 0 ? 'Western' : 'Drama'];
    const items = Array.from({ length: 20 }, (_, index) => ({ ...film(`${at + index}`, '2020'), genres }));
    return { items, readIds: new Set(items.map(({ id }) => id)), next: [at + 20] };
  };
  const pages = createCatalogPagesStore(fetchPage, () => whenVisible(visibility));
  const state = () => pages.store.getState();
  await pages.show({ row: row('a', 'movie'), genre: '2024', year: '2024' });
  expect([requested, state()]).toMatchObject([
    [0, 20, 40, 60, 80],
    { items: [], loading: null, hasMore: true, stoppedForGenre: '' },
  ]);
  const further = pages.loadMore();
  visibility.setHidden(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(requested.slice(5)).toEqual([100]);
  visibility.setHidden(false);
  await further;
  expect(requested).toHaveLength(10);

  // This catalogue can't be requested by genre, so the genre only filters the titles that have loaded.
  await pages.show({ row: row('b', 'movie'), genre: '', year: '' });
  expect([requested.length, state().stoppedForGenre]).toEqual([11, null]);
  await pages.loadMore('Western');
  expect([requested.length, state()]).toMatchObject([16, { loading: null, stoppedForGenre: 'Western' }]);
});

const ROWS = [
  row('years', 'movie', ['2025', '2024'], ['genre']),
  row('top', 'movie', ['Drama']),
  row('live', 'channel', ['News', 'Drama'], ['genre']),
];
const NONE = { type: '', rowKey: '', genre: '', localGenre: '' };

test.each([
  ['discover', { type: 'movie' }, { genre: '', needsChoice: true, hasYears: true }],
  ['discover', { type: 'channel' }, { genre: 'News', needsChoice: false }],
  ['discover', { type: 'series' }, { type: 'series', row: undefined }],
  ['catalog', { rowKey: 'years', genre: 'Drama' }, { genre: '2025', year: '2025' }],
  ['catalog', { rowKey: 'live', genre: 'Drama' }, { type: 'channel', genre: 'Drama' }],
] as const)('on %s the choice %j results in %j', (screen, choice, selection) => {
  expect(selectionOf(ROWS, { ...NONE, ...choice }, screen)).toMatchObject(selection);
});

test('switching to another catalogue keeps the genre if that one has it', () => {
  const from = selectionOf(ROWS, { ...NONE, rowKey: 'top', genre: 'Drama' }, 'catalog');
  expect(ROWS.map((next) => choiceAfter(from, '', next.type, next).genre)).toEqual(['', 'Drama', 'Drama']);
});
