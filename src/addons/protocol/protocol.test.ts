import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStorage } from '#/core/storage';
import { HttpFailure, type HttpFunction } from '#/platform/http';
import { createMemoryStore } from '#/platform/storage/store';
import { createAddonService } from '../addonService';
import type { AddonStream, InstalledAddon } from '../addonTypes';
import { createAddonHttp } from './addonHttp';
import {
  cacheDecision,
  cachePolicy,
  cacheServesOnError,
  countryHiddenLine,
  inAppVideoId,
  isScheduledVideo,
  manifestTracking,
  metaProtocol,
  splitByCountry,
  streamSources,
} from './addonProtocolHelpers';
import { readItems, readMeta } from './addonResponses';
import { addonUrl, compactAddonUrl, encodePathSegment, getAddonBaseUrl } from './addonUrl';
import { createGeoCountryLoader } from './geoCountry';
import { raceInPriority } from './raceInPriority';
import { createRequestQueues } from './requestQueues';
import { resolveWithRetry } from './resolveWithRetry';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'info').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const after = <Value>(ms: number, value: Value) =>
  new Promise<Value>((resolve) => setTimeout(() => resolve(value), ms));

/** Each task is [milliseconds, value]. Null as value: the task finds nothing. Null as time: it never ends. */
test.each<[string, [number | null, string | null][], unknown, number, string]>([
  [
    'a later task wins after the grace period',
    [
      [null, 'a'],
      [null, 'b'],
      [100, 'c'],
    ],
    { value: 'c', index: 2, viaGrace: true },
    800,
    'ab',
  ],
  [
    'an earlier task wins within the grace period',
    [
      [null, 'a'],
      [500, 'b'],
      [100, 'c'],
    ],
    { value: 'b', index: 1, viaGrace: true },
    800,
    'ac',
  ],
  [
    'the earlier tasks find nothing',
    [
      [300, null],
      [300, null],
      [100, 'c'],
    ],
    { value: 'c', index: 2, viaGrace: false },
    300,
    'ab',
  ],
  [
    'the only result is slow',
    [
      [2000, 'a'],
      [null, 'b'],
    ],
    { value: 'a', index: 0, viaGrace: false },
    2000,
    'b',
  ],
  [
    'no task finds anything',
    [
      [50, null],
      [70, null],
    ],
    null,
    70,
    'ab',
  ],
  ['no tasks', [], null, 0, ''],
])('race: %s', async (_, tasks, win, ms, cancelled) => {
  let off = '';
  const began = Date.now();
  const race = raceInPriority(
    tasks.map(([delay, value], index) => (signal) => {
      signal.addEventListener('abort', () => {
        off += 'abc'[index];
      });
      return delay === null ? new Promise<never>(() => {}) : after(delay, value);
    }),
    700,
  ).then((result) => [result, Date.now() - began]);
  await vi.advanceTimersByTimeAsync(5000);
  expect([...(await race), off]).toEqual([win, ms, cancelled]);
});

test('a look-up is tried three times, unless it is cancelled', async () => {
  const tries: number[] = [];
  const began = Date.now();
  const lookup = (succeedsAt: number) => async () => {
    tries.push(Date.now() - began);
    if (tries.length < succeedsAt) throw new Error('away');
    return '';
  };
  const answered = resolveWithRetry(lookup(3));
  await vi.advanceTimersByTimeAsync(9000);
  expect([await answered, tries]).toEqual([{ status: 'answered', imdbId: null }, [0, 3000, 9000]]);
  tries.length = 0;
  const given = resolveWithRetry(lookup(9), { isCancelled: () => tries.length === 2 });
  await vi.advanceTimersByTimeAsync(9000);
  expect(await given).toMatchObject({ status: 'failed', attempts: 2 });
});

test('the country is requested once, and an invalid code is dropped', async () => {
  const get = vi.fn(async () => ({ data: { data: { country: ' DEU ', countryAlpha2: 'Germany' } } }));
  const ask = createGeoCountryLoader({ get } as never);
  expect([await ask(), await ask(), get.mock.calls.length]).toEqual([
    { country: 'deu', countryAlpha2: null },
    { country: 'deu', countryAlpha2: null },
    1,
  ]);
  const away = createGeoCountryLoader({ get: async () => Promise.reject(new Error()) } as never);
  expect(await away()).toEqual({ country: null, countryAlpha2: null });
});

