import type { Socket } from 'socket.io-client';
import { expect, test } from 'vitest';
import type { AccountDevice } from '../tests/backend';
import { startTestBackend } from './testBackend';

const { backend, address, client } = await startTestBackend();

const ago = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();
const row = (imdbId: string, more: object = {}) => ({
  imdbId,
  type: 'movie',
  title: imdbId,
  addedAt: ago(60),
  updatedAt: ago(60),
  ...more,
});
const watch = (imdbId: string, seconds: number, more: object = {}) => ({
  imdbId,
  mediaType: 'movie',
  title: imdbId,
  currentTime: seconds,
  progressSeconds: seconds,
  durationSeconds: 1000,
  clientUpdatedAt: ago(0),
  ...more,
});
const onReceived = (socket: Socket, resource: string) =>
  new Promise<object>((resolve) => {
    socket.on('sync:event', (event) => event.resource === resource && resolve(event));
  });
const snapshotOf = async (device: AccountDevice) =>
  (await device.request('GET', `/sync/snapshot?profileId=${device.profileId}`)).data;

/** Every route of the backend, with its parameters filled in. */
const calls = (fill: string) =>
  backend.app.routes
    .filter(({ method, path }) => method !== 'ALL' && !path.startsWith('/test/'))
    .map(({ method, path }) => ({ method, path: path.replace(/:\w+/g, fill) }));

test('only routes that a signed-out user needs are open', async () => {
  const open: string[] = [];
  for (const { method, path } of calls('x')) {
    const { body } = await client.call(method, path, method === 'GET' ? undefined : {});
    if (body.messageKey !== 'api.errors.noAuthenticationTokenProvided') open.push(path);
  }
  const guests = /^\/(metadata|telemetry|config|updates|sites|feedback|board|share)\b/;
  expect(open.filter((path) => !guests.test(path)).sort()).toEqual([
    '/auth/login',
    '/auth/logout',
    '/auth/refresh',
    '/auth/register',
  ]);
  expect(open).not.toContain('/metadata/resolve-imdb');
});

test('only web pages from this computer may send requests', async () => {
  const ask = (path: string, origin: string) => fetch(address + path, { headers: { Origin: origin } });
  const paths = ['/config/season', '/nowhere', '/user/profile', '/socket.io/?EIO=4&transport=polling'];
  for (const path of paths) {
    const own = await ask(path, 'http://127.0.0.1:4100');
    expect(own.headers.get('access-control-allow-origin'), path).toBe('http://127.0.0.1:4100');
    if (!path.startsWith('/socket')) expect(own.headers.get('x-dns-prefetch-control'), path).toBe('off');
    expect((await ask(path, 'https://evil.example')).status, path).toBe(403);
  }
});

test("no route shows or changes another account's data", async () => {
  const owner = await client.createAccount({ profileName: 'Hidden name' });
  const { profileId } = owner;
  await owner.request('POST', '/sync/library', { profileId, library: [row('tt77', { notes: 'Hidden note' })] });
  await owner.request('POST', '/user/history', { profileId, ...watch('tt77', 500, { title: 'Hidden title' }) });
  await owner.request('POST', '/sync/settings', { profileId, settings: { audioLanguage: 'Hidden setting' } });
  const before = await snapshotOf(owner);

  const stranger = await client.createAccount();
  stranger.profileId = profileId;
  for (const fill of ['tt77', profileId]) {
    for (const { method, path } of calls(fill)) {
      if (path.startsWith('/auth/')) continue;
      const body = {
        profileId,
        ...watch('tt77', 1),
        library: [],
        settings: {},
        watched: false,
        name: 'Mine',
        pin: '1234',
      };
      const response = await stranger.call(
        method,
        `${path}?profileId=${profileId}`,
        method === 'GET' ? undefined : body,
      );
      expect(JSON.stringify(response.body), `${method} ${path}`).not.toContain('Hidden');
    }
  }
  expect(await snapshotOf(owner)).toEqual(before);
  expect((await owner.request('GET', '/profiles')).profiles[0].name).toBe('Hidden name');
});

