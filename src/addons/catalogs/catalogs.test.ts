import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CatalogItem, CatalogRow, InstalledAddon, ManifestCatalog } from '../addonTypes';
import type { CatalogResponse } from '../protocol/catalogRequest';
import type { KidBlock } from '../titles/catalogService';
import {
  availableCatalogTypes,
  buildDiscoverCatalogGroups,
  catalogTypeLabel,
  defaultGenreForCatalog,
  isYearGenreCatalog,
  localGenreOptions,
  matchesLocalGenre,
} from './catalogChoices';
import { carryCatalogToType, carryGenre, matchesCatalogYear, mergeCatalogPage } from './catalogPaging';
import {
  buildBrowseCatalogRows,
  buildHomeCatalogRows,
  buildSearchCatalogRows,
  createCatalogRowService,
} from './catalogRowService';
import {
  buildExtraSegment,
  catalogAddonLabelIds,
  catalogRowTitle,
  migrateRowIds,
  normalizeCatalogExtras,
} from './catalogRows';
import { rankSearchResults } from './searchRanking';

const installed = (id: string, catalogs: unknown[], more: Partial<InstalledAddon> = {}): InstalledAddon => ({
  id,
  manifestUrl: `https://${id}.test/manifest.json`,
  manifest: { id, name: id, catalogs: catalogs as ManifestCatalog[] },
  enabled: true,
  sortOrder: 0,
  ...more,
});
const keys = (rows: CatalogRow[]) => rows.map(({ key }) => key.replace('catalog:', ''));

test('catalogues become rows where their required extras can be filled in', () => {
  const a = installed(
    'a',
    [
      { type: 'movie', id: 'plain' },
      { type: 'movie', id: 'plain', name: 'Again' },
      { type: 'movie', id: 'genre', extra: [{ name: 'genre', options: ['Action', 5] }], extraRequired: ['genre'] },
      { type: 'movie', id: 'search', extraSupported: ['search'] },
      { type: 'movie', id: 'only-search', extra: [{ name: 'search', isRequired: true }] },
      { type: 'movie', id: 'own', extra: [{ name: 'lastVideosIds', isRequired: true }] },
      { type: 5, id: 'odd' },
      null,
    ].filter(Boolean),
  );
  // Add-ons may list their catalogues only in `catalogs`.
  a.manifest.resources = ['stream'];
  const addons = [
    a,
    installed('off', [{ type: 'movie', id: 'x' }], { enabled: false }),
    installed('switched-off', [{ type: 'movie', id: 'x' }], { disabledCapabilities: ['catalog'] }),
    installed('first', [{ type: 'tv', id: 'x' }], { sortOrder: -1 }),
  ];
  expect(
    [buildHomeCatalogRows(addons), buildBrowseCatalogRows(addons), buildSearchCatalogRows(addons)].map(keys),
  ).toEqual([
    ['first:tv:x', 'a:movie:plain', 'a:movie:search'],
    ['first:tv:x', 'a:movie:plain', 'a:movie:genre', 'a:movie:search'],
    ['a:movie:search', 'a:movie:only-search'],
  ]);
  expect(buildBrowseCatalogRows([a])[1]).toMatchObject({ genreOptions: ['Action'], requiredExtras: ['genre'] });
  expect(normalizeCatalogExtras({ type: 'movie', id: 'x', extra: [{ name: 'genre' }], genres: ['War'] })).toEqual([
    { name: 'genre', isRequired: false, options: ['War'] },
  ]);
});

test("the public metadata add-on's stored list of years is continued, from February of each new year on", () => {
  const yearsOf = (addonId: string, options: string[]) =>
    buildBrowseCatalogRows([
      installed(addonId, [{ type: 'movie', id: 'year', extra: [{ name: 'genre', options }] }]),
    ])[0]?.genreOptions;
  vi.useFakeTimers({ now: new Date(2027, 0, 31) });
  expect(yearsOf('com.linvo.cinemeta', ['2026', '2025'])).toEqual(['2026', '2025']);
  vi.setSystemTime(new Date(2028, 1, 2));
  expect(yearsOf('com.linvo.cinemeta', ['2026', '2025'])).toEqual(['2028', '2027', '2026', '2025']);
  expect(yearsOf('com.linvo.cinemeta', ['2027', '2028'])).toEqual(['2027', '2028']);
  expect(yearsOf('other', ['2026', '2025'])).toEqual(['2026', '2025']);
});