test('how long a response may be cached', () => {
  const ttl = (cacheMaxAge: unknown) => cachePolicy({ cacheMaxAge }, 300).ttl;
  expect([5, 10_000_000, -1, '600', undefined, 0].map(ttl)).toEqual([60, 604_800, 300, 300, 300, 60]);
  const policy = cachePolicy({ cacheMaxAge: 600, staleRevalidate: 3600, staleError: 10 }, 300);
  expect([0, 599.9, 600, 4199, 4200].map((age) => cacheDecision(policy, age))).toEqual([
    'fresh',
    'fresh',
    'revalidate',
    'revalidate',
    'expired',
  ]);
  expect([609, 610].map((age) => cacheServesOnError(policy, age))).toEqual([true, false]);
});

test('streams for other countries are hidden from those whose country is known', () => {
  const only = (...countryWhitelist: unknown[]) => ({ behaviorHints: { countryWhitelist } }) as AddonStream;
  const streams = [only('DE '), only('fra'), only(), only(5), only(' '), {}];
  const hidden = (country: string | null, countryAlpha2: string | null) =>
    splitByCountry(streams, { country, countryAlpha2 }).hidden;
  expect([hidden(null, 'de'), hidden('fra', 'fr'), hidden(null, null)]).toEqual([2, 2, 0]);
  expect([0, 1, 3].map(countryHiddenLine)).toEqual([
    null,
    '1 source not available in your country',
    '3 sources not available in your country',
  ]);
});