test('each error response names its reason', async () => {
  const main = await client.createAccount({ confirmed: false });
  const kid = await main.addDevice();
  const { profile } = await main.request('POST', '/profiles', { name: 'Kid', isKid: true });
  kid.profileId = profile.id;
  await main.request('POST', '/profiles/pin', { pin: '1234' });
  const { email, password, user, profileId } = main;
  const account = { email: 'new@example.org', username: 'new', password: 'Password1' };
  const cases: [AccountDevice, string, string, object | undefined, number, string][] = [
    [main, 'POST', '/auth/login', { email, password: 'Wrong' }, 401, 'invalidEmailOrPassword'],
    [main, 'POST', '/auth/register', { ...account, email: email.toUpperCase() }, 409, 'emailAlreadyRegistered'],
    [main, 'POST', '/auth/register', { ...account, username: user.username }, 409, 'usernameAlreadyTaken'],
    [main, 'POST', '/auth/refresh', { refreshToken: `${user.id}.b.c` }, 401, 'invalidOrExpiredRefreshToken'],
    [main, 'POST', '/auth/verify-email', { code: '12' }, 400, 'aValid6DigitCodeIs'],
    [main, 'POST', '/auth/verify-email', { code: '0000000' }, 400, 'aValid6DigitCodeIs'],
    [main, 'POST', '/auth/account/delete', { password }, 400, 'typeDeleteToConfirmYouReally'],
    [main, 'POST', '/auth/account/delete', { password: 'W', confirmation: 'DELETE' }, 403, 'incorrectPassword'],
    [main, 'POST', '/profiles', { name: ' kid ' }, 409, 'aProfileWithThatNameAlready'],
    [main, 'POST', '/profiles', { name: ' ' }, 400, 'profileNameIsRequired'],
    [main, 'PATCH', `/profiles/${profileId}`, { isKid: true }, 400, 'theMainProfileCannotBeA'],
    [main, 'DELETE', `/profiles/${profileId}`, undefined, 400, 'cannotDeleteTheMainProfile'],
    [kid, 'PATCH', `/profiles/${profile.id}`, { isKid: false }, 403, 'onlyTheMainProfileCanManage'],
    [kid, 'POST', '/profiles/pin', { pin: '9999', currentPin: '1234' }, 403, 'aKidsProfileCanTSet'],
    [main, 'POST', '/profiles/pin', { pin: '9999' }, 403, 'currentPinOrAccountPasswordIs'],
    [main, 'POST', '/profiles/pin', { pin: '99' }, 400, 'pinMustBeExactly4Digits'],
    [main, 'DELETE', '/profiles/pin', { accountPassword: 'W' }, 403, 'thatAccountPasswordIsIncorrect'],
    [main, 'GET', '/sync/snapshot?profileId=none', undefined, 404, 'profileNotFound'],
    [main, 'DELETE', '/user/library/tt1', undefined, 404, 'itemNotInLibrary'],
    [main, 'DELETE', `/user/library/${'1'.repeat(9000)}`, undefined, 404, 'itemNotInLibrary'],
    [main, 'PATCH', `/user/library/${'1'.repeat(9000)}/watched`, { watched: true }, 404, 'itemNotInLibrary'],
    [main, 'DELETE', '/user/history/', undefined, 400, 'invalidImdbId'],
    [
      main,
      'POST',
      '/user/history',
      watch('tt1', 5, { mediaType: 'series' }),
      400,
      'seriesHistoryRequiresSeasonAndEpisode',
    ],
    [main, 'GET', '/user/history/export?format=doc', undefined, 400, 'unsupportedExportFormatUseCsvJson'],
    [main, 'GET', '/user/history/export?format=mal', undefined, 404, 'noAnimeForMyAnimeList'],
  ];
  for (const [device, method, path, body, status, key] of cases) {
    const response = await device.call(method, path, body);
    expect([path, response.status, response.body.messageKey]).toEqual([path, status, `api.errors.${key}`]);
  }
  const reset = await kid.call('POST', '/profiles/pin', { pin: '5678', accountPassword: password });
  expect(reset.status).toBe(200);
  const { data } = await kid.request('POST', '/profiles/pin/verify', { pin: '5678' });
  expect(data).toEqual({ valid: true, hasPin: true });
});

