import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTokenStore } from '#/core/session/tokenStore';
import { createStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import {
  createFakeBackend,
  deferred,
  FAKE_BASE_URL,
  type FakeResponse,
  offline,
  type SentRequest,
} from '../../../tests/support/fakeBackend';
import { createApiClient } from './apiClient';
import { RequestFailure } from './requestClient';

const tokens = (name: string) => ({ accessToken: `access-${name}`, refreshToken: `refresh-${name}` });
const newTokens = (name: string): FakeResponse => ({ body: { data: { tokens: tokens(name) } } });

/** Sends `response` to requests that carry this access token, and a 401 to all others. */
const onlyFor =
  (accessToken: string, response: FakeResponse = { body: { data: 'yes' } }) =>
  ({ headers }: SentRequest): FakeResponse =>
    headers.Authorization === `Bearer ${accessToken}` ? response : { status: 401, body: { error: 'expired' } };

function createWorld(handlers: Parameters<typeof createFakeBackend>[0]) {
  const backend = createFakeBackend(handlers);
  const storage = createStorage(createMemoryStore());
  const secureStore = createMemorySecureStore();
  const tokenStore = createTokenStore({ secureStore, storage, baseURL: FAKE_BASE_URL, http: backend.http });
  const reportFailure = vi.fn();
  const onProfileGone = vi.fn();
  const client = createApiClient({
    baseURL: FAKE_BASE_URL,
    tokens: tokenStore,
    storage,
    appVersion: '1.2.3',
    http: backend.http,
    reportFailure,
    onProfileGone,
  });
  return { backend, storage, secureStore, tokenStore, client, reportFailure, onProfileGone };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a request names the device, the session and the profile, unless the caller names another one', async () => {
  const { client, backend, storage, tokenStore } = createWorld({ 'GET /user/list': onlyFor('access-a') });
  await tokenStore.setTokens(tokens('a'));
  storage.setItem('activeProfileId', 'p1');
  expect((await client.get('/user/list', { params: { page: 2, none: undefined } })).data).toEqual({ data: 'yes' });
  await client.get('/user/list', { headers: { 'X-Profile-Id': 'p2' } });
  const [first, second] = backend.requests;
  expect(first?.headers).toEqual({
    'Content-Type': 'application/json',
    'X-Kinzo-Platform': 'android',
    'X-Kinzo-App-Version': '1.2.3',
    Authorization: 'Bearer access-a',
    'X-Device-Id': storage.getItem('kinzo.sync.deviceId'),
    'X-Kinzo-Request': expect.stringMatching(/^[a-z\d]{12}$/),
    'X-Profile-Id': 'p1',
  });
  expect(String(first?.query)).toBe('page=2');
  expect(second?.headers['X-Profile-Id']).toBe('p2');
});

test('without a session, account requests are not sent and public ones have no token', async () => {
  const { client, backend, reportFailure } = createWorld({ 'GET /config/season': () => ({ body: { data: null } }) });
  await expect(client.get('/user/profile')).rejects.toMatchObject({
    code: 'ERR_NOT_SIGNED_IN',
    message: 'Not signed in',
  });
  expect(backend.requests).toEqual([]);
  await client.get('/config/season');
  expect(backend.requests[0]?.headers).not.toHaveProperty('Authorization');
  expect(reportFailure).not.toHaveBeenCalled();
});

test.each([
  [503, "Couldn't reach Kinzo. Check your connection and try again."],
  [401, 'Not signed in'],
])('a session whose refresh gets status %i fails a request with "%s"', async (status, message) => {
  const { client, secureStore } = createWorld({ 'POST /auth/refresh': () => ({ status, body: {} }) });
  await secureStore.set('kinzo.refreshToken', 'refresh-a');
  await expect(client.get('/sync/settings')).rejects.toMatchObject({ code: 'ERR_NOT_SIGNED_IN', message });
});

