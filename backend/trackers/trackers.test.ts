import { Hono } from 'hono';
import { afterAll, expect, test } from 'vitest';
import { libraryResponse } from '../../samples/libraryResponse';
import { serve } from '../../server/serve';
import { type AccountDevice, backendClient } from '../../tests/backend';
import { createBackend } from '../backend';
import { startTestBackend } from '../testBackend';

const samples = await serve(
  new Hono().get('/library.json', (context) => context.json(libraryResponse('http://samples', Date.now()))),
  0,
);
const { app } = createBackend({ sendMail: () => {}, samplesUrl: samples.address, withTestControls: true });
const { server, address } = await serve(app, 0);
const client = backendClient(address);
afterAll(() => {
  samples.server.close();
  server.close();
});

const approve = (tracker: string, code: string, backend = address) =>
  fetch(`${backend}/sites/${tracker}/approve`, {
    method: 'POST',
    body: new URLSearchParams({ code, username: 'ann' }),
  });
const read = async (device: AccountDevice, path: string) => (await device.request('GET', path)).data;

test('a tracker is linked by a code and imports its history, which is removed with the link', async () => {
  const phone = await client.createAccount();
  const history = async () => (await read(phone, '/sync/snapshot')).history;
  expect(await read(phone, '/simkl/status')).toMatchObject({ configured: true, connected: false });
  expect((await fetch(`${address}/sites/simkl/`)).status).toBe(200);

  const { userCode } = (await phone.request('POST', '/simkl/pin/start')).data;
  const poll = async () => (await phone.request('POST', '/simkl/pin/poll', { userCode })).data.status;
  expect(await poll()).toBe('pending');
  expect((await approve('simkl', 'WRONG')).status).toBe(400);
  expect((await approve('simkl', userCode.toLowerCase())).status).toBe(200);
  // Sets the clock back, since on a slow machine the first import could already be due.
  await client.advanceClock(-60_000);
  expect(await poll()).toBe('connected');
  expect(await read(phone, '/simkl/status')).toMatchObject({ connected: true, username: 'ann', lastSyncAt: null });

  await client.advanceClock(64_000);
  const { lastSyncAt, stats } = await read(phone, '/simkl/status');
  expect([typeof lastSyncAt, stats.summary.watchedMovies > 0]).toEqual(['string', true]);
  const { playbacks } = await read(phone, '/simkl/playback');
  expect(await history()).toContainEqual(
    expect.objectContaining({ imdbId: playbacks[0].imdbId, episode: playbacks[0].episode, externalSource: 'simkl' }),
  );
  const { imdbId, season, episode } = playbacks[0];
  const mark = { imdbId, episodes: [{ season, episode }] };
  await phone.request('POST', '/user/history/mark', { ...mark, watched: true });
  expect((await read(phone, '/simkl/playback')).playbacks).toEqual([]);

  await phone.request('POST', '/simkl/disconnect');
  expect(await history()).toEqual([expect.objectContaining({ imdbId, episode })]);
  await phone.request('POST', '/user/history/mark', { ...mark, watched: false, isMark: true });
  expect(await history()).toEqual([]);
  expect((await read(phone, '/simkl/library')).connected).toBe(false);
  await client.reset();
});

test('without the samples, no tracker is offered, and no profile seems linked', async () => {
  const { address, client } = await startTestBackend();
  const phone = await client.createAccount();
  const { userCode } = (await phone.request('POST', '/simkl/pin/start')).data;
  expect((await approve('simkl', userCode, address)).status).toBe(200);
  expect(await read(phone, '/simkl/status')).toMatchObject({ configured: false, connected: false });
  expect(await read(phone, '/simkl/library')).toMatchObject({ connected: false, items: [] });
});

test('a profile can request only a limited number of codes', async () => {
  const phone = await client.createAccount();
  const ask = async () => (await phone.call('POST', '/simkl/pin/start')).status;
  let status = await ask();
  for (let asked = 1; asked < 30 && status === 200; asked++) status = await ask();
  expect(status).toBe(429);
});