test('changing a profile keeps the fields that the request omits', async () => {
  const main = await client.createAccount();
  const path = `/profiles/${main.profileId}`;
  const { profile: before } = await main.request('PATCH', path, { avatarColor: '#123456' });
  const { profile } = await main.request('PATCH', path, { avatarImage: 'x'.repeat(201), avatarColor: null });
  expect(profile).toEqual({ ...before, avatarImage: 'x'.repeat(200), avatarColor: '#123456' });
});

test('if there is a PIN, a kid’s profile cannot manage others', async () => {
  const main = await client.createAccount();
  const kid = await main.addDevice();
  kid.profileId = (await main.request('POST', '/profiles', { name: 'Kid', isKid: true })).profile.id;
  const { profile } = await main.request('POST', '/profiles', { name: 'Ben' });
  const path = `/profiles/${profile.id}`;
  await kid.request('PATCH', path, { name: 'Benno' });
  await main.request('POST', '/profiles/pin', { pin: '1234' });
  const attempts = [
    kid.call('POST', '/profiles', { name: 'New' }),
    kid.call('PATCH', path, { name: 'X' }),
    kid.call('DELETE', path),
  ];
  expect((await Promise.all(attempts)).map(({ status }) => status)).toEqual([403, 403, 403]);
  // Earlier versions of the app do not send the active profile.
  kid.profileId = '';
  await kid.request('DELETE', path);
});

test('an e-mail code confirms once, in time, and is not sent twice in a minute', async () => {
  const device = await client.createAccount({ confirmed: false });
  const tooSoon = await device.call('POST', '/auth/resend-verification');
  expect([tooSoon.status, tooSoon.body.code]).toEqual([429, 'VERIFICATION_RESEND_COOLDOWN']);
  expect(Number(tooSoon.headers.get('retry-after'))).toBe(tooSoon.body.retryAfterSeconds);

  const verify = async (code: string) => (await device.call('POST', '/auth/verify-email', { code })).status;
  const old = await client.lastCode(device.email);
  await client.advanceClock(16 * 60_000);
  expect(await verify(old)).toBe(400);
  await device.request('POST', '/auth/resend-verification');
  const code = await client.lastCode(device.email);
  expect(await verify(code === '000000' ? '000001' : '000000')).toBe(400);
  expect(await verify(code)).toBe(200);
  expect((await device.request('GET', '/user/profile')).data.emailVerified).toBe(true);
  expect(await device.request('POST', '/auth/resend-verification')).toMatchObject({ alreadyVerified: true });
  await client.reset();
});

test('a refresh token works once, but a lost response does not end the session', async () => {
  const device = await client.createAccount();
  const refresh = (refreshToken: string) => client.call('POST', '/auth/refresh', { refreshToken });
  const first = device.tokens.refreshToken;

  await refresh(first);
  await client.advanceClock(10 * 60_000);
  const again = await refresh(first);
  expect(again.status).toBe(200);
  device.tokens = again.body.data.tokens;
  await device.request('GET', '/user/profile');

  const reused = await refresh(first);
  expect([reused.status, reused.body.messageKey]).toEqual([401, 'api.errors.refreshTokenReuseDetected']);
  expect((await device.call('GET', '/user/profile')).status).toBe(401);
  await client.reset();
});

test('a session survives a backend clock that was half a year behind', async () => {
  const device = await client.createAccount();
  const refresh = async (refreshToken: string) => client.call('POST', '/auth/refresh', { refreshToken });
  await client.advanceClock(-200 * 24 * 3_600_000);
  const { body } = await refresh(device.tokens.refreshToken);
  await client.reset();
  expect((await refresh(body.data.tokens.refreshToken)).status).toBe(200);
});