test.each([
  ['with the restored session', newTokens('b'), 'Bearer access-b'],
  ["as a guest if the session can't be restored", { status: 503, body: {} }, undefined],
])('a party link is looked up %s', async (_, refreshed, authorization) => {
  const { client, backend, secureStore } = createWorld({
    'POST /auth/refresh': () => refreshed,
    'GET /share/party/ABC234': () => ({ body: { data: { status: 'open' } } }),
  });
  await secureStore.set('kinzo.refreshToken', 'refresh-a');
  await client.get('/share/party/ABC234');
  expect(backend.sentTo('/share/party/ABC234').map(({ headers }) => headers.Authorization)).toEqual([authorization]);
});

test('ten requests after a start restore the session once, and keep the profile that was active', async () => {
  const { client, backend, secureStore, storage } = createWorld({
    'POST /auth/refresh': () => newTokens('b'),
    'GET /sync/settings': onlyFor('access-b'),
  });
  await secureStore.set('kinzo.refreshToken', 'refresh-a');
  storage.setItem('activeProfileId', 'p1');
  const requests = Array.from({ length: 10 }, () => client.get('/sync/settings'));
  storage.setItem('activeProfileId', 'p2');
  await Promise.all(requests);
  expect(backend.sentTo('/sync/settings')[0]?.headers['X-Profile-Id']).toBe('p1');
  expect(backend.sentTo('/auth/refresh').map(({ body }) => body)).toEqual([{ refreshToken: 'refresh-a' }]);
  expect(backend.sentTo('/auth/refresh')[0]?.headers).not.toHaveProperty('X-Device-Id');
  expect(await secureStore.get('kinzo.refreshToken')).toBe('refresh-b');
});

test('an expired token is renewed once, however many requests wait for it', async () => {
  const late = deferred<void>();
  const { client, backend, tokenStore } = createWorld({
    'POST /auth/refresh': () => newTokens('b'),
    'GET /user/list': onlyFor('access-b'),
    'GET /user/slow': async (request) => {
      const response = onlyFor('access-b')(request);
      await late.promise;
      return response;
    },
  });
  await tokenStore.setTokens(tokens('a'));
  const slow = client.get('/user/slow');
  await Promise.all([client.get('/user/list'), client.get('/user/list'), client.get('/user/list')]);
  late.resolve();
  await slow;
  expect(backend.sentTo('/auth/refresh')).toHaveLength(1);
  const ids = backend.sentTo('/user/slow').map(({ headers }) => headers['X-Kinzo-Request']);
  expect(ids).toEqual([ids[0], ids[0]]);
});

test('a request that is refused with a new token too is not sent a third time', async () => {
  let refreshes = 0;
  const { client, backend, tokenStore } = createWorld({
    'POST /auth/refresh': () => (++refreshes < 5 ? newTokens(`b${refreshes}`) : offline()),
    'GET /user/list': () => ({ status: 401 }),
  });
  await tokenStore.setTokens(tokens('a'));
  await expect(client.get('/user/list')).rejects.toMatchObject({ response: { status: 401 } });
  expect(backend.sentTo('/user/list')).toHaveLength(2);
});

test('a revoked session fails all waiting requests with the first failure and deletes the tokens', async () => {
  const { client, secureStore, tokenStore } = createWorld({
    'POST /auth/refresh': () => ({ status: 401 }),
    'GET /user/a': () => ({ status: 401, body: { error: 'first' } }),
    'GET /user/b': () => ({ status: 401, body: { error: 'second' } }),
  });
  await tokenStore.setTokens(tokens('a'));
  const results = await Promise.allSettled([client.get('/user/a'), client.get('/user/b')]);
  expect(results.map((result) => result.status === 'rejected' && result.reason.response.data.error)).toEqual([
    'first',
    'first',
  ]);
  expect([tokenStore.getAccessToken(), await secureStore.get('kinzo.refreshToken')]).toEqual([null, null]);
});

