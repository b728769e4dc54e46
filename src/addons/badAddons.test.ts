import type { RequestListener, ServerResponse } from 'node:http';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { CINEMETA_BASE_URL } from '#/core/constants';
import { PlaybackBreadcrumbs } from '#/core/reports/breadcrumbs';
import { createStorage } from '#/core/storage';
import type { HttpFunction } from '#/platform/http';
import { createMemoryStore } from '#/platform/storage/store';
import { startHost, stopHosts } from '../../tests/support/companionHttp';
import { type AddonService, createAddonService } from './addonService';
import type { AddonManifest } from './addonTypes';
import { createCatalogRowService } from './catalogs/catalogRowService';
import { addonInstallFailure, addonInstallMessage } from './links/addonInstallFailure';
import { createAddonHttp } from './protocol/addonHttp';

// The companion starts before the app's modules load, since they read its address.
const httpRequest = await vi.hoisted(async () =>
  (await import('../../tests/support/companionHttp')).startCompanionHttp(),
);

const json = (response: ServerResponse, body: unknown) => response.end(JSON.stringify(body));
const url = 'http://film.test/1.mp4';
const streams = [{ name: 'Good', url }];

/** Each add-on's behaviour, by the first segment of its path. */
const BEHAVIOURS: Record<string, RequestListener> = {
  good: ({ url: asked }, response) =>
    json(response, {
      id: 'good',
      name: 'Good',
      streams: [{ name: 'Good', url: ` ${url}\n` }],
      metas: [{ id: 'tt1', name: asked }],
      meta: { id: 'tt1', name: 'A' },
    }),
  endless(_, response) {
    const more = () => response.write('a'.repeat(60_000), () => !response.destroyed && setImmediate(more));
    more();
  },
  tooLarge: (_, response) => json(response, { id: 'tooLarge', streams, more: 'a'.repeat(5_242_880) }),
  page: (_, response) => response.setHeader('content-type', 'text/html; charset=utf-8').end('<h1>Hello</h1>'),
  redirects: ({ url }, response) => response.writeHead(302, { location: url }).end(),
  silent: () => {},
  broken: (_, response) => response.writeHead(500).end(),
  unknown: (_, response) => response.writeHead(404).end(),
  nonsense: (_, response) =>
    json(response, {
      id: 'nonsense',
      name: { en: 'No' },
      version: 3,
      resources: [null, 5, { name: 7 }, 'stream', 'catalog', 'meta'],
      types: 'movie',
      catalogs: [null, 'top', { type: 'movie', id: 'top', name: 9, extra: [null, { name: 3 }], extraSupported: {} }],
      streams: [null, 5, 'url', { url: 7, name: 1080, title: {}, sources: { a: 1 }, behaviorHints: 'none' }],
      metas: [
        null,
        'tt1',
        { name: 'No id' },
        { id: 603, name: 300, genres: 'Drama, War', releaseInfo: 1999, poster: [] },
      ],
      meta: {
        id: 603,
        name: 300,
        videos: [null, { id: 1, season: '2', episode: 'x' }],
        genres: 'Drama, War',
        links: 5,
      },
    }),
};

let host: string;
let service: AddonService;
/** How the public metadata add-on behaves: a key of `BEHAVIOURS`. */
let publicBehaviour = 'good';
const reportFailure = vi.fn();
const wait = setTimeout;

/** Doesn't count requests to the "silent" add-on, which never end. */
let pendingRequests = 0;
const countedRequest: HttpFunction = (request) => {
  if (request.url.includes('/silent/')) return httpRequest(request);
  pendingRequests += 1;
  const url = request.url.replace(CINEMETA_BASE_URL, `${host}/${publicBehaviour}`);
  return httpRequest({ ...request, url }).finally(() => {
    pendingRequests -= 1;
  });
};

/** Advances the fake timers until `promise` settles, but not while a request is pending. */
async function runTimersUntil<Result>(promise: Promise<Result>): Promise<Result> {
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  promise.then(end, end);
  while (!isOver) {
    await new Promise((resolve) => wait(resolve, 5));
    if (pendingRequests === 0) await vi.advanceTimersByTimeAsync(100);
  }
  return promise;
}

beforeAll(async () => {
  host = await startHost((request, response) => BEHAVIOURS[request.url?.split('/')[1] ?? '']?.(request, response));
});
afterAll(stopHosts);
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const getGeoCountry = async () => ({ country: null, countryAlpha2: null });
  const storage = createStorage(createMemoryStore());
  service = createAddonService({ storage, http: createAddonHttp(countedRequest), getGeoCountry, reportFailure });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  reportFailure.mockClear();
});

function install(name: string, manifest: AddonManifest): void {
  service.edit([{ kind: 'install', manifestUrl: `${host}/${name}/manifest.json`, manifest, at: '' }], false);
}

function installAll(): void {
  for (const name of Object.keys(BEHAVIOURS))
    install(name, { id: name, name, catalogs: [{ type: 'movie', id: 'top' }] });
}

test.each([
  ['endless', 'The addon could not be added. Try again later.'],
  ['tooLarge', 'The addon could not be added. Try again later.'],
  ['page', "This link doesn't lead to an addon."],
  ['redirects', 'Could not connect. Check your connection and try again.'],
  ['silent', 'The addon did not answer in time. Try again later.'],
  ['broken', 'The addon could not be loaded right now. Try again later.'],
  ['unknown', 'No addon was found at this link.'],
])('installing an add-on that is "%s" fails with its own error message', async (name, message) => {
  const failure = await runTimersUntil(service.fetchManifest(`${host}/${name}/manifest.json`).catch((error) => error));
  expect(addonInstallMessage(addonInstallFailure(failure))).toBe(message);
});

