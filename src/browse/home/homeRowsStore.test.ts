import { expect, test } from 'vitest';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import type { CatalogPage, CatalogPosition } from '#/addons/catalogs/catalogPaging';
import { createListeners } from '#/platform/subscription';
import { ALWAYS_VISIBLE, createScreenVisibility, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { later } from '../../../tests/support/fakeBackend';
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

/** Loads that the test lets run as it likes. */
function createWorld() {
  const loads: { onRow(key: string, page: CatalogPage, isDone?: boolean): void; end(failed: number): void }[] = [];
  const pages = Object.assign(new Map<number, CatalogPage>(), { asked: [] as number[] });
  const world = { pullFailed: false, pulls: 0, cleared: 0, waits: 0, pages };
  const visibility = createScreenVisibility(ALWAYS_VISIBLE);
  const reached = createListeners('test');
  const home = createHomeRowsStore({
    catalogs: {
      fetchCatalogRowsProgressive: (_, onRow) => {
        const { promise, resolve } = later<{ failed: number }>();
        loads.push({
          onRow: (key, read, isDone = true) => onRow(key, read, isDone),
          end: (failed) => resolve({ failed }),
        });
        return promise;
      },
      fetchCatalogPage: async (_, { from } = {}) => {
        pages.asked.push(from![0]!);
        return pages.get(from![0]!)!;
      },
      clearCatalogCache: () => void world.cleared++,
    },
    addons: { hasPullFailed: () => world.pullFailed, pullAddons: async () => world.pulls++ },
    reach: { subscribe: reached.add, tryLater: () => void world.waits++ },
    whenSeen: () => whenVisible(visibility),
  });
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  return Object.assign(world, {
    home,
    loads,
    cover: visibility,
    settled,
    comeBack: reached.emit,
    state: home.store.getState,
  });
}

test('Home shows itself with the hero and two rows, and the others join', () => {
  const { home, loads, state } = createWorld();
  home.show(rows, 'ann|all');
  loads[0]!.onRow('series', page(items));
  loads[0]!.onRow('more', page([]));
  expect(state().isLoading).toBe(true);
  loads[0]!.onRow('films', page(items));
  expect(state()).toMatchObject({ isLoading: false, items: { series: items, films: items } });
});

test('what comes late for one profile is never seen by another, and ends nothing for it', async () => {
  const { home, loads, settled, state } = createWorld();
  home.show(rows, 'ann|all');
  loads[0]!.onRow('films', page(items));
  home.show(rows, 'kid|kid');
  loads[0]!.onRow('series', page(items));
  loads[0]!.end(3);
  await settled();
  expect(state()).toMatchObject({ owner: 'kid|kid', items: {}, isLoading: true, loadFailed: false });
});

test('only when nobody answered has it failed, and trying again asks for the add-ons first', async () => {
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

test('what could not be read is asked for again when the connection is back, behind what is on the screen', async () => {
  const world = createWorld();
  const { home, loads, settled, comeBack, state } = world;
  home.connect();
  home.show(rows, 'ann|all');
  comeBack();
  loads[0]!.end(3);
  await settled();
  // Nothing else may be waiting for the connection.
  expect([loads.length, world.waits]).toEqual([1, 1]);
  comeBack();
  expect(state()).toMatchObject({ isLoading: false, loadFailed: true });
  // One has answered, but with nothing that could be shown.
  loads[1]!.end(1);
  await settled();
  expect([state().loadFailed, world.waits]).toEqual([false, 2]);
  comeBack();
  loads[2]!.onRow('films', page(items), false);
  expect(state().items.films).toBe(items);
  loads[2]!.end(1);
  await settled();
  expect(world.waits).toBe(2);
  comeBack();
  loads[3]!.end(0);
  await settled();
  comeBack();
  expect(loads).toHaveLength(4);
});

test('without any catalogue it has failed when the list of add-ons could not be had', async () => {
  const world = createWorld();
  world.home.show([], 'ann|all');
  world.loads[0]!.end(0);
  await world.settled();
  expect(world.state()).toMatchObject({ isLoading: false, loadFailed: false });
  world.home.noteAddonPull(true);
  expect(world.state().loadFailed).toBe(true);
});

test('a refresh leaves the rows where they are while it asks anew', async () => {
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

test('a row reads on when someone comes to its end, a few pages at a time, and never while Home is covered', async () => {
  const { home, loads, pages, cover: visibility, settled, state } = createWorld();
  const [second, third] = [{ id: 'tt2' }, { id: 'tt3' }];
  for (let at = 20; at < 1000; at += 20) pages.set(at, page(at === 40 ? [second] : [], [at + 20]));
  home.show(rows, 'kid|kid');
  loads[0]!.onRow('films', page([], [20]));
  loads[0]!.onRow('series', page(items, [20]));
  loads[0]!.end(0);
  await settled();
  // A row without a title is not on the screen.
  expect(pages.asked).toEqual([]);

  // Told twice before the answer is there.
  void home.readOn('series');
  await home.readOn('series');
  await settled();
  expect([pages.asked, state().items.series]).toEqual([
    [20, 40, 60, 80, 100],
    [...items, second],
  ]);

  const further = home.readOn('series');
  visibility.setHidden(true);
  await settled();
  expect(pages.asked.slice(5)).toEqual([120]);
  pages.set(140, page([third]));
  visibility.setHidden(false);
  await further;
  await home.readOn('series');
  expect([pages.asked.slice(5), state().items.series]).toEqual([
    [120, 140],
    [...items, second, third],
  ]);
});
