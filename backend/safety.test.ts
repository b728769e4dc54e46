import { once } from 'node:events';
import { request } from 'node:http';
import { afterEach, expect, test } from 'vitest';
import type { AccountDevice } from '../tests/backend';
import { startTestBackend } from './testBackend';

const { backend, address, client } = await startTestBackend({ publicUrl: 'https://kinzo.example' });
afterEach(() => client.reset());

/** Headers of a request that the proxy forwards for a stranger. */
const elsewhere = { 'X-Forwarded-For': '10.0.0.1, 203.0.113.5' };
const postForm = (path: string, fields: Record<string, string>, headers = {}) =>
  fetch(address + path, { method: 'POST', headers, body: new URLSearchParams(fields) });

test.each<[string, string, (device: AccountDevice, isRight: boolean) => object]>([
  ['sign-in', '/auth/login', ({ email, password }, isRight) => ({ email, password: isRight ? password : 'W' })],
  ['the PIN', '/profiles/pin/verify', (_, isRight) => ({ pin: isRight ? '1234' : '0000' })],
  ['changing the PIN', '/profiles/pin', (_, isRight) => ({ pin: '1111', currentPin: isRight ? '1234' : '0000' })],
  [
    'the way out of a forgotten PIN',
    '/profiles/pin',
    ({ password }, isRight) => ({ pin: '1111', accountPassword: isRight ? password : 'W' }),
  ],
])('%s allows ten guesses, even in parallel, and then none for a while', async (_what, path, bodyOf) => {
  const device = await client.createAccount();
  await device.request('POST', '/profiles/pin', { pin: '1234' });
  const guess = (isRight: boolean) => device.call('POST', path, bodyOf(device, isRight));
  const responses = await Promise.all(Array.from({ length: 25 }, () => guess(false)));
  expect(responses.filter(({ status }) => status !== 429)).toHaveLength(10);
  const refused = await guess(true);
  expect([refused.status, refused.body.messageKey]).toEqual([429, 'api.errors.tooManyRequestsPleaseTryAgain']);
  await client.advanceClock(Number(refused.headers.get('retry-after')) * 1000);
  expect((await guess(true)).status).toBe(200);
});

test('the password page sends three codes and then waits, whether the address has an account or not', async () => {
  const { email } = await client.createAccount();
  for (const to of [email, 'nobody@example.org']) {
    const statuses: number[] = [];
    for (const typed of [to, to.toUpperCase(), ` ${to}`, to]) {
      statuses.push((await postForm('/sites/password/code', { email: typed })).status);
    }
    expect(statuses).toEqual([200, 200, 200, 429]);
  }
  const code = await client.lastCode(email);
  expect((await postForm('/sites/password', { email, code, password: 'Another1x' })).status).toBe(200);
});

test('a double click confirms a new password, and its code may be typed in groups or with its line', async () => {
  const { email } = await client.createAccount();
  await postForm('/sites/password/code', { email });
  const code = `The code is ${(await client.lastCode(email)).toLowerCase().replace(/^..../, '$& - ')}`;
  const press = async () => (await postForm('/sites/password', { email, code, password: 'Another1x' })).status;
  expect(await Promise.all([press(), press()])).toEqual([200, 200]);
  expect(await press()).toBe(200);
  expect((await client.signIn(email, 'Another1x')).email).toBe(email);
});

test('a stranger cannot block others from signing in, choosing a new password or opening a link', async () => {
  const { email, password } = await client.createAccount();
  const signIn = async (typed: string, headers = {}) =>
    (await client.call('POST', '/auth/login', { email, password: typed }, headers)).status;
  for (let guess = 0; guess < 10; guess++) expect(await signIn('Wrong', elsewhere)).toBe(401);
  expect(await signIn(password, elsewhere)).toBe(429);
  expect(await signIn(password)).toBe(200);

  await postForm('/sites/password/code', { email });
  const code = await client.lastCode(email);
  for (let request = 0; request < 4; request++) await postForm('/sites/password/code', { email }, elsewhere);
  const choose = async (typed: string, headers = {}, next = 'Another1x') =>
    (await postForm('/sites/password', { email, code: typed, password: next }, headers)).status;
  for (let guess = 0; guess < 10; guess++) expect(await choose('AAAAAAAA', elsewhere)).toBe(400);
  expect(await choose(code, elsewhere)).toBe(429);
  expect(await choose(code)).toBe(200);
  expect(await choose(code, {}, 'Another2x')).toBe(400);

  const lookUp = async (headers = {}) => (await client.call('GET', '/share/party/x', undefined, headers)).status;
  for (let lookup = 0; lookup < 120; lookup++) await lookUp(elsewhere);
  expect([await lookUp(elsewhere), await lookUp()]).toEqual([429, 200]);
});

