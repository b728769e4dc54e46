import { expect, onTestFinished, test, vi } from 'vitest';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import { type CatalogPage, type CatalogPosition, EMPTY_CATALOG_PAGE } from '#/addons/catalogs/catalogPaging';
import { createListeners } from '#/platform/subscription';
import { ALWAYS_VISIBLE, createScreenVisibility, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { deferred } from '../../../tests/support/fakeBackend';
import { createHomeRowsStore } from './homeRowsStore';

const rows = ['films', 'series', 'more'].map(
  (key) => ({ key, type: key === 'series' ? 'series' : 'movie' }) as CatalogRow,
);
const items: CatalogItem[] = [{ id: 'tt1', name: 'One' }];
const page = (shown: CatalogItem[], next: CatalogPosition | null = null): CatalogPage => ({
  items: shown,
  readIds: new Set([`read before ${next}`]),
  next,
});

/** A store with fake services, whose loads the test controls. */
function createWorld() {
  const loads: {
    keys: string[];
    onRow(key: string, page: CatalogPage, isDone?: boolean): void;
    end(failed: number): void;
  }[] = [];
  const pages = Object.assign(new Map<number, CatalogPage>(), { requested: [] as number[] });
  const world = { pullFailed: false, pulls: 0, cleared: 0, waits: 0, pages };
  const visibility = createScreenVisibility(ALWAYS_VISIBLE);
  const online = createListeners('test');
  const home = createHomeRowsStore({
    catalogs: {
      fetchCatalogRowsProgressive: (wanted, onRow) => {
        const { promise, resolve } = deferred<{ failed: number }>();
        loads.push({
          keys: wanted.map(({ key }) => key),
          onRow: (key, read, isDone = true) => onRow(key, read, isDone),
          end: (failed) => resolve({ failed }),
        });
        return promise;
      },
      fetchCatalogPage: async (_, { from } = {}) => {
        pages.requested.push(from![0]!);
        return pages.get(from![0]!)!;
      },
      clearCatalogCache: () => void world.cleared++,
    },
    addons: { hasPullFailed: () => world.pullFailed, pullAddons: async () => world.pulls++ },
    backendOnline: { subscribe: online.add, tryLater: () => void world.waits++ },
    whenVisible: () => whenVisible(visibility),
  });
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  return Object.assign(world, {
    home,
    loads,
    visibility,
    settled,
    goOnline: online.emit,
    state: home.store.getState,
  });
}

test('loading ends with the hero and two rows, and other rows are added later', () => {
  const { home, loads, state } = createWorld();
  home.show(rows, 'ann|all');
  loads[0]!.onRow('series', page(items));
  loads[0]!.onRow('more', page([]));
  expect(state().isLoading).toBe(true);
  loads[0]!.onRow('films', page(items));
  expect(state()).toMatchObject({ isLoading: false, items: { series: items, films: items } });
});

test('late results of one profile neither show for another nor end its loading', async () => {
  const { home, loads, settled, state } = createWorld();
  home.show(rows, 'ann|all');
  loads[0]!.onRow('films', page(items));
  home.show(rows, 'kid|kid');
  loads[0]!.onRow('series', page(items));
  loads[0]!.end(3);
  await settled();
  expect(state()).toMatchObject({ owner: 'kid|kid', isLoading: true, loadFailed: false });
  // `toMatchObject` would ignore additional items.
  expect(state().items).toEqual({});
});

test('loading fails only if every row failed, and a retry pulls the add-ons first', async () => {
  const world = createWorld();
  const { home, loads, settled, state } = world;
  home.show(rows, 'ann|all');
  loads[0]!.end(2);
  await settled();
  expect(state()).toMatchObject({ isLoading: false, loadFailed: false });
  world.pullFailed = true;
  const retried = home.retry();
  expect(state().isLoading).toBe(true);
  await settled();
  expect(world.pulls).toBe(1);
  loads[1]!.end(3);
  await retried;
  expect(state()).toMatchObject({ isLoading: false, loadFailed: true });
});

test('failed rows load again in the background once the backend is online', async () => {
  const world = createWorld();
  const { home, loads, settled, goOnline, state } = world;
  home.connect();
  home.show(rows, 'ann|all');
  goOnline();
  loads[0]!.end(3);
  await settled();
  // The store has scheduled a retry, since nothing else may notice that the connection is back.
  expect([loads.length, world.waits]).toEqual([1, 1]);
  goOnline();
  expect(state()).toMatchObject({ isLoading: false, loadFailed: true });
  // One row has failed. The others have loaded, but without titles.
  loads[1]!.end(1);
  await settled();
  expect([state().loadFailed, world.waits]).toEqual([false, 2]);
  goOnline();
  loads[2]!.onRow('films', page(items), false);
  expect(state().items.films).toBe(items);
  loads[2]!.end(1);
  await settled();
  expect(world.waits).toBe(2);
  goOnline();
  loads[3]!.end(0);
  await settled();
  goOnline();
  expect(loads).toHaveLength(4);
});

test('rows that failed or came without titles are retried a few times, for the latest load only', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { home, loads, goOnline } = createWorld();
  home.connect();
  home.show(rows, 'ann|all');
  loads[0]!.onRow('films', page(items));
  loads[0]!.end(2);
  await vi.advanceTimersByTimeAsync(1000);
  home.show(rows, 'kid|kid');
  loads[1]!.onRow('films', page(items));
  loads[1]!.onRow('more', page([]));
  for (let at = 1; at < loads.length; at++) {
    // From the second retry on, the add-on answers, but without titles.
    if (at >= 3) loads[at]!.onRow('series', EMPTY_CATALOG_PAGE);
    loads[at]!.end(at < 3 ? 1 : 0);
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect(loads.slice(2).map(({ keys }) => keys)).toEqual([['series'], ['series'], ['series']]);
  // No row has failed in the end, so nothing is left to reload.
  goOnline();
  expect(loads).toHaveLength(5);
});

test('without catalogues, loading fails if the add-ons could not be pulled', async () => {
  const world = createWorld();
  world.home.show([], 'ann|all');
  world.loads[0]!.end(0);
  await world.settled();
  expect(world.state()).toMatchObject({ isLoading: false, loadFailed: false });
  world.home.noteAddonPull(true);
  expect(world.state().loadFailed).toBe(true);
});

test('a refresh keeps the rows while it loads', async () => {
  const world = createWorld();
  const { home, loads, settled, state } = world;
  home.show(rows, 'ann|all');
  for (const { key } of rows) loads[0]!.onRow(key, page(items));
  loads[0]!.end(0);
  await settled();
  const refreshed = home.refresh();
  await settled();
  expect(world.cleared).toBe(1);
  loads[1]!.onRow('films', page([], [20]), false);
  expect(state()).toMatchObject({ refreshing: true, isLoading: false, items: { films: items } });
  loads[1]!.end(0);
  await refreshed;
  expect(state().refreshing).toBe(false);
});

test('the end of a row loads a few more pages, but not while Home is hidden', async () => {
  const { home, loads, pages, visibility, settled, state } = createWorld();
  const [second, third] = [{ id: 'tt2' }, { id: 'tt3' }];
  for (let at = 20; at < 1000; at += 20) pages.set(at, page(at === 40 ? [second] : [], [at + 20]));
  home.show(rows, 'kid|kid');
  loads[0]!.onRow('films', page([], [20]));
  loads[0]!.onRow('series', page(items, [20]));
  loads[0]!.end(0);
  await settled();
  // Empty rows aren't shown, so they don't load more.
  expect(pages.requested).toEqual([]);

  // A second call before the response must not request the pages again.
  void home.loadMore('series');
  await home.loadMore('series');
  await settled();
  expect([pages.requested, state().items.series]).toEqual([
    [20, 40, 60, 80, 100],
    [...items, second],
  ]);

  const further = home.loadMore('series');
  visibility.setHidden(true);
  await settled();
  expect(pages.requested.slice(5)).toEqual([120]);
  pages.set(140, page([third]));
  visibility.setHidden(false);
  await further;
  await home.loadMore('series');
  expect([pages.requested.slice(5), state().items.series]).toEqual([
    [120, 140],
    [...items, second, third],
  ]);
});
