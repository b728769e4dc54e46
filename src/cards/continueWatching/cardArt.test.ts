import { expect, test } from 'vitest';
import { type ContinueArt, cardArtView, createCardArtCache } from './cardArt';

const DAY = 24 * 60 * 60 * 1000;

function createWorld(stored: unknown = null) {
  const entries = new Map<string, unknown>([['kinzo.cardArt.v2', stored]]);
  const world = {
    now: 0,
    requested: [] as string[],
    respond: async (): Promise<unknown> => ({ logo: 'http://a.org/l', backdrop: '', year: 1999 }),
    open: () =>
      createCardArtCache({
        storage: {
          getJSON: <Value>(key: string) => (entries.get(key) ?? null) as Value | null,
          setJSON: (key, value) => void entries.set(key, JSON.parse(JSON.stringify(value))),
          removeItem: (key) => void entries.delete(key),
        },
        fetchArt: (id) => {
          world.requested.push(id);
          return world.respond();
        },
        now: () => world.now,
      }),
  };
  return world;
}

test('all cards of a title share one request, cached for a week, also across restarts', async () => {
  const world = createWorld('broken');
  const cache = world.open();
  expect(cache.peek('tt1')).toBeUndefined();
  await Promise.all([cache.load('tt1'), cache.load('tt1')]);
  await cache.load('tt1');
  expect(world.requested).toEqual(['tt1']);
  const again = world.open();
  expect(again.peek('tt1')).toMatchObject({ logo: 'https://a.org/l', year: 1999 });
  world.now = 7 * DAY;
  expect(again.peek('tt1')).toBeUndefined();
});

test('caches null responses, but no errors', async () => {
  const world = createWorld();
  const cache = world.open();
  world.respond = async () => {
    throw new Error('offline');
  };
  expect(await cache.load('tt1')).toBeNull();
  expect(cache.peek('tt1')).toBeUndefined();
  world.respond = async () => null;
  expect(await cache.load('tt1')).toBeNull();
  expect(cache.peek('tt1')).toBeNull();
});

test.each<[ContinueArt, object]>([
  ['pending', { backdrop: undefined, logo: undefined, ready: false }],
  [null, { backdrop: 'fallback', logo: undefined, ready: true }],
  [{ logo: 'l' }, { backdrop: 'fallback', logo: undefined, ready: true }],
  [
    { logo: 'l', backdrop: 'b' },
    { backdrop: 'b', logo: 'l', ready: true },
  ],
  [
    { logo: 'l', backdrop: 'b', backdropHasTitle: true },
    { backdrop: 'b', logo: undefined, ready: true },
  ],
])('a wide card with the art %j', (art, view) => {
  expect(cardArtView(art, 'fallback')).toEqual(view);
});