test('helpers for streams, titles and manifests', () => {
  expect(streamSources({ sources: [5, ...Array(250).fill('tracker:x')] })).toHaveLength(200);
  expect(
    [{ ytId: ' x ' }, { url: ' ', ytId: 'x' }, { url: 'a', ytId: 'x' }, { infoHash: 'h' }].map(inAppVideoId),
  ).toEqual(['x', 'x', null, null]);
  expect(metaProtocol({ behaviorHints: { defaultVideoId: '', hasScheduledVideos: 'yes' } })).toEqual({
    directVideoId: null,
    hasScheduledVideos: false,
  });
  const now = Date.parse('2026-01-01');
  expect(['2026-01-02', '2025-01-01', 'soon', undefined].map((date) => isScheduledVideo(true, date, now))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect([{ resources: ['stream', { name: 'library' }] }, {}].map(manifestTracking)).toEqual([
    { player: false, library: true, needsConsent: true },
    { player: false, library: false, needsConsent: false },
  ]);
});

test('no id can lead outside its add-on’s URL', () => {
  expect(['tt1:2:3', 'kitsu:7', 'a b/c?d#e%f\\g', 'é,+&=', '\ud83d'].map(encodePathSegment)).toEqual([
    'tt1:2:3',
    'kitsu:7',
    'a%20b%2Fc%3Fd%23e%25f%5Cg',
    'é,+&=',
    '%EF%BF%BD',
  ]);
  expect(() => encodePathSegment('..')).toThrow();
  const addresses = ['https://a.test/manifest.json', 'https://a.test/MANIFEST.json?key=1', 'https://a.test/u/key'];
  expect(addresses.map((url) => addonUrl(getAddonBaseUrl(url), 'configure'))).toEqual([
    'https://a.test/configure',
    'https://a.test/configure?key=1',
    'https://a.test/u/key/configure',
  ]);
  expect([...addresses, 'https://a.test', 'nowhere'].map(compactAddonUrl)).toEqual([
    'https://a.test/...',
    'https://a.test/...',
    'https://a.test/...',
    'https://a.test',
    'configured addon',
  ]);
});

/** An add-on service that gets its responses from `respond`. A number is an error status. */
function serviceWith(respond: (url: string) => Promise<number | object> | number | object) {
  const asked: [url: string, at: number][] = [];
  const began = Date.now();
  const http: HttpFunction = async ({ url, timeoutMs = 0, signal }) => {
    asked.push([url, Date.now() - began]);
    const given = await Promise.race([
      respond(url),
      new Promise<never>((_, reject) => {
        setTimeout(() => reject(new HttpFailure('timeout', '')), timeoutMs);
        signal?.addEventListener('abort', () => reject(new HttpFailure('aborted', '')));
      }),
    ]);
    const isStatus = typeof given === 'number';
    const text = () => (isStatus ? '' : JSON.stringify(given));
    return { url, status: isStatus ? given : 200, headers: {}, body: new Uint8Array(), text };
  };
  const storage = createStorage(createMemoryStore());
  const getGeoCountry = async () => ({ country: null, countryAlpha2: 'de' });
  const service = createAddonService({ storage, http: createAddonHttp(http), getGeoCountry, reportFailure: vi.fn() });
  return { service, asked };
}

const addon = (id: string, more: Partial<InstalledAddon> = {}, manifest: object = {}): InstalledAddon => ({
  id,
  manifestUrl: `https://${id}.test/manifest.json`,
  manifest: { id, name: id, ...manifest },
  enabled: true,
  sortOrder: 0,
  ...more,
});

test('each add-on without streams for one id is queried with the next one, but first with those that it declares', async () => {
  const { service } = serviceWith((url) => {
    if (url.includes('silent')) return new Promise(() => {});
    const isAnimeId = decodeURIComponent(url).includes('kitsu:7:3');
    if (url.includes('strict') && isAnimeId) return 500;
    return { streams: url.includes('anime') === isAnimeId ? [{ url: 'http://x' }] : [] };
  });
  const found: string[] = [];
  const resources = [{ name: 'stream', idPrefixes: ['tt'] }];
  const addons = [...['silent', 'films', 'anime'].map((id) => addon(id)), addon('strict', {}, { resources })];
  const query = service.queryAllStreams(addons, 'series', ['kitsu:7:3', 'tt1:2:15'], (streams) =>
    found.push(...streams.map(({ addonId, foundForId }) => `${addonId} ${foundForId}`)),
  );
  await vi.advanceTimersByTimeAsync(100);
  expect(found.sort()).toEqual(['anime kitsu:7:3', 'films tt1:2:15', 'strict tt1:2:15']);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await query).toHaveLength(3);
});

test('a busy stream add-on is retried, a slow one is not, and hidden streams are counted', async () => {
  const { service, asked } = serviceWith((url) => {
    if (url.includes('busy')) return 503;
    if (url.includes('slow')) return after(6000, 503);
    if (url.includes('quick'))
      return after(10, { streams: [{ name: 'q', behaviorHints: { countryWhitelist: ['fr'] } }] });
    return after(50, { streams: [{ name: 'last', url: 'http://x' }] });
  });
  const addons = [
    addon('busy'),
    addon('slow'),
    addon('plain', { sortOrder: -1 }),
    addon('quick'),
    addon('off', { enabled: false }),
    addon('capability-off', { disabledCapabilities: ['stream'] }),
    addon('titles-only', {}, { resources: ['meta'] }),
  ];
  const events: string[] = [];
  const query = service.queryAllStreams(
    addons,
    'series',
    'tt1:1:2',
    (streams, name) => events.push(`${name} ${streams.length}`),
    (name, code) => events.push(`${name} ${code}`),
    (id, outcome) => events.push(`${id} ${outcome}`),
    undefined,
    (count) => events.push(`hidden ${count}`),
  );
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await query).toMatchObject([{ name: 'last', addonId: 'plain' }]);
  expect(events).toEqual([
    'hidden 1',
    'quick answered',
    'plain 1',
    'plain answered',
    'busy 503',
    'busy failed',
    'slow 503',
    'slow failed',
  ]);
  expect(asked.map(([url, at]) => `${at} ${url.slice(8)}`)).toEqual([
    '0 plain.test/stream/series/tt1:1:2.json',
    '0 busy.test/stream/series/tt1:1:2.json',
    '0 slow.test/stream/series/tt1:1:2.json',
    '0 quick.test/stream/series/tt1:1:2.json',
    '500 busy.test/stream/series/tt1:1:2.json',
    '2000 busy.test/stream/series/tt1:1:2.json',
  ]);
});

