import { beforeEach, expect, test } from 'vitest';
import { addonSyncId, createAddonListSync } from '#/addons/list/addonListSync';
import { createApiClient } from '#/core/requests/apiClient';
import { createTokenStore } from '#/core/session/tokenStore';
import { createStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { createFakeBackend, FAKE_BASE_URL, type FakeResponse } from '../../../tests/support/fakeBackend';
import type { HistoryItem } from '../history/historyItem';
import type { LibraryItem } from '../items/libraryItem';
import { isHistoryNotAppliedError } from './historyWriteCheck';
import { describeSyncFailure, syncPullFailureReport } from './syncFailureDescription';
import { createSyncService } from './syncService';

const waits: number[] = [];

async function createService(handlers: Parameters<typeof createFakeBackend>[0]) {
  const backend = createFakeBackend(handlers);
  const { http } = backend;
  const storage = createStorage(createMemoryStore());
  const tokens = createTokenStore({ secureStore: createMemorySecureStore(), storage, baseURL: FAKE_BASE_URL, http });
  await tokens.setTokens({ accessToken: 'a', refreshToken: 'r' });
  const api = createApiClient({
    baseURL: FAKE_BASE_URL,
    tokens,
    storage,
    http,
    reportFailure: () => {},
    onProfileGone: () => {},
  });
  const clock = {
    now: () => 0,
    after(ms: number, run: () => void) {
      waits.push(ms);
      run();
      return () => {};
    },
  };
  return { backend, service: { ...createSyncService(api, clock), ...createAddonListSync(api) } };
}

beforeEach(() => {
  waits.length = 0;
});

const row: HistoryItem = { imdbId: 'tt1', type: 'movie', duration: 3600, currentTime: 600, watchedAt: '' };
const titles = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ imdbId: `tt${at}`, type: 'movie', title: 't', addedAt: '' }));

test('a large library is sent in batches, and their responses are merged', async () => {
  let part = 0;
  const { service, backend } = await createService({
    'POST /sync/library': () => {
      part += 1;
      return { body: { renamed: [{ from: `${part}`, to: 'x' }], ...(part === 2 && { staleRewrites: ['x'] }) } };
    },
  });
  expect(await service.pushLibrary(titles(2500), 'p')).toEqual({
    renamed: ['1', '2', '3'].map((from) => ({ from, to: 'x' })),
    staleRewrites: ['x'],
  });
  const sent = backend.sentTo('/sync/library').map(({ body }) => (body as { library: LibraryItem[] }).library.length);
  expect(sent).toEqual([1000, 1000, 500]);
  expect(await service.pushLibrary([{ ...titles(1)[0]!, type: 'channel' }], 'p')).toBeNull();
});

test.each([
  ['the default delays', [undefined, undefined, undefined], [1500, 3000], 429],
  ['the seconds in Retry-After, up to a limit', ['2', '60'], [2000, 8000], 200],
  ['the date in Retry-After', ['Thu, 01 Jan 1970 00:00:05 GMT', '0'], [5000, 0], 200],
])('after a 429 response, the request is repeated after %s', async (_, headers, expectedWaits, status) => {
  const responses: FakeResponse[] = headers.map((value) => ({
    status: 429,
    ...(value && { headers: { 'retry-after': value } }),
  }));
  const { service } = await createService({
    'POST /user/history': () => responses.shift() ?? { body: { success: true } },
  });
  const end = await service.pushHistoryItem(row, 'p').then(
    () => 200,
    (error) => error.response.status,
  );
  expect([waits, end]).toEqual([expectedWaits, status]);
});

test.each([
  ['kept', 'pause', { success: true, data: { currentTime: 602 } }, true],
  ['kept at another position', 'pause', { success: true, data: { currentTime: 603 } }, 'position_mismatch'],
  ['kept roughly', 'autosave', { success: true, data: { progressSeconds: 900 } }, true],
  ['deleted since', 'exit', { success: true, ignored: true, ignoredReason: 'stale_delete_tombstone' }, false],
  ['ignored', 'exit', { success: true, applied: false }, 'not_applied'],
  ['refused', 'exit', {}, 'no_success'],
] as const)('a save that the backend has %s', async (_, source, body, expected) => {
  const { service } = await createService({ 'POST /user/history': () => ({ body }) });
  const outcome = await service.pushHistoryItem(row, 'p', source).catch((error) => {
    expect(isHistoryNotAppliedError(error)).toBe(expected === 'not_applied');
    return describeSyncFailure(error);
  });
  expect(outcome).toBe(expected);
});

test('a deletion sends only the given season and episode, and needs an id', async () => {
  const { service, backend } = await createService({ 'DELETE /user/history/tt1': () => ({ body: {} }) });
  await service.deleteHistoryItem('tt1', null, undefined, 'p');
  await service.deleteHistoryItem('tt1', 0, 3, 'p');
  await service.deleteHistoryItem('', undefined, undefined, 'p');
  expect(backend.requests.map(({ query }) => String(query))).toEqual(['profileId=p', 'profileId=p&season=0&episode=3']);
});

test('an empty list of add-ons deletes the stored one, and a response without a list is rejected', async () => {
  let body: object = { addons: [{ id: 'a', manifestUrl: '' }], removedDefaultAddonIds: ['b', 1] };
  const { service, backend } = await createService({
    'GET /sync/addons': () => ({ body }),
    'DELETE /sync/addons': () => ({ body: {} }),
    'PUT /sync/addons': () => ({ body: { data: { applied: false } } }),
  });
  expect(await service.pullAddons()).toMatchObject({
    addons: [{ disabledCapabilities: [] }],
    removedDefaultAddonIds: ['b'],
  });
  await service.pushAddons([], '2026-01-01T00:00:00.000Z');
  expect(backend.requests.at(-1)).toMatchObject({
    method: 'DELETE',
    body: { readAt: '2026-01-01T00:00:00.000Z' },
  });
  await expect(service.pushAddons([{ manifestUrl: '', manifest: {} }], '')).rejects.toThrow('changed meanwhile');
  body = {};
  await expect(service.pullAddons()).rejects.toThrow('without a list');
  const ids = [{ id: ' ', manifest: { id: 'x' } }, { manifestUrl: 'abc' }, {}].map(addonSyncId);
  expect(ids).toEqual(['x', 'addon-375fut', 'addon-45h']);
});

test('failures are described without user data', async () => {
  const failureFor = async (status: number, body: object) => {
    const { service } = await createService({ 'DELETE /user/history': () => ({ status, body }) });
    return service.clearHistory('p').catch((error: unknown) => error);
  };
  const invalid = await failureFor(422, { details: [{ field: 'title' }, { field: 'title' }, { field: 'year' }, null] });
  expect(describeSyncFailure(invalid)).toBe('http 422 title,year');
  expect(syncPullFailureReport(invalid)).toEqual({
    errorCode: 'http 422',
    message: 'snapshot pull failed: http 422 title,year',
  });
  expect(syncPullFailureReport(await failureFor(403, {}))).toBeNull();
  expect(syncPullFailureReport(await failureFor(404, { error: 'Profile not found' }))).toBeNull();
});