test('rows keep their position on Home when their add-on changes its id, unless another add-on has the old id', () => {
  const renamed = installed('v2', [{ type: 'movie', id: 'x' }]);
  renamed.manifest.earlierIds = ['v1'];
  const stored = ['catalog:v1:movie:x', 'continue', 'catalog:v1:movie:gone'];
  expect(migrateRowIds(stored, buildHomeCatalogRows([renamed]))).toEqual(['catalog:v2:movie:x', ...stored.slice(1)]);
  expect(migrateRowIds(stored, buildHomeCatalogRows([renamed, installed('v1', [])]))).toEqual(stored);
});

test('titles of rows and types', () => {
  const titles: [type: string, name: string | undefined, id: string][] = [
    ['series', 'Top', 'top'],
    ['series', 'Apple TV+', ''],
    ['series', 'TV Favourites', ''],
    ['movie', 'Popular Movies', ''],
    ['channel', undefined, ''],
    ['movie', ' ', ''],
    ['anime', undefined, 'new'],
  ];
  expect(titles.map(([type, name, id]) => catalogRowTitle(type, { name, id }))).toEqual([
    'Top TV Shows',
    'Apple TV+ TV Shows',
    'TV Favourites',
    'Popular Movies',
    'Catalog',
    'Movies',
    'new',
  ]);
  expect(['TV', 'constructor', ' '].map(catalogTypeLabel)).toEqual(['Live TV', 'Constructor', 'Other']);
  expect([{ search: ' ', genre: 'R&B', skip: -1 }, { skip: 0 }, undefined].map(buildExtraSegment)).toEqual([
    'genre=R%26B',
    '',
    '',
  ]);
});

type Row = [addonId: string, type: string, id: string, name: string, genres?: string[]];

const rowsOf = (...rows: Row[]) =>
  rows.flatMap(([addonId, type, id, name, genres]) =>
    buildBrowseCatalogRows([installed(addonId, [{ type, id, name, genres }])]),
  );

test('the choices of the browsing screens', () => {
  const rows = rowsOf(
    ['a', 'tv', 'x', 'On Air'],
    ['a', 'series', 'top', 'Popular', ['2024', '1999']],
    ['b', 'movie', 'best', 'Best Films'],
    ['a', 'movie', 'hits', 'Popular', ['Drama', 'War']],
  );
  const [onAir, series, , popular] = rows;
  expect(availableCatalogTypes(rows)).toEqual(['movie', 'series', 'tv']);
  expect(
    buildDiscoverCatalogGroups(rows).map(({ addonId, options }) => [addonId, ...options.map(({ label }) => label)]),
  ).toEqual([
    ['a', 'On Air', 'Popular', 'Popular'],
    ['b', 'Best Films'],
  ]);
  expect(rows.map(isYearGenreCatalog)).toEqual([false, true, false, false]);
  expect(defaultGenreForCatalog({ requiredExtras: ['genre'], genreOptions: ['Drama'] })).toBe('Drama');
  expect(carryCatalogToType(rows, series, 'movie')).toBe(popular);
  expect(carryCatalogToType(rows, onAir, 'movie')).toBe(popular);
  expect(carryCatalogToType(rows, null, 'movie')?.addonId).toBe('b');
  expect([carryGenre(popular, 'War'), carryGenre(popular, 'war'), carryGenre(undefined, 'War')]).toEqual([
    'War',
    '',
    '',
  ]);
  expect([...catalogAddonLabelIds([{ addonId: 'a' }, { addonId: 'com.linvo.cinemeta' }])]).toEqual(['a']);
  expect(catalogAddonLabelIds([{ addonId: 'a' }, { addonId: 'a' }]).size).toBe(0);
  const items = [{ genres: ['Drama', ' '] }, { genres: [], genre: ['drama', 'Comedy '] }];
  expect([localGenreOptions(items), localGenreOptions(items.slice(0, 1))]).toEqual([['Comedy', 'Drama'], []]);
  expect(items.map((item) => matchesLocalGenre(item, ' COMEDY'))).toEqual([false, true]);
});