test('signing out everywhere and deleting the account end every session', async () => {
  const device = await client.createAccount();
  const other = await device.addDevice();
  const socket = await other.connect();
  const dropped = new Promise((resolve) => socket.once('disconnect', resolve));
  await device.request('POST', '/auth/logout-all');
  expect(await dropped).toBe('io server disconnect');
  expect((await other.call('GET', '/profiles')).status).toBe(401);

  const last = await device.addDevice();
  await last.request('POST', '/auth/account/delete', { password: last.password, confirmation: 'DELETE' });
  await expect(device.addDevice()).rejects.toThrow('401');
  const { refreshToken } = last.tokens;
  const { status, body } = await client.call('POST', '/auth/refresh', { refreshToken });
  expect([status, body.messageKey]).toEqual([401, 'api.errors.userNotFound']);
});

test('a write reaches the other devices within a second, and not the one it came from', async () => {
  const phone = await client.createAccount();
  const tablet = await phone.addDevice();
  const [own, other] = await Promise.all([phone.connect(), tablet.connect()]);
  const echoes: unknown[] = [];
  own.on('sync:event', (event) => echoes.push(event));
  const { profileId } = phone;

  const writes: [string, string, object | undefined, string][] = [
    ['POST', '/sync/library', { profileId, library: [row('tt1')] }, 'library'],
    ['POST', '/user/history', { profileId, ...watch('tt1', 300) }, 'history'],
    ['POST', '/sync/settings', { profileId, settings: { autoPlay: false } }, 'settings'],
    ['PUT', '/sync/addons', { addons: [{ id: 'a', manifest: '{}' }] }, 'addons'],
    ['PATCH', '/profiles/theme', { themeId: 'aurora' }, 'profile'],
    ['POST', '/profiles/pin', { pin: '1234' }, 'profile'],
    ['DELETE', '/user/history/tt1', undefined, 'cwDismissal'],
    ['DELETE', '/user/library/tt1', undefined, 'library:delete'],
  ];
  for (const [method, path, body, resource] of writes) {
    const arrival = onReceived(other, resource);
    await phone.request(method, path, body);
    expect(await arrival, path).toMatchObject({ senderDeviceId: phone.deviceId });
  }
  const back = onReceived(own, 'profile');
  await tablet.request('PATCH', `/profiles/${profileId}`, { name: 'Renamed' });
  await back;
  expect(echoes).toHaveLength(1);
});

test('an event never contains more than the beginning of a long device id', async () => {
  const phone = await client.createAccount();
  const event = onReceived(await (await phone.addDevice()).connect(), 'profile');
  await phone.call('PATCH', '/profiles/theme', { themeId: 'aurora' }, { 'X-Device-Id': 'd'.repeat(9000) });
  expect(JSON.stringify(await event).length).toBeLessThan(1000);
});

test('settings reach a device at once, even after it sent a request for another profile', async () => {
  const phone = await client.createAccount();
  const tablet = await phone.addDevice();
  const { profileId } = phone;
  const socket = await tablet.connect();
  const second = (await phone.request('POST', '/profiles', { name: 'Second' })).profile.id;
  await tablet.call('GET', '/profiles/theme', undefined, { 'X-Profile-Id': second });
  const settings = onReceived(socket, 'settings');
  await phone.request('POST', '/sync/settings', { profileId, settings: { autoPlay: false } });
  expect(await settings).toMatchObject({ profileId });
});