test.each([
  ['the network fails', () => offline()],
  ['the response contains no tokens', () => ({ body: { data: {} } })],
])('the session is kept if a refresh fails because %s', async (_, respond) => {
  const { client, secureStore, tokenStore } = createWorld({
    'POST /auth/refresh': respond,
    'GET /user/list': () => ({ status: 401 }),
  });
  await tokenStore.setTokens(tokens('a'));
  await expect(client.get('/user/list')).rejects.toMatchObject({ response: { status: 401 } });
  expect(await secureStore.get('kinzo.refreshToken')).toBe('refresh-a');
});

test.each([
  ['sign-out', () => null],
  ['another sign-in', () => tokens('other')],
])('a refresh that ends after %s changes nothing, and its request is not retried', async (_, next) => {
  const answered = deferred<FakeResponse>();
  const { client, backend, secureStore, tokenStore } = createWorld({
    'POST /auth/refresh': () => answered.promise,
    'POST /user/history': () => ({ status: 401 }),
  });
  await tokenStore.setTokens(tokens('a'));
  const request = client.post('/user/history', { title: 'of the old account' });
  request.catch(() => {});
  await vi.waitFor(() => expect(backend.sentTo('/auth/refresh')).toHaveLength(1));
  const held = next();
  await (held ? tokenStore.setTokens(held) : tokenStore.clearTokens());
  answered.resolve(newTokens('b'));
  await expect(request).rejects.toBeInstanceOf(RequestFailure);
  expect(tokenStore.getAccessToken()).toBe(held?.accessToken ?? null);
  expect(await secureStore.get('kinzo.refreshToken')).toBe(held?.refreshToken ?? null);
  expect(backend.sentTo('/user/history')).toHaveLength(1);
});

test('a GET is retried once after a 502, and only the second failure is reported', async () => {
  const { client, backend, reportFailure } = createWorld({ 'GET /config/season': () => ({ status: 502 }) });
  const request = client.get('/config/season');
  request.catch(() => {});
  await vi.advanceTimersByTimeAsync(749);
  expect(backend.requests).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  await expect(request).rejects.toMatchObject({ response: { status: 502 } });
  expect(backend.requests).toHaveLength(2);
  expect(reportFailure).toHaveBeenCalledOnce();
});

/** The response of a captive portal or proxy in place of the backend. */
const between = (status: number, body?: unknown): FakeResponse => ({
  status,
  isFromProxy: true,
  headers: typeof body === 'string' ? { 'content-type': 'text/html' } : {},
  body,
});

test.each<[string, FakeResponse]>([
  ['a page as a success', between(200, '<h1>Welcome to our Wi-Fi</h1>')],
  ['a page that refuses', between(403, '<h1>Blocked</h1>')],
  ['a page for "not found"', between(404, '<h1>Unknown site</h1>')],
  ['a JSON text', between(200, { error: 'login' })],
  ['a JSON refusal', between(401, { error: 'login' })],
  ['a JSON failure as a success', between(200, { success: false, message: 'login' })],
  ['an empty record', between(200, {})],
  ['nothing', between(200)],
  ['a demand to sign in to the network', between(511, '<h1>Welcome to our Wi-Fi</h1>')],
  ['an error page', between(502, '<h1>502 Bad Gateway</h1>')],
  ['an error in JSON', between(503, { message: 'Service Unavailable' })],
  ['an empty error', between(530)],
])('%s from a captive portal or proxy is a network error, and does not end the session', async (_, response) => {
  const { client, secureStore } = createWorld({
    'POST /auth/refresh': () => response,
    'DELETE /config/season': () => response,
  });
  await expect(client.delete('/config/season')).rejects.toMatchObject({ code: 'ERR_NETWORK', response: undefined });
  await secureStore.set('kinzo.refreshToken', 'refresh-a');
  await expect(client.get('/user/list')).rejects.toMatchObject({ code: 'ERR_NOT_SIGNED_IN' });
  expect(await secureStore.get('kinzo.refreshToken')).toBe('refresh-a');
});

