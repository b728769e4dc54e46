import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AddonRequestFailure } from '#/addons/protocol/addonHttp';
import { systemClock, wait } from '#/core/clock';
import { createListeners } from '#/platform/subscription';
import { type DetailsExtraOutcome, detailsExtraOutcome } from '../about/detailsExtra';
import { createTitleStore, type TitleStoreServices } from './titleStore';

const ID = 'tt1000001';
const FACTS = detailsExtraOutcome(200, { success: true, data: { tmdbId: 1, status: 'Ended' } });
const FAILED: DetailsExtraOutcome = { kind: 'failed', reason: 'network' };
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const after =
  <Value>(ms: number, value: Value) =>
  () =>
    wait(systemClock, ms).then(() => value);

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

function openTitle(
  id: string,
  type: string,
  given: Partial<TitleStoreServices['catalog']>,
  info = after(0, FACTS),
  nameOnServer?: string,
) {
  const stored = new Map<string, unknown>();
  const loadDetailsExtra = vi.fn(info);
  const reached = createListeners('test');
  const tryLater = vi.fn();
  const services: TitleStoreServices = {
    catalog: {
      getMetadataOrThrow: async (_, asked) => ({
        id: asked,
        name: `Name of ${asked}`,
        videos: [{ id: 'v', episode: 1 }],
      }),
      enrichMetadata: async () => ({}),
      getSimilar: async () => [],
      getTitleCast: async () => [],
      resolveTrackingIdWithRetry: async () => ({ status: 'answered', imdbId: null }),
      getEpisodeMap: async () => null,
      ...given,
    },
    loadDetailsExtra,
    storage: { getJSON: () => null, setJSON: (key, value) => void stored.set(key, value) },
    clock: systemClock,
    backendOnline: { subscribe: reached.add, tryLater },
  };
  const { store, open, retry } = createTitleStore(id, type, services, nameOnServer);
  return { state: store.getState, close: open(), retry, loadDetailsExtra, stored, tryLater, comeBack: reached.emit };
}

test('the page waits briefly for extra info, and shows it at its top', async () => {
  const { state } = openTitle(ID, 'movie', {}, after(1000, FACTS));
  await pass(999);
  expect(state().phase.kind).toBe('waitingForExtra');
  await pass(1);
  expect(state().phase).toMatchObject({ kind: 'shown', topExtra: { status: 'Ended' } });
});

test('late extra info neither delays the page nor changes its top', async () => {
  const { state } = openTitle(ID, 'movie', {}, after(5000, FACTS));
  await pass(1200);
  expect(state().phase.kind).toBe('shown');
  await pass(5000);
  expect(state()).toMatchObject({ phase: { topExtra: null }, extra: { status: 'Ended' } });
});

test('extra info is retried once after a failure, unless the page has closed', async () => {
  const kept = openTitle(ID, 'movie', {}, after(0, FAILED));
  const closed = openTitle(ID, 'movie', {}, after(0, FAILED));
  await pass(10);
  expect(kept.state().phase.kind).toBe('shown');
  closed.close();
  await pass(60_000);
  expect([kept, closed].map(({ loadDetailsExtra }) => loadDetailsExtra.mock.calls.length)).toEqual([2, 1]);
});

test('a channel shows with its meta, and requests neither a tracking id nor extra info', async () => {
  const resolveTrackingIdWithRetry = vi.fn();
  const { state, loadDetailsExtra } = openTitle('live:1', 'tv', { resolveTrackingIdWithRetry });
  await pass(0);
  expect(state()).toMatchObject({ phase: { kind: 'shown' }, lookupPending: false });
  expect([resolveTrackingIdWithRetry.mock.calls, loadDetailsExtra.mock.calls]).toEqual([[], []]);
});

test.each([
  ["a film's default video", 'movie', { behaviorHints: { defaultVideoId: ID } }, ID],
  ["a film's link", 'movie', { links: [{ category: 'imdb', url: `https://imdb.com/title/${ID}` }] }, ID],
  ["a series' episodes", 'series', { videos: [{ id: `${ID}:1:1` }, { id: `${ID}:1:2` }] }, ID],
  ['episodes of several series', 'series', { videos: [{ id: `${ID}:1:1` }, { id: 'tt2000002:1:1' }] }, null],
])('the IMDb id of a title is found in %s', async (_, type, more, trackingId) => {
  const { state } = openTitle('tmdb:7', type, { getMetadataOrThrow: async (_, id) => ({ id, name: 'Name', ...more }) });
  await pass(0);
  expect(state()).toMatchObject({ trackingId, lookupPending: false });
});

