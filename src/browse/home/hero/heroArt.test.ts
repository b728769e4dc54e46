import { expect, test } from 'vitest';
import { ARTWORK_BASE_URL, TMDB_IMAGE_BASE_URL } from '#/cards/artwork/imageHosts';
import {
  createHeroArtResolver,
  HERO_ART_MAX_ENTRIES,
  HERO_ART_NONE_TTL_MS,
  HERO_ART_TTL_MS,
  heroArtLookupIndices,
  heroBackgrounds,
  heroFallbackBackdrop,
  heroLayerSource,
  pickHeroArt,
} from './heroArt';

const poster = (file_path: string, vote_average: number, vote_count: number, iso_639_1: string | null = null) => ({
  file_path,
  vote_average,
  vote_count,
  iso_639_1,
});

test('picks the best-rated textless poster with enough votes', () => {
  const posters = [
    poster('/titled', 9, 90, 'en'),
    poster('/unknown', 9, 3),
    poster('/few', 7, 10),
    poster('/many', 7, 20, 'xx'),
    poster('/poor', 4.9, 99),
    poster('elsewhere', 9, 99),
  ];
  expect(pickHeroArt({ posters })).toBe('/many');
  expect(pickHeroArt({ posters: posters.slice(4) })).toBeNull();
  expect(pickHeroArt(null)).toBeNull();
});

function createWorld() {
  const world = {
    now: 1000,
    stored: 'broken' as string | null,
    requests: [] as string[],
    found: { movie_results: [{ id: 1 }], tv_results: [{ id: 2 }] } as unknown,
    posters: [poster('/p', 8, 9)],
    open: () =>
      createHeroArtResolver({
        async find(imdbId) {
          world.requests.push(imdbId);
          if (world.found instanceof Error) throw world.found;
          return world.found;
        },
        async images(kind, id) {
          world.requests.push(`${kind} ${id}`);
          return { posters: world.posters };
        },
        load: () => world.stored,
        save: (text) => {
          world.stored = text;
        },
        now: () => world.now,
      }),
  };
  return world;
}

test('concurrent look-ups share one request, and its result survives a restart', async () => {
  const world = createWorld();
  const art = world.open();
  const paths = await Promise.all([art.start('tt1', 'series').promise, art.start('tt1', 'series').promise]);
  expect(paths).toEqual(['/p', '/p']);
  expect(world.requests).toEqual(['tt1', 'tv 2']);

  world.now += HERO_ART_TTL_MS - 1;
  expect(world.open().peek('tt1')).toEqual({ path: '/p' });
  world.now += 1;
  expect(world.open().peek('tt1')).toBeUndefined();
});

test('a missing poster is cached for a week, a failure not at all', async () => {
  const world = createWorld();
  const art = world.open();
  world.found = new Error('offline');
  expect(await art.start('tt1', 'movie').promise).toBeUndefined();
  expect(art.peek('tt1')).toBeUndefined();

  world.found = { movie_results: [] };
  expect(await art.start('tt1', 'movie').promise).toBeNull();
  world.now += HERO_ART_NONE_TTL_MS - 1;
  expect(art.peek('tt1')).toEqual({ path: null });
  world.now += 1;
  expect(art.peek('tt1')).toBeUndefined();
});

test('the oldest look-ups are evicted', async () => {
  const world = createWorld();
  const art = world.open();
  for (let title = 0; title <= HERO_ART_MAX_ENTRIES; title++) await art.start(`tt${title}`, 'movie').promise;
  expect([art.peek('tt0'), art.peek('tt1')]).toEqual([undefined, { path: '/p' }]);
});

test('only the visible slide and the next one look up art', () => {
  expect([heroArtLookupIndices(5, 7), heroArtLookupIndices(5, -1), heroArtLookupIndices(1, 0)]).toEqual([
    [2, 3],
    [4, 0],
    [0],
  ]);
  expect(heroArtLookupIndices(0, 0)).toEqual([]);
});

const none = { uri: null, settled: true };
const waiting = { uri: null, settled: false };

test.each([
  ['a wide area shows the backdrop', { wantsArt: false, art: waiting, backdropSettled: true }, 'backdrop', true],
  [
    'a tall area shows its art',
    { wantsArt: true, art: { uri: 'art', settled: true }, backdropSettled: false },
    'art',
    true,
  ],
  ['a tall area waits for its art', { wantsArt: true, art: waiting, backdropSettled: true }, null, false],
  [
    'a tall area without art shows the backdrop',
    { wantsArt: true, art: none, backdropSettled: true },
    'backdrop',
    true,
  ],
  ['nothing shows while the backdrop may change', { wantsArt: true, art: none, backdropSettled: false }, null, false],
])('the image of a hero: %s', (_, info, uri, settled) => {
  expect(heroLayerSource({ ...info, backdrop: 'backdrop' })).toEqual({ uri, settled });
});

const tmdb = (size: string) => `${TMDB_IMAGE_BASE_URL}/t/p/${size}/b.jpg`;

test.each([
  ['the backend has a better one', { logo: 'l', backdrop: tmdb('w300') }, false, 1200, tmdb('w1280')],
  ['in the size of the screen', { logo: 'l', backdrop: tmdb('w300') }, false, 2500, tmdb('original')],
  ['the better one is not used without a logo', { backdrop: tmdb('w300') }, true, 1200, 'own'],
  ['the backend has none', undefined, false, 1200, 'own'],
])('the backdrop of a hero: %s', (_, enrich, awaitsBackdrop, pxWidth, uri) => {
  expect(heroFallbackBackdrop({ own: 'own', enrich, awaitsBackdrop, pxWidth })).toEqual({ uri, settled: true });
});

test('no backdrop is chosen while waiting for the backend', () => {
  const info = { own: 'own', enrich: undefined, awaitsBackdrop: true, pxWidth: 1200 };
  expect(heroFallbackBackdrop(info)).toEqual({ uri: null, settled: false });
});

test("a hero takes the title's own background, or else the artwork service's large one", () => {
  const background = 'https://a.org/background/medium/x';
  const large = `${ARTWORK_BASE_URL}/background/large/tt1/img`;
  expect(heroBackgrounds({ id: 'tt1', background })).toEqual([background, large]);
  expect(heroBackgrounds({ id: 'own:1', background })).toEqual([background]);
});