test('each change is one event without its records, however many and large they are', async () => {
  const phone = await client.createAccount();
  const { profileId } = phone;
  const socket = await (await phone.addDevice()).connect();
  const received: [string, unknown][] = [];
  socket.on('sync:event', ({ resource, data }) => received.push([resource, data]));
  const last = onReceived(socket, 'profile');

  const season = { imdbId: 'tt1', episodes: [1, 2, 3].map((episode) => ({ season: 1, episode })) };
  const writes: [string, string, object | undefined, string][] = [
    ['POST', '/user/history/mark', { ...season, watched: true }, 'history'],
    ['POST', '/user/history/mark', { ...season, watched: false, isMark: true }, 'history'],
    ['POST', '/user/history', { profileId, ...watch('tt1', 300) }, 'history'],
    ['POST', '/user/history/mark', { ...season, watched: true }, 'history'],
    ['DELETE', '/user/history/tt1?season=1', undefined, 'history'],
    ['POST', '/sync/library', { profileId, library: [row('tt1')] }, 'library'],
    ['POST', '/sync/settings', { profileId, settings: { autoPlay: false } }, 'settings'],
    ['PUT', '/sync/addons', { addons: [{ id: 'a' }, { id: 'b' }, { id: 'c' }] }, 'addons'],
    ['PUT', '/sync/addons', { addons: [{ id: 'd' }] }, 'addons'],
  ];
  for (const [method, path, body] of writes) await phone.request(method, path, body);
  await phone.request('PATCH', '/profiles/theme', { themeId: 'aurora' });
  await last;
  expect(received.slice(0, -1)).toEqual(writes.map(([, , , resource]) => [resource, null]));
});

test('settings that two devices changed are merged; without a list of changes all are replaced', async () => {
  const { request, profileId } = await client.createAccount();
  const push = async (settings: object, changed?: string[]) => {
    await request('POST', '/sync/settings', { profileId, settings, changed });
    return (await request('GET', `/sync/settings?profileId=${profileId}`)).settings;
  };
  expect(await push({ a: 1, b: 1 }, ['a'])).toEqual({ a: 1, b: 1 });
  expect(await push({ a: 0, b: 2 }, ['b'])).toEqual({ a: 1, b: 2 });
  expect(await push({ b: 3 })).toEqual({ b: 3 });
});

test('a device that was offline gets changes and deletions in pages of revisions', async () => {
  const phone = await client.createAccount();
  const { profileId } = phone;
  const { highWaterRevision: start } = await phone.request('GET', '/sync/snapshot');
  await phone.request('POST', '/sync/library', { profileId, library: ['tt1', 'tt2', 'tt3'].map((id) => row(id)) });
  await phone.request('POST', '/user/history', { profileId, ...watch('tt2', 100) });
  await phone.request('DELETE', '/user/library/tt1');
  const second = (await phone.request('POST', '/profiles', { name: 'Second' })).profile.id;
  await phone.request('POST', '/sync/library', { profileId: second, library: [row('tt9')] });

  const seen: string[] = [];
  let cursor = start;
  for (let more = true; more; ) {
    const page = await phone.request('GET', `/sync/revisions?afterRevision=${cursor}&limit=2&profileId=${profileId}`);
    for (const { resource, resourceId, operation } of page.data) seen.push(`${operation} ${resource} ${resourceId}`);
    cursor = page.nextRevision;
    more = page.hasMore;
  }
  expect(seen).toEqual([
    'upsert library tt2',
    'upsert library tt3',
    'upsert history tt2::',
    'delete library tt1',
    `upsert profile ${second}`,
  ]);
  const beyond = await phone.request('GET', `/sync/revisions?afterRevision=${cursor + 99}`);
  expect(beyond.code).toBe('full_snapshot_required');
});

test('the later of two edits of a title wins, and a deleted title stays deleted', async () => {
  const phone = await client.createAccount();
  const { profileId } = phone;
  const push = (...library: object[]) => phone.request('POST', '/sync/library', { profileId, library });
  const titles = async () => (await snapshotOf(phone)).library;

  await push(row('tt1', { updatedAt: ago(10), title: 'Later', notes: 'Kept' }), row('tt2', { isFavorite: true }));
  await push(row('tt1', { updatedAt: ago(20), title: 'Earlier' }));
  expect((await titles())[0]).toMatchObject({ title: 'Later' });
  await push(row('tt1', { updatedAt: ago(5), title: 'Latest' }));
  expect((await titles())[0]).toMatchObject({ title: 'Latest', notes: 'Kept' });

  await phone.request('DELETE', '/user/library/tt2');
  expect((await titles())[1]).toMatchObject({ isFavorite: true, isInLibrary: false });
  await push(row('tt3'));
  await phone.request('DELETE', '/user/library/tt3');
  await push(row('tt3'));
  expect((await titles()).map(({ imdbId }: { imdbId: string }) => imdbId)).toEqual(['tt1', 'tt2']);
});