test('merging a page adds only new titles, and a year matches series that ran in it', () => {
  const shown = [{ id: '1', type: 'movie' }];
  expect(mergeCatalogPage(shown, shown)).toEqual({ items: shown, added: 0 });
  expect(mergeCatalogPage(shown, shown).items).toBe(shown);
  const page = [{ id: '1', type: 'series' }, { id: '2' }, { id: '2' }, { id: '' }];
  expect(mergeCatalogPage(shown, page)).toEqual({ items: [...shown, page[0], page[1]], added: 2 });
  const thisYear = new Date().getFullYear();
  const cases: [string | undefined, string | number][] = [
    ['2014–2019', 2016],
    ['2014-', thisYear],
    ['2014', '2015'],
    ['2014', 2014],
    [undefined, 2014],
    ['TBA', 2014],
    ['2014', 'Classics'],
  ];
  expect(cases.map(([release, year]) => matchesCatalogYear(release, year))).toEqual([
    true,
    true,
    false,
    true,
    true,
    true,
    true,
  ]);
});

test('better matches come first, and a film from two add-ons is listed once', () => {
  const names = [
    'The Office',
    'The Office Party',
    'Office Space',
    'My Office, the Film',
    'Backofficethe',
    'Cheers',
    'Офис',
  ];
  const matches = (query: string, titles: string[]) =>
    rankSearchResults(query, [titles.map((name) => ({ id: name, name }))], () => true).map(({ name }) => name);
  expect(matches('the office', names.toReversed())).toEqual(names.slice(0, 4));
  expect(matches('Amelie', ['Amelie II', 'Amélie'])).toEqual(['Amélie', 'Amelie II']);
  expect(matches('fast & furious', ['Fast & Furious 6', 'Fast and Furious'])[0]).toBe('Fast and Furious');
  expect(matches('जवान', ['अन्य', 'जवान'])).toEqual(['जवान']);
  expect(matches('اخبار', ['مباشر', 'أَخبار', 'Al Jazeera'])).toEqual(['أَخبار', 'Al Jazeera']);
  expect(matches('lodz', ['TV Kraków', 'TV Łódź', 'Ł'])).toEqual(['TV Łódź']);
  expect(matches('24', ['BBC', 'France 24'])).toEqual(['France 24']);
  expect(matches('fice', ['Cheers', 'Office', 'The Fice Files'])).toEqual(['The Fice Files', 'Office']);

  const item = (id: string, name: string, more: object = {}): CatalogItem => ({ id, name, ...more });
  const lists = [
    [item('x1', 'Zebra'), item('tt0133093', 'The Matrix'), item('tt2', 'Matrix Reloaded')],
    [item('own:7', 'The Matrix', { imdb_id: 'tt0133093' }), item('own:8', 'Matrixed')],
    [item('ch1', 'News'), item('ch2', 'Matrix TV')],
  ];
  const ids = (query: string) => rankSearchResults(query, lists, (_, index) => index === 2).map(({ id }) => id);
  expect(ids('matrix')).toEqual(['own:7', 'own:8', 'ch2', 'tt2', 'x1']);
  expect(ids('матрица')).toEqual(['x1', 'own:7', 'ch1', 'own:8', 'ch2', 'tt2']);
  const seasons = ['鬼滅の刃', '鬼滅の刃 遊郭編'].map((name, at) =>
    item(`kitsu:${at}`, name, { imdb_id: 'tt9335498' }),
  );
  expect(rankSearchResults('鬼滅', [seasons])).toEqual(seasons);
});

const respond = (ids: string[], hints = {}, more: object = {}): CatalogResponse => ({
  items: ids.map((id) => ({ id, name: id, ...more })),
  hints,
});