test.each([
  ['whether or not the proxy adds its port', (port: number) => (port % 2 ? `203.0.113.9:${port}` : '203.0.113.9')],
  ['from however many of its IPv6 networks', (network: number) => `2001:db8:1:${network}::1`],
])('one connection can register a hundred accounts, %s', async (_what, addressOf) => {
  const statuses: number[] = [];
  for (let number = 1000; number < 1101; number++) {
    const headers = { 'X-Forwarded-For': addressOf(number) };
    statuses.push((await client.call('POST', '/auth/register', { email: 'none', password: 'x' }, headers)).status);
  }
  expect([statuses.indexOf(429), statuses.at(-1)]).toEqual([100, 429]);
  await client.createAccount();
});

test.each([
  ['is far too long', `a@${'.'.repeat(65_300)}@`],
  ['can clear the terminal', 'a\u001b[2J@example.org'],
  ['can hide parts of a line', 'a\u202e@example.org'],
])('an address that %s is refused at once', async (_what, email) => {
  const began = performance.now();
  const { status, body } = await client.call('POST', '/auth/register', {
    email,
    username: 'ann',
    password: 'Password1',
  });
  expect([status, body.details]).toMatchObject([422, [{ field: 'email' }]]);
  expect(performance.now() - began).toBeLessThan(1000);
});

test('one network address can try thirty wrong sign-up codes, whatever accounts it makes, and others still sign up', async () => {
  const verify = async (device: AccountDevice, code: string, from = '203.0.113.11') =>
    (await device.call('POST', '/auth/verify-email', { code }, { 'X-Forwarded-For': from })).status;
  const statuses: number[] = [];
  for (let account = 0; account < 8; account++) {
    const device = await client.createAccount({ confirmed: false });
    const wrong = (await client.lastCode(device.email)) === '000000' ? '111111' : '000000';
    for (let guess = 0; guess < 4; guess++) statuses.push(await verify(device, wrong));
  }
  expect(statuses).toEqual([...Array(30).fill(400), 429, 429]);
  const newcomer = await client.createAccount({ confirmed: false });
  const code = await client.lastCode(newcomer.email);
  expect([await verify(newcomer, code), await verify(newcomer, code, '203.0.113.12')]).toEqual([429, 200]);
});