test('a title from a device whose clock is two days ahead can be removed by another, and saved again', async () => {
  const phone = await client.createAccount();
  const tablet = await phone.addDevice();
  const { profileId } = phone;
  const [ahead, now] = [ago(-172_800), () => ago(0)];
  const library = [row('tt1', { addedAt: ahead, savedAt: ahead, updatedAt: ahead })];
  await tablet.request('POST', '/sync/library', { profileId, library });
  await tablet.request('POST', '/user/history', { profileId, ...watch('tt1', 500, { clientUpdatedAt: ahead }) });
  await phone.request('DELETE', '/user/library/tt1');
  await phone.request('DELETE', '/user/history/tt1', { clientUpdatedAt: now() });
  expect(await snapshotOf(phone)).toMatchObject({ library: [], history: [] });
  await tablet.request('POST', '/sync/library', { profileId, library });
  expect((await snapshotOf(phone)).library).toEqual([]);
  await phone.request('POST', '/sync/library', { profileId, library: [row('tt1', { updatedAt: now() })] });
  expect((await snapshotOf(phone)).library).toHaveLength(1);
});

test('a title that is saved after its removal is back, though another mark was changed in between', async () => {
  const phone = await client.createAccount();
  const tablet = await phone.addDevice();
  const { profileId } = phone;
  const push = (device: typeof phone, mark: object, changed: object, updatedAt: string) =>
    device.request('POST', '/sync/library', {
      profileId,
      library: [{ ...row('tt1', { updatedAt, ...mark }), changed }],
    });
  await push(phone, { isFavorite: true }, { isInLibrary: ago(90), isFavorite: ago(90) }, ago(90));
  await push(phone, { isFavorite: false }, { isFavorite: ago(10) }, ago(10));
  await phone.request('DELETE', '/user/library/tt1', { clientUpdatedAt: ago(60) });
  expect((await snapshotOf(phone)).library).toEqual([]);
  await push(tablet, { isInLibrary: true }, { isInLibrary: ago(30) }, ago(30));
  expect((await snapshotOf(phone)).library).toMatchObject([{ isInLibrary: true }]);
});

test('a title that arrives late keeps the time at which it was added', async () => {
  const phone = await client.createAccount();
  const tablet = await phone.addDevice();
  const addedAt = ago(30);
  await tablet.request('GET', '/sync/snapshot');
  await phone.request('POST', '/sync/library', { profileId: phone.profileId, library: [row('tt1', { addedAt })] });
  const [title] = (await snapshotOf(phone)).library;
  expect(title.addedAt).toBe(addedAt);
});