/** A row service that gets its responses from `give`. */
function startRows(
  addons: InstalledAddon[],
  give: (id: string, extras: Record<string, unknown>) => Promise<CatalogResponse> | CatalogResponse,
) {
  const asked: string[] = [];
  /** `blocks` tells by title id whether a title is blocked for kids. Other titles are unknown to all add-ons. */
  const world = { isKid: false, isReceiving: false, blocks: {} as Record<string, KidBlock> };
  const fetchCatalogResponse = async (_: string, __: string, id: string, extras: object = {}) => {
    asked.push(
      [id, ...Object.entries(extras).flatMap(([name, value]) => (value === undefined ? [] : `${name}=${value}`))].join(
        ' ',
      ),
    );
    return give(id, extras as Record<string, unknown>);
  };
  const service = createCatalogRowService({
    addons: {
      fetchCatalogResponse,
      fetchCatalog: async (...query) => (await fetchCatalogResponse(...query)).items,
      getActiveAddons: () => addons,
    },
    profiles: { getActiveProfileIsKid: () => world.isKid },
    titles: { findKidBlockOnce: async (_type, id) => (id in world.blocks ? world.blocks[id] : null) },
    isReceivingCatalog: () => world.isReceiving,
  });
  return { ...service, asked, world };
}

const [row] = rowsOf(['a', 'movie', 'top', 'Top', ['Family', 'War', 'Animation']]) as [CatalogRow];
const inSight = async () => {};
const away = () => Promise.reject(new Error('away'));

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('an empty catalogue is requested again, since its add-on may be waking up', async () => {
  let titles: string[] = [];
  const { fetchCatalogPage } = startRows([], () => respond(titles));
  expect((await fetchCatalogPage(row)).items).toEqual([]);
  titles = ['1'];
  expect((await fetchCatalogPage(row)).items).toHaveLength(1);
});

test('a page is cached as long as its add-on allows, and served stale if a request fails', async () => {
  let next: () => Promise<CatalogResponse> | CatalogResponse = () =>
    respond(['1', '1', ''], { cacheMaxAge: 100, staleRevalidate: 50, staleError: 200 });
  const { fetchCatalogPage, clearCatalogCache, asked } = startRows([], () => next());
  const ids = async (read = 0) => (await fetchCatalogPage(row, { from: [read] })).items.map(({ id }) => id);
  expect(await Promise.all([ids(), ids()])).toEqual([['1'], ['1']]);
  next = away;
  await vi.advanceTimersByTimeAsync(120_000);
  // The stale page is served, while the refresh fails in the background.
  expect([await ids(), asked]).toEqual([['1'], ['top skip=0', 'top skip=0']]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await ids()).toEqual(['1']);
  await vi.advanceTimersByTimeAsync(130_000);
  await expect(ids()).rejects.toThrow('away');
  next = () => respond(['2']);
  expect([await ids(20), asked.at(-1)]).toEqual([['2'], 'top skip=20']);
  const setUpAnew = await fetchCatalogPage({ ...row, baseUrl: 'https://a.test/other-settings' }, { from: [20] });
  expect([setUpAnew.items.length, asked.length]).toEqual([1, 6]);

  // The cache is cleared while a request is pending.
  let finish: (late: CatalogResponse) => void = () => {};
  next = () =>
    new Promise((resolve) => {
      finish = resolve;
    });
  const late = ids();
  clearCatalogCache();
  next = () => respond(['new']);
  expect(await ids()).toEqual(['new']);
  finish(respond(['old']));
  expect([await late, await ids()]).toEqual([['old'], ['new']]);
});

test('a kid gets titles for kids, even if the profile changes during the request', async () => {
  const give = async (_: string, { genre }: Record<string, unknown>) => {
    await new Promise((resolve) => setTimeout(resolve, 100));
    const own = genre === 'Family' ? ['both', 'family'] : ['both', 'cartoon'];
    return {
      ...respond(own, { cacheMaxAge: genre === 'Family' ? 3600 : 120 }),
      items: [...respond(own).items, { id: 'bad', name: 'Bad', genre: ['Horror'] }],
    };
  };
  const { fetchCatalogPage, asked, world } = startRows([], give);
  world.blocks = { both: false, cartoon: true };
  const load = async (isKidAtFirst: boolean, genre?: string) => {
    world.isKid = isKidAtFirst;
    const page = fetchCatalogPage(row, { genre });
    world.isKid = !isKidAtFirst;
    await vi.advanceTimersByTimeAsync(200);
    return (await page).items.map(({ id, genres }) => `${id} ${genres ?? ''}`);
  };
  expect(await load(true)).toEqual(['both Family', 'family Family', 'cartoon Animation']);
  expect(asked).toEqual(['top genre=Family skip=0', 'top genre=Animation skip=0']);
  expect(await load(false)).toEqual(['both ', 'cartoon ', 'bad ']);
  expect([await load(true, 'War'), asked.slice(2)]).toEqual([['both '], ['top skip=0', 'top genre=War skip=0']]);
  await vi.advanceTimersByTimeAsync(119_000);
  await load(true);
  await vi.advanceTimersByTimeAsync(1000);
  await load(true);
  expect(asked.slice(4)).toEqual(['top genre=Family skip=0', 'top genre=Animation skip=0']);
});