test('titles that only the app has are sent to the tracker once', async () => {
  const phone = await client.createAccount();
  const { profileId } = phone;
  const at = new Date().toISOString();
  const library = [
    { imdbId: 'tt5', type: 'movie', title: 'Saved', addedAt: at },
    { imdbId: 'tt6', type: 'series', title: 'Seen', addedAt: at },
    { imdbId: 'tt7', type: 'movie', title: 'Marked', addedAt: '2020-01-01T00:00:00.000Z', watched: true },
  ];
  await phone.request('POST', '/sync/library', { profileId, library });
  const episodes = [1, 2].map((episode) => ({ season: 1, episode }));
  await phone.request('POST', '/user/history/mark', { imdbId: 'tt6', watched: true, episodes, title: 'Seen' });

  const { authorizationUrl } = (await phone.request('POST', '/pindle/oauth/start')).data;
  expect(await (await fetch(authorizationUrl)).text()).toContain('Allow');
  await approve('pindle', new URL(authorizationUrl).searchParams.get('request') ?? '');
  expect(await read(phone, '/pindle/catch-up')).toMatchObject({
    available: true,
    episodes: 2,
    movies: 1,
    watchlist: 1,
  });
  await phone.request('POST', '/pindle/catch-up');
  expect(await read(phone, '/pindle/catch-up')).toMatchObject({ episodes: 0, movies: 0, watchlist: 0 });
  expect((await read(phone, '/pindle/library')).items).toMatchObject([
    { imdbId: 'tt7', title: 'Marked', status: 'watched', lastWatchedAt: '2020-01-01T00:00:00.000Z' },
    { imdbId: 'tt6', title: 'Seen', status: 'watching' },
    { imdbId: 'tt5', title: 'Saved', status: 'planning', watched: false },
  ]);
  const { text } = await phone.request('GET', '/user/history/export?format=csv');
  expect(text).toContain('tt7,Marked,movie,,,2020-01-01,yes,2020-01-01');
  await phone.request('POST', '/pindle/settings', { syncWatchlist: false });
  expect((await read(phone, '/pindle/library')).items).toEqual([]);
});

test('titles watched after linking a tracker are sent to it automatically, older ones are not', async () => {
  const phone = await client.createAccount();
  const finish = (imdbId: string, clientUpdatedAt?: string) =>
    phone.request('POST', '/user/history', {
      profileId: phone.profileId,
      imdbId,
      mediaType: 'movie',
      title: imdbId,
      clientUpdatedAt,
      progressSeconds: 90,
      durationSeconds: 90,
    });
  await finish('tt8', '2020-01-01T00:00:00.000Z');
  const { userCode } = (await phone.request('POST', '/simkl/pin/start')).data;
  await approve('simkl', userCode);
  await finish('tt9');
  expect((await read(phone, '/simkl/library')).items).toMatchObject([{ imdbId: 'tt9', simklStatus: 'completed' }]);
  expect(await read(phone, '/simkl/catch-up')).toMatchObject({ movies: 1 });
  await phone.request('POST', '/simkl/catch-up');
  expect(await read(phone, '/simkl/catch-up')).toMatchObject({ movies: 0 });
});

test('saving and removing a title in the app keeps its watch date on the tracker', async () => {
  const phone = await client.createAccount();
  const { userCode } = (await phone.request('POST', '/simkl/pin/start')).data;
  await approve('simkl', userCode);
  await phone.request('POST', '/simkl/mark-watched', { imdbId: 'tt8', watched: true });
  const items = async () => (await read(phone, '/simkl/library')).items;
  const [seen] = await items();
  for (const remove of [false, true]) {
    const titles = [{ imdbId: 'tt8' }, { imdbId: 'tt9' }];
    await phone.request('POST', '/simkl/watchlist/sync', { to: 'plantowatch', items: titles, remove });
    expect(await items()).toEqual(remove ? [seen] : [seen, expect.objectContaining({ simklStatus: 'plantowatch' })]);
  }
});

test('a title that was dropped on the tracker is planned there while it is saved in the app', async () => {
  const phone = await client.createAccount();
  const { userCode } = (await phone.request('POST', '/simkl/pin/start')).data;
  await approve('simkl', userCode);
  await client.advanceClock(4000);
  await read(phone, '/simkl/status');
  const find = async (wanted: (item: { imdbId: string; simklStatus: string }) => boolean) =>
    (await read(phone, '/simkl/library')).items.find(wanted);
  const dropped = await find(({ simklStatus }) => simklStatus === 'dropped');
  for (const remove of [false, true]) {
    await phone.request('POST', '/simkl/watchlist/sync', { to: 'plantowatch', items: [dropped], remove });
    const simklStatus = remove ? 'dropped' : 'plantowatch';
    expect(await find(({ imdbId }) => imdbId === dropped.imdbId)).toEqual({ ...dropped, simklStatus });
  }
  await client.reset();
});

test('a paused tracker receives nothing, and removing a mark restores its entry', async () => {
  const phone = await client.createAccount();
  const { userCode } = (await phone.request('POST', '/simkl/pin/start')).data;
  await approve('simkl', userCode);
  await client.advanceClock(4000);
  await read(phone, '/simkl/status');
  const lists = async () => (await read(phone, '/simkl/library')).items;
  const mark = (imdbId: string, watched: boolean) => phone.request('POST', '/simkl/mark-watched', { imdbId, watched });
  const before = await lists();

  await phone.request('POST', '/simkl/disable');
  await mark('tt8', true);
  await phone.request('POST', '/simkl/watchlist/sync', {
    to: 'plantowatch',
    items: [{ imdbId: 'tt9' }],
    remove: false,
  });
  await phone.request('POST', '/simkl/enable');
  expect(await lists()).toEqual(before);

  await mark('tt8', false);
  await mark('tt8', true);
  expect(await lists()).toHaveLength(before.length + 1);
  await mark('tt8', false);
  expect(await lists()).toEqual(before);
  await mark(before[0].imdbId, false);
  expect((await lists())[0].simklStatus).toBe('plantowatch');
  await client.reset();
});