test("an anime's tracking id loads its extra info and the show's name, even if the episode map fails", async () => {
  const { state, loadDetailsExtra } = openTitle('kitsu:7', 'series', {
    resolveTrackingIdWithRetry: after(3000, { status: 'answered', imdbId: ID } as const),
    getEpisodeMap: () => Promise.reject(new Error('away')),
  });
  await pass(1200);
  expect(state()).toMatchObject({ phase: { kind: 'shown' }, trackingId: null, lookupPending: true });
  await pass(2000);
  expect(state()).toMatchObject({ trackingId: ID, lookupPending: false, showName: `Name of ${ID}`, serverMap: null });
  expect(loadDetailsExtra.mock.calls).toEqual([['series', ID]]);
});

test('an unknown title and a failed load have different messages, and can be retried', async () => {
  const getMetadataOrThrow = vi.fn(async () => ({ id: ID, name: 'Name' }) as { id: string; name: string } | null);
  getMetadataOrThrow
    .mockResolvedValueOnce(null)
    .mockRejectedValueOnce(new Error('broke'))
    .mockRejectedValueOnce(new AddonRequestFailure('timeout', undefined))
    .mockRejectedValueOnce(new AddonRequestFailure('503', 503));
  const { state, retry } = openTitle(ID, 'movie', { getMetadataOrThrow });
  for (const phase of [
    { text: expect.stringMatching(/^No details/) },
    { text: expect.stringMatching(/^Could not load/) },
    { text: expect.stringMatching(/^The addon did not answer/) },
    { text: expect.stringMatching(/^The addon could not be loaded/) },
    { kind: 'shown' },
  ]) {
    await pass(10);
    expect(state().phase).toMatchObject(phase);
    retry();
  }
});

test('a film that only a media server knows has a page', async () => {
  const { state } = openTitle(ID, 'movie', { getMetadataOrThrow: async () => null }, undefined, 'Our holiday');
  await pass(0);
  expect(state()).toMatchObject({ phase: { kind: 'shown', meta: { name: 'Our holiday' } }, trackingId: ID });
});

test("a media server's film has a page while the add-ons fail, and gets its details later", async () => {
  const getMetadataOrThrow = vi.fn(async () => ({ id: ID, name: 'Name' }));
  getMetadataOrThrow.mockRejectedValueOnce(new Error('away')).mockRejectedValueOnce(new Error('away'));
  const { state, tryLater, comeBack } = openTitle(ID, 'movie', { getMetadataOrThrow }, undefined, 'Our holiday');
  await pass(0);
  for (const name of ['Our holiday', 'Name']) {
    comeBack();
    await pass(0);
    expect(state().phase).toMatchObject({ kind: 'shown', meta: { name } });
  }
  comeBack();
  expect([tryLater.mock.calls.length, getMetadataOrThrow.mock.calls.length]).toEqual([2, 3]);
});

test('a title that failed to load is retried automatically, and its message stays until then', async () => {
  const getMetadataOrThrow = vi.fn(async () => ({ id: ID, name: 'Name' }));
  getMetadataOrThrow.mockRejectedValueOnce(new Error('away')).mockRejectedValueOnce(new Error('away'));
  const { state, tryLater, comeBack } = openTitle(ID, 'movie', { getMetadataOrThrow });
  await pass(10);
  expect(state().phase).toMatchObject({ text: expect.stringMatching(/^Could not load/) });
  comeBack();
  expect(state().phase.kind).toBe('failed');
  await pass(10);
  expect(tryLater).toHaveBeenCalledTimes(2);
  comeBack();
  await pass(10);
  expect(state().phase.kind).toBe('shown');
});

test('an enrichment that arrives after the page has closed is only cached', async () => {
  const { state, close, stored } = openTitle(ID, 'movie', { enrichMetadata: after(500, { [ID]: { logo: 'l' } }) });
  close();
  await pass(500);
  expect(state().enrich).toBeUndefined();
  expect([...stored.values()]).toMatchObject([{ [ID]: { entry: { logo: 'l' } } }]);
});