test('a title without clear genres is shown to a kid only after a look-up', async () => {
  const addon = installed('a', [{ type: 'movie', id: 'top', extraSupported: ['search'] }]);
  const genres = { fine: '', horror: '', nobody: '', later: '', bad: 'Terror', cartoon: 'Animation', ufo: 'Sci-Fi' };
  const items = Object.entries(genres).map(([id, genre]) => ({ id, name: id, genres: genre ? [genre] : [] }));
  const give = () => ({ ...respond([]), items });
  const { fetchCatalogPage, searchCatalogs, asked, world } = startRows([addon], give);
  world.isKid = true;
  world.blocks = { fine: false, horror: true, bad: true, later: undefined };
  const [plain] = buildHomeCatalogRows([addon]) as [CatalogRow];
  const ids = (items: CatalogItem[]) => items.map(({ id }) => id);
  expect(ids((await fetchCatalogPage(plain)).items)).toEqual(['fine', 'cartoon', 'ufo']);
  expect(ids(await searchCatalogs('x'))).toEqual(['fine', 'cartoon', 'ufo']);
  // A failed look-up is repeated next time.
  world.blocks.later = false;
  expect(ids((await fetchCatalogPage(plain)).items)).toContain('later');
  expect(ids(await searchCatalogs('x'))).toContain('later');
  await fetchCatalogPage(plain);
  expect(asked).toHaveLength(4);
  // A catalogue with genres in another language is not requested.
  expect((await fetchCatalogPage({ ...plain, key: 'cine', genreOptions: ['Terror'] })).items).toEqual([]);
  expect(asked).toHaveLength(4);
  // A look-up that never ends doesn't block the other titles.
  world.blocks.fine = new Promise(() => {}) as never;
  const late = searchCatalogs('y');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(ids(await late)).toEqual(['later', 'cartoon', 'ufo']);
});

test('paging for a kid continues each genre separately, and Home loads several pages to fill a row', async () => {
  const CARTOONS = 5;
  const give = (id: string, { genre, skip = 0 }: Record<string, unknown>) => {
    const at = Number(skip);
    const left = genre === 'Animation' ? CARTOONS - at : 300 - at;
    const items = Array.from({ length: Math.max(0, Math.min(20, left)) }, (_, index) => ({
      id: `${id} ${genre} ${at + index}`,
      name: '',
      genres: [(at + index) % 10 === 0 ? 'Family' : 'Horror'],
    }));
    return { ...respond([]), items };
  };
  const { fetchCatalogPage, fetchCatalogRowsProgressive, asked, world } = startRows([], give);
  world.isKid = true;
  const first = await fetchCatalogPage(row);
  expect([first.items.length, first.next]).toEqual([3, [20, CARTOONS]]);
  await fetchCatalogPage(row, { from: first.next! });
  expect(asked.slice(2)).toEqual(['top genre=Family skip=20', `top genre=Animation skip=${CARTOONS}`]);
  const plain = { ...row, key: 'plain', genreOptions: ['2025', '2024'] };
  const starts: unknown[] = [];
  const resolveStart = async () =>
    fetchCatalogRowsProgressive(
      [plain],
      (_, { items, next }, isDone) => starts.push([items.length, next, isDone]),
      inSight,
    );
  await resolveStart();
  world.isKid = false;
  await resolveStart();
  expect(starts).toEqual([
    // Each page is shown while the next one loads.
    ...[2, 4, 6, 8, 10].map((count) => [count, [10 * count], false]),
    [10, [100], true],
    [20, null, true],
  ]);
});