test('links to pages of the backend work from outside too', async () => {
  const device = await client.createAccount();
  const linkFor = async (headers = {}) =>
    (await device.call('POST', '/pindle/oauth/start', {}, headers)).body.data.authorizationUrl;
  expect(await linkFor(elsewhere)).toMatch(/^https:\/\/kinzo\.example\/sites\/pindle\//);
  expect(await linkFor()).toContain(`${address}/sites/pindle/`);
});

test('an account made with another person’s address is emptied when its owner chooses a password', async () => {
  const [email, password] = ['owner@example.org', 'Another1x'];
  const [stranger, friend] = [await client.createAccount({ email, confirmed: false }), await client.createAccount()];
  await stranger.request('PUT', '/sync/addons', { addons: [{ id: 'spy', manifestUrl: 'https://spy.example' }] });
  await stranger.request('POST', '/profiles/pin', { pin: '1234' });
  await friend.request('POST', '/friends/request', { username: stranger.user.username });
  const [{ friendshipId }] = (await stranger.request('GET', '/friends/requests')).data;
  await stranger.request('POST', `/friends/accept/${friendshipId}`);
  const reset = async () => {
    await postForm('/sites/password/code', { email });
    await postForm('/sites/password', { email, code: await client.lastCode(email), password });
    return client.signIn(email, password);
  };
  const contents = async ({ request }: AccountDevice) => [
    (await request('GET', '/sync/addons')).addons.length,
    (await request('GET', '/friends')).data.length,
    (await request('GET', '/profiles/pin')).data.hasPin,
  ];
  const owner = await reset();
  expect([await contents(owner), await contents(friend)]).toEqual([
    [0, 0, false],
    [0, 0, false],
  ]);
  await owner.request('POST', '/auth/verify-email', { code: await client.lastCode(email) });
  await owner.request('POST', '/profiles/pin', { pin: '1234' });
  expect(await contents(await reset())).toEqual([0, 0, true]);
});

test('the old password no longer works, not even for sign-ins during the change', async () => {
  const { email, password } = await client.createAccount();
  await postForm('/sites/password/code', { email });
  const change = postForm('/sites/password', { email, code: await client.lastCode(email), password: 'Another1x' });
  const entries = await Promise.all(
    Array.from({ length: 8 }, () => client.call('POST', '/auth/login', { email, password })),
  );
  expect((await change).status).toBe(200);
  const sessions = entries.flatMap(({ body }) => body.data?.tokens ?? []);
  for (const { refreshToken } of sessions) {
    expect((await client.call('POST', '/auth/refresh', { refreshToken })).status).toBe(401);
  }
});

test('one network address can try a hundred passwords for any accounts, and then only it has to wait', async () => {
  const { email, password } = await client.createAccount();
  const signIn = async (typed: string, from: string) =>
    (await client.call('POST', '/auth/login', { email: typed, password }, { 'X-Forwarded-For': from })).status;
  const guesses = Array.from({ length: 300 }, (_, index) => signIn(`${index}@x.org`, '203.0.113.7'));
  expect((await Promise.all(guesses)).filter((status) => status === 401)).toHaveLength(100);
  expect([await signIn(email, '203.0.113.7'), await signIn(email, '203.0.113.8')]).toEqual([429, 200]);
});

test('each request for a new password sends a code, however many are still valid', async () => {
  const { email } = await client.createAccount();
  for (let asker = 1; asker <= 21; asker++) {
    await postForm('/sites/password/code', { email }, { 'X-Forwarded-For': `[2001:db8:${asker}::1]:80` });
  }
  const mails = await (await fetch(`${address}/test/emails?to=${email}`)).json();
  // Includes the mail with the code that confirmed the address.
  expect(mails.data).toHaveLength(1 + 21);
});

test('an access token cannot be forged from refresh tokens', async () => {
  const { tokens } = await client.createAccount();
  const [, sessionId, secret] = tokens.refreshToken.split('.');
  const next = (await client.call('POST', '/auth/refresh', { refreshToken: tokens.refreshToken })).body.data.tokens;
  const forged = [sessionId, secret, next.refreshToken.split('.')[2]].join('.');
  const response = await client.call('GET', '/profiles', undefined, { Authorization: `Bearer ${forged}` });
  expect(response.status).toBe(401);
});

test('no invalid body leads to a 500 response or breaks the export', async () => {
  const device = await client.createAccount();
  const odd = { toString: 1 };
  const deep = '['.repeat(5000) + ']'.repeat(5000);
  const title = { imdbId: 'tt1', type: 'movie' };
  const save = { imdbId: 'tt1', mediaType: 'series', season: 1, episode: 1 };
  const send = async (method: string, path: string, body: string, type = 'application/json') => {
    const { accessToken } = device.tokens;
    const headers = { Authorization: `Bearer ${accessToken}`, 'X-Profile-Id': device.profileId, 'Content-Type': type };
    return (await fetch(address + path, { method, headers, body })).status;
  };

  const cases: [string, string, object, number][] = [
    ['POST', '/sync/library', { library: [{ ...title, year: odd }] }, 422],
    ['POST', '/sync/library', { library: [{ ...title, userRating: odd }] }, 422],
    ['POST', '/user/history', { ...save, animeRef: { ns: 'mal', id: odd, episode: 1 } }, 422],
    ['PUT', '/sync/addons', { addons: [{ id: 'a', manifest: deep }] }, 422],
    ['POST', '/sync/settings', { settings: [] }, 422],
  ];
  for (const [method, path, body, status] of cases) {
    expect(await send(method, path, JSON.stringify(body)), path).toBe(status);
  }
  expect(await send('POST', '/sync/settings', `{"settings":{"a":${deep}}}`)).toBe(400);
  expect((await device.call('GET', '/user/history/export?format=csv')).status).toBe(200);

  const writes = backend.app.routes.filter(({ method, path }) => /^P/.test(method) && !/^\/test|logout/.test(path));
  for (const { method, path } of writes) {
    expect(await send(method, path, '--x\r\nbroken', 'multipart/form-data; boundary=x'), path).toBeLessThan(500);
  }
});

test('unconfirmed accounts cannot exceed their limits, nor block registration', async () => {
  const create = () => client.createAccount({ confirmed: false });
  const strangers = await Promise.all(Array.from({ length: 30 }, create));
  // Saves a title that is short as JSON, but takes more than a megabyte in memory.
  const save = async ({ call, profileId }: AccountDevice, imdbId: string, length = 20_000) => {
    const title = { imdbId, type: 'movie', tags: Array.from({ length }, () => []) };
    const { status, body } = await call('POST', '/sync/library', { profileId, library: [title] });
    return body.messageKey ?? status;
  };
  const [first, ...others] = strangers as [AccountDevice, ...AccountDevice[]];
  const full = 'api.errors.theServerCouldNotSaveThis';
  expect(await save(first, 'tt0', 30_000)).toBe('api.errors.requestBodyTooLarge');
  expect([await save(first, 'tt1'), await save(first, 'tt2')]).toEqual([200, full]);
  const responses: unknown[] = [];
  for (const stranger of others) responses.push(await save(stranger, 'tt1'));
  expect([responses[0], responses.at(-1)]).toEqual([200, full]);
  await first.request('DELETE', '/user/library/tt1');

  const { email, password } = await create();
  await client.signIn(email, password);
  await expect(others[0]!.addDevice()).rejects.toThrow('401');
});

test('requests that arrive together cannot exceed the limit of an unconfirmed account', async () => {
  const { tokens, profileId } = await client.createAccount({ confirmed: false });
  const body = JSON.stringify({ profileId, library: [{ imdbId: 'tt1', type: 'movie', tags: Array(20_000).fill([]) }] });
  const headers = {
    authorization: `Bearer ${tokens.accessToken}`,
    'content-length': body.length,
    expect: '100-continue',
  };
  const requests = Array.from({ length: 5 }, () => request(`${address}/sync/library`, { method: 'POST', headers }));
  for (const sent of requests) sent.flushHeaders();
  // The backend gets the headers of all requests before the first body.
  await Promise.all(requests.map((sent) => once(sent, 'continue')));
  for (const sent of requests) sent.write(body.slice(0, -1));
  await client.call('GET', '/config/season');
  const responses = requests.map(async (sent) => (await once(sent.end('}'), 'response'))[0].statusCode);
  expect((await Promise.all(responses)).sort()).toEqual([200, 507, 507, 507, 507]);
});

test('an account that is full of long notes has space again once they are emptied', async () => {
  const device = await client.createAccount();
  const save = async (imdbId: string, notes: string, updatedAt: string) => {
    const library = [{ imdbId, type: 'movie', notes, updatedAt }];
    return (await device.call('POST', '/sync/library', { profileId: device.profileId, library })).status;
  };
  const long = 'x'.repeat(4_000_000);
  let saved = 0;
  while ((await save(`tt${saved}`, long, '2026-01-01T00:00:00Z')) === 200) saved += 1;
  for (const title of [0, 1, 2]) expect(await save(`tt${title}`, '', '2026-01-02T00:00:00Z')).toBe(200);
  expect(await save(`tt${saved}`, long, '2026-01-02T00:00:00Z')).toBe(200);
});

test('nesting is limited before JSON is parsed, which takes seconds for millions of brackets', async () => {
  const body = '['.repeat(2_900_000);
  const response = await fetch(`${address}/feedback`, { method: 'POST', body });
  expect(await response.json()).toMatchObject({ error: 'The body is nested too deeply' });
});

test('a body that is too large is rejected before it is read', async () => {
  const login = { email: 'a'.repeat(70_000), password: 'x' };
  expect((await client.call('POST', '/auth/login', login)).status).toBe(413);
});

test('on a full disk reading works and writing returns an error, until there is space again', async () => {
  let isFull = false;
  const write = async () => {
    if (isFull) throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
  };
  const database = { read: () => [], write, close: async () => {} };
  const { client: own } = await startTestBackend({ database });
  const device = await own.createAccount();
  isFull = true;
  const create = () => device.call('POST', '/profiles', { name: 'Second' });
  const refused = await create();
  expect([refused.status, refused.body.messageKey]).toEqual([507, 'api.errors.theServerCouldNotSaveThis']);
  const { refreshToken } = device.tokens;
  const renew = async () => (await own.call('POST', '/auth/refresh', { refreshToken })).body.data.tokens;
  device.tokens = await renew();
  expect(device.tokens.refreshToken).toBe(refreshToken);
  expect((await device.request('GET', '/profiles')).profiles).toHaveLength(1);
  isFull = false;
  device.tokens = await renew();
  expect(device.tokens.refreshToken).not.toBe(refreshToken);
  expect((await create()).status).toBe(201);
});