test('the history is correct in whatever order saves arrive', async () => {
  const phone = await client.createAccount();
  const save = (imdbId: string, seconds: number, more: object = {}) =>
    phone.request('POST', '/user/history', { profileId: phone.profileId, ...watch(imdbId, seconds, more) });
  const kept = async (imdbId: string) =>
    (await snapshotOf(phone)).history.find((one: { imdbId: string }) => one.imdbId === imdbId);

  const saved = await save('tt1', 400, { updateSource: 'pause' });
  expect(saved).toMatchObject({ success: true, data: { currentTime: 400, type: 'movie', duration: 1000 } });
  expect(saved.data).not.toHaveProperty('season');
  expect(await save('tt1', 100, { clientUpdatedAt: ago(60) })).toMatchObject({ ignored: true });
  expect(await kept('tt1')).toMatchObject({ currentTime: 400 });

  // At the end of a film, the app deletes its unfinished row and saves a finished one at the same moment. The finished
  // row stays, whichever request arrives first.
  const [beforeEnd, end] = [ago(1), ago(0)];
  await phone.request('DELETE', '/user/history/tt1');
  expect(await save('tt1', 500, { clientUpdatedAt: beforeEnd })).toMatchObject({
    ignored: true,
    ignoredReason: 'stale_delete_tombstone',
  });
  expect(await save('tt1', 1000, { clientUpdatedAt: end })).toMatchObject({ applied: true });
  await phone.request('DELETE', '/user/history/tt1');
  expect(await kept('tt1')).toMatchObject({ progressSeconds: 1000 });

  await save('tt1', 200, { clientUpdatedAt: ago(0) });
  expect(await kept('tt1')).toMatchObject({ currentTime: 200, progressSeconds: 1000, progress: 100 });
  const unwatch = (clientUpdatedAt: string) =>
    phone.request('PATCH', '/user/library/tt1/watched', { watched: false, mediaType: 'movie', clientUpdatedAt });
  // The film was marked as unwatched before it was started again, so the new position stays.
  await unwatch(beforeEnd);
  expect(await kept('tt1')).toMatchObject({ currentTime: 200, progressSeconds: 200, progress: 20 });
  await save('tt1', 1000, { clientUpdatedAt: ago(0) });
  await unwatch(ago(0));
  expect(await kept('tt1')).toBeUndefined();

  const episodes = [1, 2].map((episode) => ({ season: 1, episode, runtimeSeconds: 1500 }));
  await phone.request('POST', '/user/history/mark', { imdbId: 'tt2', watched: true, episodes });
  await phone.request('DELETE', '/user/history', { clientUpdatedAt: ago(60) });
  await phone.request('POST', '/user/history/mark', {
    imdbId: 'tt2',
    watched: false,
    episodes,
    clientUpdatedAt: ago(60),
  });
  expect((await snapshotOf(phone)).history).toHaveLength(2);
  await phone.request('POST', '/user/history/mark', { imdbId: 'tt2', watched: false, episodes: [episodes[0]] });
  // Marks both episodes as watched, with an earlier date. Episode 1 was marked as unwatched after that, and stays so.
  await phone.request('POST', '/user/history/mark', {
    imdbId: 'tt2',
    watched: true,
    episodes,
    clientUpdatedAt: ago(60),
  });
  expect((await snapshotOf(phone)).history).toMatchObject([{ imdbId: 'tt2', episode: 2, progress: 100 }]);
});

test('an episode that is marked again is not affected by older changes that arrive later', async () => {
  const phone = await client.createAccount();
  const episode = { season: 1, episode: 1 };
  const mark = (imdbId: string, seconds: number, more: object = {}) => {
    const body = { imdbId, watched: true, episodes: [episode], clientUpdatedAt: ago(seconds), ...more };
    return phone.request('POST', '/user/history/mark', body);
  };
  const play = (imdbId: string, seconds: number, more: object = {}) => {
    const body = watch(imdbId, 1000, { mediaType: 'series', ...episode, clientUpdatedAt: ago(seconds), ...more });
    return phone.request('POST', '/user/history', body);
  };
  const forget = (imdbId: string) =>
    phone.request('DELETE', `/user/history/${imdbId}?season=1&episode=1`, { clientUpdatedAt: ago(30) });
  await mark('tt1', 60);
  await mark('tt1', 10);
  await forget('tt1');
  // The episode was played, deleted from the history and then marked as watched. The mark arrives first.
  await mark('tt2', 10);
  await play('tt2', 60);
  await forget('tt2');
  // The episode was marked as watched, started again, unmarked and marked again. The unmarking arrives last.
  await mark('tt3', 60);
  await play('tt3', 50, { currentTime: 300, isMark: true });
  await mark('tt3', 10);
  await mark('tt3', 30, { watched: false, isMark: true });
  const watched = { progress: 100 };
  expect((await snapshotOf(phone)).history).toMatchObject([watched, watched, watched]);
});