test('rows load six at a time, and add-ons that never respond do not block the others', async () => {
  let underWay = 0;
  let most = 0;
  const give = async (id: string) => {
    underWay += 1;
    most = Math.max(most, underWay);
    const thinksMs = Number(/^after (\d+)/.exec(id)?.[1] ?? 100);
    await new Promise((resolve) => setTimeout(resolve, id === 'dead' ? 15_000 : thinksMs));
    underWay -= 1;
    return id === 'dead' ? away() : respond([id]);
  };
  const { fetchCatalogRowsProgressive } = startRows([], give);
  const run = async (rows: CatalogRow[]) => {
    const began = Date.now();
    const times: number[] = [];
    const result = fetchCatalogRowsProgressive(rows, () => times.push(Date.now() - began), inSight);
    await vi.advanceTimersByTimeAsync(100_000);
    return { ...(await result), count: times.length, last: times.at(-1) };
  };
  const fourteen = Array.from({ length: 14 }, (_, at) => `row${at}`);
  expect(await run(rowsOf(...fourteen.map((id): Row => ['a', 'movie', id, id])))).toEqual({
    failed: 0,
    count: 14,
    last: 300,
  });
  const thinking = (ms: number, count: number) =>
    rowsOf(...fourteen.slice(0, count).map((id): Row => ['a', 'movie', `after ${ms} ${id}`, id]));
  // Two tasks start at once. The others follow when these are done, or after 1000 ms.
  expect(await run(thinking(700, 14))).toMatchObject({ count: 14, last: 3 * 700 });
  expect(await run(thinking(2000, 6))).toMatchObject({ count: 6, last: 3000 });
  await run(thinking(2000, 14));
  expect(most).toBe(6);
  const twenty = Array.from({ length: 20 }, (_, at) => (at < 10 ? 'dead' : 'alive'));
  const many = twenty.flatMap((id, at) => rowsOf([`addon${at}`, 'movie', id, id], [`addon${at}`, 'series', id, id]));
  const { failed, count, last } = await run(many);
  expect([failed, count]).toEqual([20, 20]);
  expect(last).toBeLessThan(3000);
});

test('on a slow network two rows load at a time, and the next ones wait until Home is visible', async () => {
  let underWay = 0;
  const startedWith: number[] = [];
  const give = async (id: string) => {
    startedWith.push(++underWay);
    world.isReceiving = false;
    await new Promise((resolve) => setTimeout(resolve, 600));
    world.isReceiving = true;
    await new Promise((resolve) => setTimeout(resolve, 4000));
    underWay -= 1;
    return respond([id]);
  };
  const { fetchCatalogRowsProgressive, world } = startRows([], give);
  let see = () => {};
  const seen = new Promise<void>((resolve) => {
    see = resolve;
  });
  const rows = rowsOf(...['a', 'b', 'c', 'd', 'e', 'f'].map((id): Row => [id, 'tv', id, id]));
  const result = fetchCatalogRowsProgressive(
    rows,
    () => {},
    () => seen,
  );
  await vi.advanceTimersByTimeAsync(60_000);
  expect(startedWith).toEqual([1, 2]);
  see();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await result, startedWith.length, Math.max(...startedWith)]).toEqual([{ failed: 0 }, 6, 2]);
});

test('a search emits partial results, ignores failed catalogues, and is cached once all have responded', async () => {
  const search = ['search'];
  const addons = [
    installed('a', [{ type: 'movie', id: 'films', extraSupported: search }]),
    installed('b', [
      { type: 'tv', id: 'channels', extraSupported: search },
      { type: 'movie', id: 'broken', extraSupported: search },
    ]),
  ];
  let isBroken = true;
  const give = async (id: string) => {
    if (id === 'broken') return isBroken ? away() : respond(['Matrix 2']);
    await new Promise((resolve) => setTimeout(resolve, id === 'films' ? 200 : 100));
    return respond(id === 'films' ? ['Other', 'Matrix'] : ['News', 'Matrix 24']);
  };
  const { searchCatalogs, asked } = startRows(addons, give);
  const partials: string[][] = [];
  const found = searchCatalogs(' matrix ', undefined, (items) => partials.push(items.map(({ id }) => id)));
  const same = searchCatalogs('matrix', null, () => partials.push(['nobody asked for these']));
  await vi.advanceTimersByTimeAsync(300);
  expect(partials).toEqual([['Matrix 24'], ['Matrix', 'Matrix 24', 'Other']]);
  expect((await found).map(({ id, type }) => `${type} ${id}`)).toEqual(['movie Matrix', 'tv Matrix 24', 'movie Other']);
  expect(await same).toEqual(await found);
  expect(await searchCatalogs('  ')).toEqual([]);
  expect(asked).toEqual(['films search=matrix', 'channels search=matrix', 'broken search=matrix']);
  isBroken = false;
  const whole = searchCatalogs('matrix');
  await vi.advanceTimersByTimeAsync(300);
  expect(await whole).toHaveLength(4);
  expect(await searchCatalogs('matrix')).toEqual(await whole);
  expect(asked).toHaveLength(6);
  await vi.advanceTimersByTimeAsync(300_000);
  void searchCatalogs('matrix', 'tv');
  void searchCatalogs('matrix');
  await vi.advanceTimersByTimeAsync(300);
  expect(asked).toHaveLength(10);
});