test('responses of the backend may be lists, pages for unknown paths, and lack its header', async () => {
  const { client } = createWorld({
    'GET /board': () => ({ body: [{ id: 'b1' }] }),
    'GET /unknown': () => ({ status: 404, headers: { 'content-type': 'text/html' }, body: '<pre>Cannot GET</pre>' }),
    'GET /unmarked': () => between(200, { data: 'yes' }),
  });
  expect((await client.get('/board')).data).toEqual([{ id: 'b1' }]);
  await expect(client.get('/unknown')).rejects.toMatchObject({ response: { status: 404 } });
  expect((await client.get('/unmarked')).data).toEqual({ data: 'yes' });
});

test.each([
  [413, 'a limit of the proxy in front of the backend is a response'],
  [500, 'an error of a backend whose pages lack the header is a response'],
])('%i: %s', async (status) => {
  const { client } = createWorld({ 'POST /feedback': () => between(status, '<h1>nginx</h1>') });
  await expect(client.post('/feedback')).rejects.toMatchObject({ response: { status } });
});

test('a login page in place of a file is a network error', async () => {
  const { client } = createWorld({ 'GET /export': () => between(200, '<h1>Welcome to our Wi-Fi</h1>') });
  await expect(client.getText('/export')).rejects.toMatchObject({ code: 'ERR_NETWORK' });
});

test('errors are localized, and a 404 for the active profile is reported', async () => {
  const missing = () => ({
    status: 404,
    body: { error: 'Profil nicht gefunden', messageKey: 'api.errors.profileNotFound' },
  });
  const { client, storage, tokenStore, onProfileGone } = createWorld({
    'GET /user/history': missing,
    'DELETE /profiles/p2': missing,
  });
  await tokenStore.setTokens(tokens('a'));
  storage.setItem('activeProfileId', 'p1');
  for (const read of [client.get, client.getText])
    await expect(read('/user/history', { headers: { 'X-Profile-Id': 'p2' } })).rejects.toMatchObject({
      response: { data: { error: 'Profile not found' } },
    });
  await expect(client.get('/user/history', { params: { profileId: 'p2' } })).rejects.toBeInstanceOf(RequestFailure);
  await expect(client.delete('/profiles/p2', { namesProfile: true })).rejects.toBeInstanceOf(RequestFailure);
  expect(onProfileGone).not.toHaveBeenCalled();
  await expect(client.get('/user/history')).rejects.toBeInstanceOf(RequestFailure);
  expect(onProfileGone.mock.calls).toEqual([['p1', '/user/history']]);
});

test('listeners are called when a token appears or disappears, not when it is renewed', async () => {
  const { tokenStore } = createWorld({ 'POST /auth/refresh': () => newTokens('b') });
  const received: boolean[] = [];
  tokenStore.subscribeAccessToken((isHeld) => received.push(isHeld));
  await tokenStore.setTokens(tokens('a'));
  await tokenStore.tryRefreshToken();
  await tokenStore.clearTokens();
  expect(received).toEqual([true, false]);
});

test('the refresh token of an older version moves into the secure store, or stays until the next start', async () => {
  const { storage, secureStore, tokenStore } = createWorld({});
  storage.setItem('accessToken', 'old');
  storage.setItem('refreshToken', 'kept');
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  vi.spyOn(secureStore, 'set').mockRejectedValueOnce(new Error('locked'));
  await tokenStore.migrateLegacyTokens();
  expect(storage.getItem('refreshToken')).toBe('kept');
  // Some secure stores report success without having stored the text.
  vi.spyOn(secureStore, 'set').mockResolvedValueOnce();
  await tokenStore.migrateLegacyTokens();
  expect(storage.getItem('refreshToken')).toBe('kept');
  await tokenStore.migrateLegacyTokens();
  expect([await secureStore.get('kinzo.refreshToken'), ...storage.getAllKeys()]).toEqual(['kept']);
});