test('an outdated list of add-ons is rejected, and a removed default stays removed', async () => {
  const phone = await client.createAccount();
  const cinemeta = { id: 'com.linvo.cinemeta', manifestUrl: 'https://a/manifest.json', manifest: '{"id":"c"}' };
  const put = (addons: object[], readAt: string) => phone.request('PUT', '/sync/addons', { addons, readAt });
  expect(await phone.request('GET', '/sync/addons')).toMatchObject({ addons: [], addonsSeededAt: null });
  await put([cinemeta, { id: 'b' }], ago(0));
  await put([{ id: 'b' }], ago(-1));
  await put([cinemeta], ago(25));
  const list = await phone.request('GET', '/sync/addons');
  expect(list.addons.map(({ id }: { id: string }) => id)).toEqual(['b']);
  expect(list.removedDefaultAddonIds).toEqual(['com.linvo.cinemeta']);
  await put([{ id: 'b' }, cinemeta], ago(-1));
  expect(await phone.request('GET', '/sync/addons')).toMatchObject({
    removedDefaultAddonIds: [],
    addons: [{ id: 'b' }, { manifest: { id: 'c' } }],
  });
});

test('an add-on that is removed and added again needs a new consent to tracking', async () => {
  const phone = await client.createAccount();
  const put = (...ids: string[]) =>
    phone.request('PUT', '/sync/addons', { addons: ids.map((id) => ({ id })), readAt: ago(-1) });
  await put('diary', 'log');
  for (const id of ['diary', 'log'])
    await phone.request('PUT', `/sync/addons/tracking-consent/${id}`, { consent: true });
  await put('log');
  await put('log', 'diary');
  expect((await phone.request('GET', '/sync/addons/tracking-consent')).data.addonIds).toEqual(['log']);
});

test('a response has the list of add-ons only once, and compressed if the client accepts that', async () => {
  const phone = await client.createAccount();
  const manifest = { id: 'long', name: 'x'.repeat(50_000) };
  await phone.request('PUT', '/sync/addons', { addons: [{ id: 'long', manifest }], readAt: ago(0) });
  const sizeOf = async (encoding: string) => {
    const { status, headers, body } = await phone.call('GET', '/sync/addons', undefined, {
      'Accept-Encoding': encoding,
    });
    expect([status, body.addons[0].manifest]).toEqual([200, manifest]);
    return Number(headers.get('content-length'));
  };
  expect(await sizeOf('identity')).toBeLessThan(60_000);
  expect(await sizeOf('gzip')).toBeLessThan(6000);
});

test('an older app, which sends no `readAt`, can replace its add-ons with a clock that is behind', async () => {
  const phone = await client.createAccount();
  for (const id of ['a', 'b']) {
    await phone.request('PUT', '/sync/addons', { addons: [{ id }], clientUpdatedAt: ago(180) });
    expect((await phone.request('GET', '/sync/addons')).addons).toMatchObject([{ id }]);
  }
});

test("after the backend's clock was set back, the first of two devices that read the add-ons can change them", async () => {
  const phone = await client.createAccount();
  const read = async () => (await phone.request('GET', '/sync/addons')).serverTime;
  const put = async (id: string, readAt: string) =>
    (await phone.request('PUT', '/sync/addons', { addons: [{ id }], readAt })).data.applied;
  await client.advanceClock(600_000);
  await put('a', await read());
  await client.advanceClock(-600_000);
  const readAt = await read();
  expect([await put('b', readAt), await put('c', readAt)]).toEqual([true, false]);
});

test('a socket with an outdated token reconnects with the fresh one', async () => {
  const phone = await client.createAccount();
  const stale = phone.tokens.accessToken;
  phone.tokens.accessToken = 'outdated';
  let retries = 0;
  const connected = phone.connect('sync', () => {
    retries += 1;
    phone.tokens.accessToken = stale;
  });
  expect((await connected).connected).toBe(true);
  expect(retries).toBe(1);
});

test('the test controls set a response once, and list requests', async () => {
  const phone = await client.createAccount();
  await client.reset();
  await client.planResponse({ path: '/sync/*', method: 'GET', status: 429, retryAfter: 2 });
  const refused = await phone.call('GET', '/sync/settings');
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([429, '2']);
  await phone.request('GET', '/sync/settings');
  const asked = (await client.requests()).filter(({ path }) => path === '/sync/settings');
  expect(asked.map(({ status }) => status)).toEqual([429, 200]);
  await client.call('POST', '/telemetry/event', { errorType: 'x' });
  expect(await client.telemetry()).toEqual([{ kind: 'event', body: { errorType: 'x' } }]);
  await client.reset();
});