test('a search runs again after an add-on is installed, and after one without any response', async () => {
  const searchable = (id: string) => installed(id, [{ type: 'movie', id, extraSupported: ['search'] }]);
  const addons = [searchable('a')];
  let isOffline = true;
  const { searchCatalogs } = startRows(addons, async (id) => (isOffline ? away() : respond([id])));
  const ids = async () => (await searchCatalogs('matrix')).map(({ id }) => id);
  await expect(ids()).rejects.toThrow('No add-on answered');
  isOffline = false;
  expect(await ids()).toEqual(['a']);
  addons.push(searchable('b'));
  expect(await ids()).toEqual(['a', 'b']);
});

test('an anime that is listed by its other name is found', async () => {
  const addons = ['anime', 'tv'].map((type) => installed(type, [{ type, id: type, extraSupported: ['search'] }]));
  const { searchCatalogs } = startRows(addons, (id) => respond([`進撃の巨人 ${id}`]));
  expect((await searchCatalogs('attack on titan')).map(({ id }) => id)).toEqual(['進撃の巨人 anime']);
});

test('a search for series or films includes anime, unless they are listed under their IMDb id already', async () => {
  const addons = ['anime', 'series'].map((type) => installed(type, [{ type, id: type, extraSupported: ['search'] }]));
  const anime: CatalogItem[] = [
    { id: 'kitsu:1', imdb_id: 'tt1', type: 'series' },
    { id: 'kitsu:2', imdb_id: 'tt2', type: 'series' },
    { id: 'tt3', imdb_id: 'tt3', type: 'series' },
    { id: 'kitsu:4', type: 'movie' },
    { id: 'kitsu:6', imdb_id: 'tt1', type: 'series', name: 'Kite 2nd Season' },
    { id: 'kitsu:7', imdb_id: 'tt1', type: 'series', name: 'Tako' },
    { id: 'kitsu:8', type: 'series', name: 'Harbour' },
  ];
  const { searchCatalogs } = startRows(addons, (id) => {
    const items = id === 'anime' ? anime : [{ id: 'tt5' }, { id: 'tt1' }];
    return { items: items.map((item) => ({ name: 'Kite', ...item })), hints: {} };
  });
  const find = async (type?: string, query = 'kite') => (await searchCatalogs(query, type)).map(({ id }) => id);
  expect(await find('series')).toEqual(['kitsu:2', 'tt5', 'tt3', 'tt1', 'kitsu:6', 'kitsu:7']);
  expect(await find('movie')).toEqual(['kitsu:4']);
  const partials: string[][] = [];
  await searchCatalogs('dragon', 'movie', (items) => partials.push(items.map(({ id }) => id)));
  expect([...partials, await find('movie', 'dragon')]).toEqual([['kitsu:4'], ['kitsu:4']]);
  expect(await find()).toEqual(['kitsu:1', 'tt5', 'kitsu:2', 'tt3', 'kitsu:4', 'kitsu:6', 'kitsu:7', 'kitsu:8']);
});

test('a search without results throws if an add-on has not responded', async () => {
  const addons = ['a', 'b'].map((id) => installed(id, [{ type: 'movie', id, extraSupported: ['search'] }]));
  const { searchCatalogs } = startRows(addons, async (id) => (id === 'a' ? away() : respond([])));
  await expect(searchCatalogs('matrix')).rejects.toMatchObject({ hasAnswers: true });
});