test('titles are requested from the add-ons that support their type', async () => {
  const { service, asked } = serviceWith((url) => ({ meta: { id: 'x', name: url }, cacheMaxAge: 90 }));
  const addons = [
    addon('films', { sortOrder: 3 }, { types: ['movie'], resources: ['meta'] }),
    addon('any', { sortOrder: 2 }),
    addon('anime', { sortOrder: 1 }, { resources: [{ name: 'meta', types: ['anime'] }] }),
    addon('streams', {}, { resources: ['stream'] }),
    addon('meta-off', { disabledCapabilities: ['meta'] }),
  ];
  const meta = await service.resolveMeta('movie', 'x', addons);
  expect(asked.map(([url]) => url)).toEqual([
    'https://any.test/meta/movie/x.json',
    'https://films.test/meta/movie/x.json',
  ]);
  expect([meta?.name, service.metaCacheHints(meta!)]).toMatchObject([asked[0]![0], { cacheMaxAge: 90 }]);
  expect(['movie', 'anime', 'tv'].map((type) => service.declaresMetaType(type, addons))).toEqual([true, true, false]);
  expect(await service.resolveMeta('..', 'x', addons)).toBeNull();
});

/** `delays` are those of the add-ons in the user's order. Null: it never responds. Only the last one sends `episodes`. */
test.each<[string, (number | null)[], number, number, string?]>([
  ['a later add-on has them', [0, 1200], 2, 1200],
  ['they arrive shortly before the time is up', [null, 0, 2400], 2, 2500],
  ['another add-on never responds', [0, null], 0, 2500],
  ['no add-on has any', [0, 100], 0, 100],
  ['it is not out yet', [0, null], 0, 0, '2999-01-01'],
])('a series whose first response has no episodes: %s', async (_, delays, episodes, ms, released) => {
  const { service } = serviceWith((url) => {
    const index = Number(/\d/.exec(url));
    const videos = Array.from({ length: index === delays.length - 1 ? episodes : 0 }, () => ({ id: 'tt1:1:1' }));
    const delay = delays[index] ?? null;
    return delay === null
      ? new Promise(() => {})
      : after(delay, { meta: { id: 'tt1', name: 'Show', released, videos } });
  });
  const began = Date.now();
  const addons = delays.map((_, index) => addon(`addon${index}`));
  const result = service
    .resolveMeta('series', 'tt1', addons)
    .then((meta) => [meta?.videos?.length, Date.now() - began]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await result).toEqual([episodes, ms]);
});

test.each([
  ['unknown', 404, null],
  ['broken', 503, '503'],
  ['behind a login page', '<html>', 'no_json'],
])('a title of an add-on that is %s', async (_, result, expected) => {
  const { service } = serviceWith((url) => (url.includes('other') ? {} : result));
  const asked = service.resolveMeta('movie', 'x', [addon('one'), addon('other')]);
  expect(await asked.catch(({ code }) => code)).toBe(expected);
});

test('queued requests do not time out while the add-on responds', async () => {
  const { service } = serviceWith(() => after(6000, { metas: [] }));
  const ask = (_: unknown, at: number) => service.fetchCatalogResponse('https://a.test', 'movie', `${at}`);
  const asked = Promise.allSettled(Array.from({ length: 18 }, ask));
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await asked).filter(({ status }) => status === 'rejected')).toEqual([]);
});

