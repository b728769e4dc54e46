import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import type { AddonMeta, CatalogRow, InstalledAddon } from '../addonTypes';
import { createCatalogService } from './catalogService';
import { isKidSafeMeta, kidGenresOf, kidSafeRows } from './kidSafe';
import { metaList, normalizeMetaLists } from './metaLists';
import { detailsTypeLabel, metaTypeCandidates, usesChannelLayout } from './titleTypes';

const meta = (id: string, more: object = {}): AddonMeta => ({ id, name: id, ...more });

/** A service whose add-ons and backend respond as set in `world`. */
function start(storage = createStorage(createMemoryStore())) {
  const asked: string[] = [];
  const world = {
    isKid: false,
    list: [] as InstalledAddon[],
    addons: (_type: string, _id: string): AddonMeta | null => null,
    publicAddon: (_path: string): unknown => ({}),
    api: (_path: string, _body?: unknown): unknown => ({ success: true, data: {} }),
  };
  const respond = async (path: string, give: () => unknown) => {
    asked.push(path);
    return { data: give() } as never;
  };
  const service = createCatalogService({
    addons: {
      async resolveMeta(type, id) {
        asked.push(`${type}/${id}`);
        return world.addons(type, id);
      },
      metaCacheHints: (found) => (found as { hints?: object }).hints ?? {},
      declaresMetaType: (type) => type === 'anime',
      getInstalledAddons: () => world.list,
      getMetaAddons: () => world.list,
    },
    publicMeta: { get: (path) => respond(path, () => world.publicAddon(path)) },
    api: {
      get: (path: string) => respond(path, () => world.api(path)),
      post: (path: string, body: unknown) => respond(path, () => world.api(path, body)),
    } as never,
    profiles: { getActiveProfileIsKid: () => world.isKid },
    storage,
  });
  return { ...service, asked, world };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('the metadata sources change with the add-ons, and on a kid’s profile', () => {
  const { getMetadataSources, world } = start();
  const before = getMetadataSources();
  world.isKid = true;
  const forKid = getMetadataSources();
  world.list = [{ manifestUrl: 'https://a/manifest.json' } as InstalledAddon];
  expect(new Set([before, forKid, getMetadataSources()]).size).toBe(3);
});

test('a title is requested with every type that it may have, and a film from the public add-on last', async () => {
  const { getMetadata, asked, world } = start();
  world.publicAddon = () => ({ meta: meta('tt1', { genres: 'Drama, War ' }) });
  expect((await getMetadata('movie', 'tt1'))?.genres).toEqual(['Drama', 'War']);
  expect(await getMetadata('channel', 'x')).toBeNull();
  expect(await getMetadata('anime', 'kitsu:1')).toBeNull();
  world.publicAddon = () => {
    throw new Error('away');
  };
  expect(await getMetadata('series', 'a/b')).toBeNull();
  expect(asked).toEqual([
    'movie/tt1',
    '/meta/movie/tt1.json',
    'channel/x',
    'series/x',
    'movie/x',
    'anime/kitsu:1',
    'series/a/b',
    '/meta/series/a%2Fb.json',
  ]);
});

test('an unknown title returns null, and a failed request throws', async () => {
  const { getMetadata, getMetadataOrThrow, isKidBlocked, world } = start();
  expect(await getMetadataOrThrow('movie', 'tt1')).toBeNull();
  world.addons = () => {
    throw new Error('away');
  };
  await expect(getMetadataOrThrow('movie', 'tt1')).rejects.toThrow('away');
  await expect(getMetadataOrThrow('tv', 'x')).rejects.toThrow('away');
  world.isKid = true;
  expect([await getMetadata('movie', 'tt1'), await isKidBlocked('movie', 'tt1')]).toEqual([null, false]);
  world.publicAddon = () => ({ meta: meta('tt1') });
  expect((await getMetadataOrThrow('movie', 'tt1'))?.id).toBe('tt1');
  world.addons = () => null;
  world.publicAddon = () => '<html>Please log in';
  await expect(getMetadataOrThrow('movie', 'tt2')).rejects.toThrow('did not answer');
});

test('add-ons that are installed during a request are asked too', async () => {
  const { getMetadata, world } = start();
  world.publicAddon = () => {
    world.list = [];
    world.addons = (_, id) => meta(id);
    return {};
  };
  expect((await getMetadata('series', 'tt1'))?.id).toBe('tt1');
});

test('a title is cached for its time, and served stale while no add-on has it', async () => {
  const { getMetadata, peekCachedMeta, asked, world } = start();
  const hints = { cacheMaxAge: 600, staleError: 1000 };
  world.addons = (_, id) => (id === 'gone' ? meta(id) : meta(id, { hints }));
  await Promise.all([getMetadata('movie', 'a'), getMetadata('movie', 'a'), getMetadata('movie', 'gone')]);
  expect(asked).toHaveLength(2);
  world.addons = () => null;
  await vi.advanceTimersByTimeAsync(601_000);
  expect([(await getMetadata('movie', 'a'))?.id, await getMetadata('movie', 'gone')]).toEqual(['a', null]);
  expect([peekCachedMeta('movie', 'a')?.id, peekCachedMeta('movie', 'gone')]).toEqual(['a', undefined]);
  await vi.advanceTimersByTimeAsync(1_000_000);
  expect(await getMetadata('movie', 'a')).toBeNull();

  world.addons = (_, id) => meta(id);
  for (let at = 0; at <= 150; at++) await getMetadata('movie', `tt${at}`);
  expect([peekCachedMeta('movie', 'tt0'), peekCachedMeta('movie', 'tt1')?.id]).toEqual([undefined, 'tt1']);
});

test('a series without episodes is cached for seconds only, whatever its add-on allows', async () => {
  const { getMetadata, world } = start();
  const hints = { cacheMaxAge: 86_400 };
  world.addons = (_, id) => meta(id, { hints, videos: [] });
  await getMetadata('series', 'tt1');
  world.addons = (_, id) => meta(id, { hints, videos: [{ id: 'tt1:1:1' }] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect((await getMetadata('series', 'tt1'))?.videos).toHaveLength(1);
});

test('a kid sees no title that is not for kids, even if an adult has just opened it', async () => {
  const { getMetadata, isKidBlocked, world } = start();
  world.addons = (_, id) => (id === 'unknown' ? null : meta(id, { genres: id === 'crime' ? 'Drama, Crime ' : [] }));
  expect([await isKidBlocked('movie', 'crime'), (await getMetadata('movie', 'crime'))?.id]).toEqual([false, 'crime']);
  world.isKid = true;
  const ids = ['crime', 'fine', 'unknown'];
  expect(await Promise.all(ids.map((id) => isKidBlocked('movie', id)))).toEqual([true, false, false]);
  expect((await Promise.all(ids.map((id) => getMetadata('movie', id)))).map((found) => found?.id)).toEqual([
    undefined,
    'fine',
    undefined,
  ]);
});

test('without genres in English, the public add-on decides whether a title is for kids', async () => {
  const { findKidBlock, findKidBlockOnce, asked, world } = start();
  world.isKid = true;
  world.addons = (_, id) => meta(id, { genres: { tt1: 'Terror', tt2: 'Animación', tt4: 'Comedy' }[id] });
  world.publicAddon = (path) => ({ meta: meta('tt', { genres: path.includes('tt2') ? 'Animation' : 'Horror' }) });
  const ids = ['tt1', 'tt2', 'tt3', 'tt4'];
  expect(await Promise.all(ids.map((id) => findKidBlock('movie', id)))).toEqual([true, false, true, false]);
  expect(asked.filter((path) => path.startsWith('/'))).toHaveLength(3);
  // `findKidBlockOnce` reuses the results.
  asked.length = 0;
  expect(await Promise.all(ids.map((id) => findKidBlockOnce('movie', id)))).toEqual([true, false, true, false]);
  expect(asked).toEqual([]);
  world.publicAddon = () => {
    throw new Error('away');
  };
  expect(await findKidBlock('movie', 'tt5')).toBeUndefined();
});

test('genres in other languages do not make a title suitable for kids', async () => {
  const { findKidBlock, isFoundForKids, world } = start();
  world.isKid = true;
  const genres: Record<string, string[]> = {
    'es:1': ['Terror', 'Drama'],
    'jp:1': ['ホラー'],
    'de:1': ['Animation', 'Familie'],
    none: [],
    tt1: ['Terror'],
  };
  world.addons = (_, id) => meta(id, { genres: genres[id] });
  world.publicAddon = () => ({ meta: meta('tt1', { genres: 'Horror' }) });
  const ids = Object.keys(genres);
  expect(await Promise.all(ids.map((id) => findKidBlock('movie', id)))).toEqual([null, null, false, false, true]);
  expect(await Promise.all(ids.map((id) => isFoundForKids('movie', id)))).toEqual([false, false, true, true, false]);
});

test('kid blocks persist offline, after a restart and without the add-on that had the title', async () => {
  const storage = createStorage(createMemoryStore());
  const online = start(storage);
  online.world.isKid = true;
  online.world.addons = (_, id) => (id === 'unknown' ? null : meta(id, { genres: id === 'crime' ? ['Crime'] : [] }));
  const ids = ['crime', 'fine', 'unknown'];
  for (const id of ids) await online.findKidBlock('movie', id);

  const later = start(storage);
  later.world.isKid = true;
  const found = () => Promise.all([...ids, 'new'].map((id) => later.findKidBlock('movie', id)));
  // Titles that no add-on ever had don't count as suitable for kids.
  expect(await found()).toEqual([true, false, null, null]);
  later.world.addons = () => {
    throw new Error('away');
  };
  expect(await found()).toEqual([true, false, undefined, undefined]);
});

test.each([
  [false, { genres: ['Drama', 'WAR'] }],
  [false, { genres: ['War & Politics'] }],
  [false, { genres: ['Horror/Thriller'] }],
  [false, { genres: ['Adult Animation'] }],
  [true, { genres: ['Young Adult', 'Warm and Cosy'] }],
  [false, { name: 'Sex and the City' }],
  [true, { name: 'Essex Boys', description: 'A murderer? No, sexy hats.' }],
  [false, { name: 'Fun', description: 'He hunts a Serial Killer.' }],
  [true, { genres: null, name: undefined }],
  [false, { genre: ['Horror'] }],
  [false, { links: [{ category: 'Genres', name: 'Horror' }] }],
  [true, { links: [{ category: 'Similar', name: 'War' }] }],
])('for kids: %s, %o', (isSafe, info) => {
  expect(isKidSafeMeta(info)).toBe(isSafe);
});

test('a catalogue is asked for its own names of genres for kids', () => {
  const options = ['Adult Animation', 'Crime', 'Family Drama', 'Kids & Family', 'FAMILY', 'animation'];
  expect(kidGenresOf({ type: 'series', genreOptions: options })).toEqual(['Kids & Family', 'FAMILY', 'animation']);
  expect(kidGenresOf({ type: 'movie', genreOptions: ['Comedy', 'For Children'] })).toEqual(['For Children']);
  expect(kidGenresOf({ type: 'movie', genreOptions: ['Acción', 'Crimen', 'Familia', 'Terror'] })).toEqual([]);
  const readWhole = [
    { type: 'movie', genreOptions: ['2025', '2024'] },
    { type: 'movie', genreOptions: [] },
    { type: 'tv', genreOptions: ['News', 'Sport'] },
  ];
  expect(readWhole.map(kidGenresOf)).toEqual([null, null, null]);
});

test.each([
  [true, {}],
  [true, { title: 'Young Adult' }],
  [true, { title: 'Es war einmal in Essex' }],
  [false, { title: 'Adults Only' }],
  [false, { title: '18+' }],
  [false, { type: 'Porn' }],
  [false, { addonName: 'XXX Tube' }],
])('a kid is offered a catalogue: %s, %o', (isOffered, names) => {
  const row = { type: 'movie', title: 'Popular', addonName: 'Lists', genreOptions: [], requiredExtras: [], ...names };
  expect(kidSafeRows([row as unknown as CatalogRow])).toHaveLength(isOffered ? 1 : 0);
});

test('a kid is offered no genre that would be empty or is not understood', () => {
  const offered = (type: string, genreOptions: string[], ...requiredExtras: string[]) =>
    kidSafeRows([{ type, genreOptions, requiredExtras } as unknown as CatalogRow]).map((row) => [
      row.genreOptions.join(),
      row.requiredExtras.join(),
    ]);
  expect(offered('movie', ['Comedy', 'War & Politics', 'Young Adult', 'Family'])).toEqual([
    ['Comedy,Young Adult,Family', ''],
  ]);
  // If no genre is made for kids, the catalogue requires a genre, since it would be empty without one.
  expect(offered('movie', ['Abenteuer', 'Sci-Fi & Fantasy', 'Krimi', 'ホラー'])).toEqual([
    ['Sci-Fi & Fantasy', 'genre'],
  ]);
  expect(offered('movie', ['Acción', 'Terror'])).toEqual([]);
  expect(offered('movie', ['2025', '2024'], 'genre')).toEqual([['2025,2024', 'genre']]);
  expect(offered('movie', [], 'genre')).toEqual([['', 'genre']]);
  expect(offered('tv', ['Noticias', 'Adult'])).toEqual([['Noticias', '']]);
  expect(offered('tv', ['Adult'], 'genre')).toEqual([]);
});

test('the backend only gets valid ids, and an unsuccessful response throws', async () => {
  const { asked, world, ...service } = start();
  world.api = (_, body) => ({ success: true, data: (body as { ids: string[] } | undefined)?.ids ?? null });
  const ids = Array.from({ length: 60 }, (_, at) => `tt${at}`);
  world.api = (_, body) => ({ data: { count: (body as { ids: string[] }).ids.length } });
  expect(await service.enrichMetadata(['x', 'tt0', ...ids])).toEqual({ count: 50 });
  expect(await service.enrichMetadata(['x'])).toEqual({});
  expect(await Promise.all([service.getPerson(0), service.getPerson(1.5)])).toEqual([null, null]);
  expect(await service.getSimilar('tt12abc', 'movie')).toEqual([]);
  expect(asked).toEqual(['/metadata/enrich']);

  world.api = () => ({ success: true, data: { imdbId: null } });
  expect(await service.resolveTrackingIdOrThrow('series', 'kitsu:1', 'tt1')).toBeNull();
  world.api = () => ({ data: { imdbId: 'tt1' } });
  expect(await service.resolveTrackingIdOrThrow('series', 'kitsu:1')).toBeNull();
  expect(asked.slice(1)).toEqual(['/metadata/resolve-id/series/kitsu%3A1?imdbHint=tt1']);
  await expect(service.resolveTrackingIdOrThrow('series', 'kitsu:2')).rejects.toThrow('resolve-id did not answer');
  await expect(service.getEpisodeMap('kitsu:2')).rejects.toThrow('episode-map did not answer');
  world.api = () => ({ success: true, data: { status: 'mapped', imdbId: 'tt1', simklId: 7 } });
  expect([await service.getEpisodeMap('kitsu:2'), await service.getAnimeSimklId('kitsu:2')]).toEqual([
    { imdbId: 'tt1', episodes: [] },
    7,
  ]);
});

test('types and lists in the forms that add-ons give them', () => {
  expect([metaTypeCandidates('tv', false), metaTypeCandidates('tv', true), metaTypeCandidates('', false)]).toEqual([
    ['tv', 'series', 'movie'],
    ['tv'],
    ['series', 'movie'],
  ]);
  expect([' tv ', '', 'anime', 'movie', undefined].map(detailsTypeLabel)).toEqual([
    'TV',
    'Series',
    'Anime',
    'Movie',
    'Series',
  ]);
  expect([usesChannelLayout('tv', { videos: [] }), usesChannelLayout('tv', { videos: [{ id: '1' }] })]).toEqual([
    true,
    false,
  ]);
  expect([metaList(' a ,, b'), metaList(['a ', 5, ' ']), metaList(5)]).toEqual([['a', 'b'], ['a'], []]);
  expect(normalizeMetaLists(meta('x', { cast: null, genres: 'A' }))).toEqual({
    id: 'x',
    name: 'x',
    cast: null,
    genres: ['A'],
  });
});