test.each([
  ['page', 'network'],
  ['redirects', 'network'],
  ['broken', 'manifest_invalid'],
])('an HTML page in place of an add-on, while the public add-on is "%s", fails with %s', async (behaviour, code) => {
  publicBehaviour = behaviour;
  const failure = await runTimersUntil(service.fetchManifest(`${host}/page/manifest.json`).catch((error) => error));
  publicBehaviour = 'good';
  expect(addonInstallFailure(failure)).toBe(code);
});

test('a stream query reports the outcome of each add-on, and bad ones do not delay the good one', async () => {
  installAll();
  const codes: Record<string, string> = {};
  const outcomes: string[] = [];
  const trace = new PlaybackBreadcrumbs();
  const query = service.queryAllStreams(
    service.getActiveAddons(),
    'movie',
    'tt1',
    undefined,
    (name, code) => {
      codes[name] = code;
    },
    (id, outcome) => outcomes.push(`${id} ${outcome}`),
    trace,
  );
  const found = await runTimersUntil(query);
  expect(codes).toEqual({
    page: 'unreadable',
    endless: 'too_large',
    tooLarge: 'too_large',
    redirects: 'network',
    silent: 'timeout',
    broken: '500',
  });
  expect(outcomes.toSorted()).toEqual(
    Object.keys(BEHAVIOURS)
      .map((name) => `${name} ${name in codes ? 'failed' : 'answered'}`)
      .toSorted(),
  );
  expect(outcomes.at(-1)).toBe('silent failed');
  expect(trace.snapshot()).toContain('streams 2 from 3/9');
  expect(found.find(({ addonId }) => addonId === 'good')).toEqual({
    ...streams[0],
    foundForId: 'tt1',
    addonId: 'good',
    addonName: 'good',
    addonLogo: null,
  });
  expect(found.find(({ addonId }) => addonId === 'nonsense')).toEqual({
    name: '1080',
    foundForId: 'tt1',
    addonId: 'nonsense',
    addonName: 'nonsense',
    addonLogo: null,
  });
  const reports = reportFailure.mock.calls.map(([, , failure, context]) => [context.split(' ')[0], failure]);
  expect(reports).toContainEqual(['addon=page', { type: 'unreadable', code: 'json' }]);
  expect(reports).toContainEqual(['addon=unknown', undefined]);
  expect(reportFailure.mock.calls.find(([, , failure]) => failure?.code === 'json')?.[3]).toMatch(
    /^addon=page ms=\d+ ctype=text\/html bytes=14$/,
  );
});

test('rows and titles come from the add-ons that have them', async () => {
  installAll();
  const rowService = createCatalogRowService({
    addons: service,
    profiles: { getActiveProfileIsKid: () => false },
    titles: { findKidBlockOnce: async () => false },
    isReceivingCatalog: () => false,
  });
  const { buildHomeCatalogRows } = await import('./catalogs/catalogRowService');
  const rows: Record<string, unknown> = {};
  const onRow = (key: string, { items }: { items: unknown }) => {
    rows[key.split(':')[1]!] = items;
  };
  const homeRows = buildHomeCatalogRows(service.getActiveAddons());
  const load = rowService.fetchCatalogRowsProgressive(homeRows, onRow, async () => {});
  expect(await runTimersUntil(load)).toEqual({ failed: 6 });
  expect(rows).toEqual({
    good: [{ id: 'tt1', type: 'movie', name: '/good/catalog/movie/top.json' }],
    nonsense: [{ id: '603', type: 'movie', name: '300', genres: ['Drama', 'War'], releaseInfo: '1999' }],
    unknown: [],
  });
  expect(await runTimersUntil(service.resolveMeta('movie', 'tt1'))).toEqual({ id: 'tt1', name: 'A' });
  service.edit([{ kind: 'remove', id: 'good' }], false);
  expect(await runTimersUntil(service.resolveMeta('movie', 'tt1'))).toMatchObject({
    id: '603',
    name: '300',
    videos: [{ id: '1', season: 2 }],
  });
});

test('a film that an add-on sends for every request is only accepted for its own id', async () => {
  install('good', { id: 'good' });
  const nameOf = async (id: string) => (await runTimersUntil(service.resolveMeta('movie', id)))?.name;
  expect([await nameOf('tt1'), await nameOf('tt0001:1:2'), await nameOf('own:2')]).toEqual(['A', 'A', 'A']);
  expect(await nameOf('tt2')).toBeUndefined();
});

test('an add-on with an invalid manifest is installed with the valid fields', async () => {
  const manifest = await runTimersUntil(service.fetchManifest(`${host}/nonsense/manifest.json`));
  install('nonsense', manifest);
  expect(manifest).toMatchObject({ id: 'nonsense', version: '3' });
  expect([manifest.name, manifest.types]).toEqual([undefined, undefined]);
  expect(service.buildAddonCatalogEntries(service.getInstalledAddons())).toMatchObject([
    { addonName: '', catalog: { type: 'movie', id: 'top', name: '9' }, extras: [] },
  ]);
});