test('the URL of a catalogue request', async () => {
  const { service, asked } = serviceWith((url) => (url.includes('gone') ? 404 : 500));
  const get = (base: string, extras?: object) =>
    service.fetchCatalogResponse(base, 'movie', 'top', extras).catch((e) => e);
  expect(await get('https://gone.test')).toEqual({ items: [], hints: {} });
  const failure = await get('https://a.test/my-key', { search: ' star wars ', skip: 20.7 });
  expect([failure.name, failure.message]).toEqual([
    'CatalogRequestError',
    'Catalog query failed for https://a.test/...',
  ]);
  await get('https://a.test/manifest.json?key=1', { genre: 'Sci-Fi', skip: 0 });
  expect(asked.map(([url]) => url)).toEqual([
    'https://gone.test/catalog/movie/top.json',
    'https://a.test/my-key/catalog/movie/top/search=star%20wars&skip=20.json',
    'https://a.test/catalog/movie/top/genre=Sci-Fi.json?key=1',
  ]);
  expect(vi.mocked(console.warn).mock.calls.flat().join(' ')).not.toContain('key');
});

test('a rating may have a decimal comma', () => {
  const ratings = readItems([{ imdbRating: '7,8' }, { imdbRating: 7.8 }]).map(({ imdbRating }) => imdbRating);
  expect(ratings).toEqual(['7.8', '7.8']);
});

test('null in a title or an episode counts as missing', () => {
  const title = { id: 'tt1', name: 'One' };
  const given = { ...title, genres: null, cast: null, runtime: null, videos: [{ id: 'a', season: null }] };
  expect(readMeta(given)).toEqual({ ...title, videos: [{ id: 'a' }] });
});

test('an add-on of static files works without paging, and may send null for no streams', async () => {
  const files: Record<string, object> = {
    '/catalog/movie/top.json': { metas: [{ id: 'tt1', name: 'One' }] },
    '/stream/movie/tt1.json': { streams: null },
  };
  const { service, asked } = serviceWith((url) => files[new URL(url).pathname] ?? 404);
  const page = (skip: number) => service.fetchCatalog('https://a.test', 'movie', 'top', { skip });
  expect([await page(0), await page(20)]).toEqual([[{ id: 'tt1', name: 'One' }], []]);
  expect(asked).toHaveLength(2);
  const onFailure = vi.fn();
  expect(await service.queryStreams(addon('a'), 'movie', 'tt1', onFailure)).toEqual([]);
  expect(onFailure).not.toHaveBeenCalled();
});

test('an add-on that never responds gets few connections, and more once it responds', async () => {
  let isAlive = false;
  const { service, asked } = serviceWith(() => (isAlive ? { metas: [] } : new Promise<never>(() => {})));
  const search = () =>
    Promise.allSettled([1, 2, 3, 4, 5, 6, 7, 8].map((id) => service.fetchCatalog('https://a.test', 'movie', `${id}`)));
  const asks = async () => {
    const before = asked.length;
    const searched = search();
    await vi.advanceTimersByTimeAsync(14_000);
    const count = asked.length - before;
    await vi.advanceTimersByTimeAsync(2000);
    return [count, (await searched).map(({ status }) => status)];
  };
  expect([await asks(), await asks()]).toEqual([
    [6, Array(8).fill('rejected')],
    [2, Array(8).fill('rejected')],
  ]);
  isAlive = true;
  expect(await asks()).toEqual([8, Array(8).fill('fulfilled')]);
});

test('requests that waited because many others were running start as soon as those have ended', async () => {
  const { enqueue } = createRequestQueues();
  const ask = (name: string, ms: number) => enqueue(name, { timeoutMs: 15_000 }, () => after(ms, name));
  for (const other of ['a', 'b', 'c', 'd']) for (let at = 0; at < 4; at++) void ask(other, 100);
  void ask('slow', 14_000);
  const next = vi.fn();
  void ask('slow', 100).then(next);
  await vi.advanceTimersByTimeAsync(200);
  expect(next).toHaveBeenCalled();
});

test('an add-on counts as sending while a response arrives, and not while the next one is pending', async () => {
  const queues = createRequestQueues();
  const timeouts = { timeoutMs: 1000 };
  let end = () => {};
  const result = queues.enqueue('a', timeouts, (_left, onProgress) => {
    onProgress();
    return new Promise<void>((resolve) => {
      end = resolve;
    });
  });
  void queues.enqueue('a', timeouts, () => new Promise(() => {}));
  expect(queues.isReceiving('a')).toBe(true);
  end();
  await result;
  expect(queues.isReceiving('a')).toBe(false);
});
