import { beforeEach, expect, test, vi } from 'vitest';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { isoTime, newestFirst } from '#/core/values/times';
import { createPlainAccount } from '../../../tests/simulation/plainAccount';
import { createSimulatedAccount, type SimulatedRequest } from '../../../tests/simulation/simulatedAccount';
import { createRandom } from '../../../tests/simulation/simulatedTime';
import {
  createSimulatedWorld,
  RELIABLE_NETWORK,
  type SimulatedDevice,
  type SimulatedWorld,
} from '../../../tests/simulation/simulatedWorld';
import { buildContinueWatchingList } from '../continue/continueWatchingList';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { historyOfAllTitles } from '../history/historyLimit';
import { withMarkedFilms } from '../history/markedFilms';

let world: SimulatedWorld;
let phone: SimulatedDevice;

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  world = createSimulatedWorld(createRandom(1));
  phone = world.addDevice('phone', 'anna');
  await world.pass(20_000);
  world.requests.length = 0;
});

const asked = () => world.requests.map(({ method, path }) => `${method} ${path}`);
const play = (device: SimulatedDevice, imdbId: string, currentTime: number, more: Partial<HistoryItem> = {}) =>
  device.library().updateProgress({
    imdbId,
    type: 'movie',
    duration: 6000,
    currentTime,
    progress: currentTime / 60,
    watchedAt: isoTime(world.clock.now()),
    ...more,
  });
const episodes = [1, 2, 3].map((episode) => ({ season: 1, episode }));
const add = (device: SimulatedDevice, imdbId: string) =>
  device.library().addToLibrary({ imdbId, type: 'movie', title: imdbId, addedAt: isoTime(world.clock.now()) });

const reads = () => asked().filter((request) => /revisions|snapshot/.test(request));

test('several triggers lead to one pull now and one later, and a profile switch pulls at once', async () => {
  const pulls = () => asked().filter((request) => request.endsWith('/dismissals')).length;
  for (const state of ['active', 'background', 'active'] as const) phone.appState(state);
  await world.pass(8000);
  expect(pulls()).toBe(1);
  await world.pass(10_000);
  expect(pulls()).toBe(2);
  phone.show('ben');
  await world.pass(1000);
  expect([pulls(), reads().at(-1)]).toEqual([3, 'GET /sync/snapshot']);
});

test('a start fetches the changes once', async () => {
  phone.restart();
  await world.pass(25_000);
  expect(reads()).toEqual(['GET /sync/revisions']);
});

test('a write that keeps failing is repeated with growing delays, without snapshots', async () => {
  world.refuseWhen(({ path }) => (/\/(history|library)$/.test(path) ? 500 : undefined));
  play(phone, 'tt1', 600);
  add(phone, 'tt2');
  phone.library().removeFromContinueWatching('tt3');
  for (const profileId of ['ben', 'anna']) phone.show(profileId);
  await world.pass(600_000);
  world.requests.length = 0;
  await world.pass(600_000);
  expect(asked().filter((request) => request.includes('snapshot'))).toEqual([]);
  expect(asked().filter((request) => request === 'POST /sync/library').length).toBeLessThanOrEqual(10);
  world.refuseWhen(() => undefined);
  await world.pass(70_000);
  expect(world.account.library.list('anna')).toHaveLength(1);
});

test.each([403, 422])('a write that is refused with %i blocks no other writes, and is not lost', async (status) => {
  const tablet = world.addDevice('tablet', 'anna');
  for (const id of ['tt3', 'tt4']) play(phone, id, 600);
  await world.pass(20_000);
  const isAbout = ({ path, body }: SimulatedRequest) => `${path} ${JSON.stringify(body)}`.includes('tt3');
  world.refuseWhen((request) => (isAbout(request) ? status : undefined));
  phone.goOnline(false);
  for (const id of ['tt1', 'tt2', 'tt3', 'tt5', 'tt6']) add(phone, id);
  for (const id of ['tt3', 'tt4']) phone.library().removeFromContinueWatching(id);
  await world.pass(20_000);
  phone.goOnline(true);
  await world.pass(70_000);
  expect(world.account.library.list('anna').map(({ imdbId }) => imdbId)).toEqual(['tt1', 'tt2', 'tt5', 'tt6']);
  expect(world.account.history.list('anna')).toMatchObject([{ imdbId: 'tt3' }]);

  world.requests.length = 0;
  for (let minute = 0; minute < 240; minute++) {
    play(tablet, 'tt7', 600 + minute);
    await world.pass(60_000);
  }
  expect(world.requests.filter(isAbout).length).toBeLessThanOrEqual(15);
  expect(asked().filter((request) => request.includes('snapshot')).length).toBeLessThanOrEqual(1);
  for (const profileId of ['ben', 'anna']) phone.show(profileId);
  await world.pass(20_000);
  expect(phone.library().library).toHaveLength(5);
  world.refuseWhen(() => undefined);
  phone.restart();
  await world.pass(70_000);
  expect(world.account.library.list('anna')).toHaveLength(5);
  expect(phone.storage.getAllKeys().filter((key) => key.startsWith('pending_'))).toEqual([]);
});

test.each([true, false])(
  'changes of a record with a refused edit arrive once the edit is accepted, restart: %s',
  async (restarts) => {
    const tablet = world.addDevice('tablet', 'anna');
    play(phone, 'tt1', 600);
    await world.pass(20_000);
    world.refuseWhen(({ method }) => (method === 'DELETE' ? 403 : undefined));
    phone.library().removeFromContinueWatching('tt1');
    await world.pass(40_000);
    play(tablet, 'tt1', 6000);
    await world.pass(40_000);
    expect(phone.library().watchedIndex).toEqual([]);
    world.refuseWhen(() => undefined);
    if (restarts) phone.restart();
    // The backend has refused the deletion repeatedly, so it is only sent again after many minutes.
    else await world.pass(1_500_000);
    play(tablet, 'tt2', 600);
    await world.pass(70_000);
    expect(phone.library().watchedIndex).toEqual(['tt1']);
  },
);

test('offline edits are sent after a switch to another profile', async () => {
  phone.goOnline(false);
  add(phone, 'tt1');
  play(phone, 'tt2', 600);
  phone.show('ben');
  phone.goOnline(true);
  await world.pass(5000);
  expect(world.account.library.list('anna')).toMatchObject([{ imdbId: 'tt1' }]);
  expect(world.account.history.list('anna')).toMatchObject([{ imdbId: 'tt2' }]);
});

test('playback requires no snapshot', async () => {
  for (let save = 1; save <= 198; save++) {
    phone.library().updateProgress(
      {
        imdbId: 'tt1',
        type: 'movie',
        duration: 6000,
        currentTime: save * 5,
        watchedAt: isoTime(world.clock.now()),
      },
      save % 6 !== 0,
      'autosave',
    );
    await world.pass(5000);
  }
  await world.pass(70_000);
  expect(asked()).toContain('GET /sync/revisions');
  expect(asked()).not.toContain('GET /sync/snapshot');
});

test('a poster that is too large for the backend stays on the device, and the progress reaches the others', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  const small = 'https://host.test/1.jpg';
  const large = `data:image/jpeg;base64,${'A'.repeat(64 * 1024)}`;
  play(phone, 'tt1', 600, { poster: small });
  play(phone, 'tt2', 700, { poster: large });
  await world.pass(70_000);
  const postersOn = (device: SimulatedDevice) =>
    Object.fromEntries(device.library().history.map(({ imdbId, poster }) => [imdbId, poster]));
  expect(postersOn(tablet)).toEqual({ tt1: small, tt2: null });
  expect(postersOn(phone)).toEqual({ tt1: small, tt2: large });
});

test('a playback save writes only the history, and an edit sends only its own title', async () => {
  add(phone, 'tt1');
  play(phone, 'tt5', 6000);
  await world.pass(5000);
  const before = phone.library();
  const written: string[] = [];
  phone.storage.onChange((key) => written.push(key));
  play(phone, 'tt2', 600);
  expect(phone.library()).toMatchObject({ library: before.library, watchedIndex: before.watchedIndex });
  expect(phone.library().library).toBe(before.library);
  expect(phone.library().watchedIndex).toBe(before.watchedIndex);
  expect(written.splice(0)).toEqual([expect.stringMatching(/^history_anna\/\d+$/), 'pending_history_anna']);
  phone.library().toggleFavorite('tt1');
  expect(written).toEqual([expect.stringMatching(/^library_anna\/\d+$/), 'pending_library_dirty_anna']);

  add(phone, 'tt3');
  await world.pass(5000);
  const pushes = world.requests.filter(({ path }) => path === '/sync/library');
  expect(pushes.map(({ body }) => (body as { library: object[] }).library)).toMatchObject([
    [{ imdbId: 'tt1' }],
    [{ imdbId: 'tt1', isFavorite: true }, { imdbId: 'tt3' }],
  ]);
});

test("a finished film's row is sent after the deletion with which the player begins", async () => {
  play(phone, 'tt1', 5000);
  await world.pass(1000);
  world.requests.length = 0;
  phone.library().removeFromHistory('tt1');
  play(phone, 'tt1', 6000);
  await world.pass(1000);
  expect(asked()).toEqual(['DELETE /user/history/tt1', 'POST /user/history']);
  expect(phone.library()).toMatchObject({ history: [{ imdbId: 'tt1', progress: 100 }], watchedIndex: ['tt1'] });
});

test('the save on exit does not wait for the previous save', async () => {
  world.setNetwork({ ...RELIABLE_NETWORK, slow: 1 });
  play(phone, 'tt1', 600);
  await world.pass(1);
  world.setNetwork(RELIABLE_NETWORK);
  const [row] = phone.library().history;
  phone.library().updateProgress({ ...row!, currentTime: 700 }, false, 'exit');
  await world.pass(80);
  expect(world.account.history.list('anna')).toMatchObject([{ currentTime: 700 }]);
});

test('refused marks are undone in the profile that made them, even after a profile switch', async () => {
  play(phone, 'tt5', 3000, { type: 'series', season: 1, episode: 1 });
  await world.pass(1000);
  const before = phone.library();
  world.refuseWhen(({ path }) => (path.endsWith('/mark') ? 500 : undefined));
  const marked = phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes });
  expect(phone.library().watchedIndex).toEqual(['tt5:1:1', 'tt5:1:2', 'tt5:1:3']);
  phone.show('ben');
  play(phone, 'tt9', 100);
  const refused = expect(marked).rejects.toThrow();
  await world.pass(1000);
  await refused;
  expect(phone.library().history.map(({ imdbId }) => imdbId)).toEqual(['tt9']);
  phone.show('anna');
  expect(phone.library()).toMatchObject({ history: before.history, watchedIndex: [] });
  expect(phone.storage.getItem('pending_history_anna')).toBeNull();
});

test('marking more episodes than the history holds keeps all resume positions and marks on all devices', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  play(phone, 'tt1', 600);
  play(phone, 'tt2', 6000);
  await world.pass(1000);
  const series = Array.from({ length: 12 }, (_, at) => `tt${100 + at}`);
  const season = Array.from({ length: 45 }, (_, at) => ({ season: 1, episode: at + 1 }));
  for (const imdbId of series) {
    void phone.library().markEpisodes({ imdbId, watched: true, episodes: season });
    await world.pass(40_000);
  }
  play(phone, 'tt2', 900);
  for (const device of [phone, tablet]) {
    const { history, watchedIndex } = device.library();
    expect(history).toHaveLength(500);
    expect(device.library().getProgress('tt1')).toMatchObject({ currentTime: 600 });
    expect(watchedIndex).toHaveLength(1 + 12 * 45);
    for (const imdbId of series) expect(device.library().getProgress(imdbId, 1, 45)).toBeDefined();
  }
});

test('titles that were cut from the history keep their name, order and farthest episode', async () => {
  const device = world.addDevice('short', 'anna', 0, { historyLimit: 2 });
  const other = world.addDevice('short too', 'anna', 0, { historyLimit: 2 });
  await world.pass(1000);
  play(device, 'tt1', 6000, { title: 'A film' });
  for (const imdbId of ['tt5', 'tt6', 'tt7']) {
    await world.pass(1000);
    void device.library().markEpisodes({ imdbId, watched: true, episodes, title: `Series ${imdbId}` });
  }
  await world.pass(40_000);
  const standing = ({ library }: SimulatedDevice) =>
    newestFirst(historyOfAllTitles(library()), ({ watchedAt }) => watchedAt)
      .map(({ title, episode = '' }) => `${title} ${episode}`.trim())
      .join(', ');
  for (const one of [device, other]) expect(standing(one)).toBe('Series tt7 3, Series tt6 3, Series tt5 3, A film');

  world.requests.length = 0;
  void device.library().markEpisodes({ imdbId: 'tt5', watched: false, episodes: episodes.slice(2) });
  await world.pass(40_000);
  for (const one of [device, other]) expect(standing(one)).toBe('Series tt7 3, Series tt6 3, Series tt5 2, A film');
  expect(asked()).not.toContain('GET /sync/snapshot');

  void device.library().clearHistory();
  await world.pass(40_000);
  expect(device.library().lastSeen).toEqual([]);
});

test('queueing the marks of a long series takes only a few storage writes', async () => {
  const long = Array.from({ length: 1200 }, (_, at) => ({ season: 1, episode: at + 1 }));
  let writes = 0;
  phone.storage.onChange((key) => {
    if (key.startsWith('pending_')) writes += 1;
  });
  for (const watched of [true, false]) {
    void phone.library().markEpisodes({ imdbId: 'tt5', watched, episodes: long });
    await world.pass(1000);
    expect(phone.library().watchedIndex).toHaveLength(watched ? long.length : 0);
  }
  // Episodes that the history no longer holds are unmarked in a separate request, since they may have been played.
  expect(writes).toBe(6);
  expect(asked().filter((request) => request.startsWith('POST'))).toHaveLength(3);
});

test('signing up as a guest sends all marks and dismissals, also those of rows that were cut from the history', async () => {
  const guest = world.addDevice('guest', 'guest', 0, { historyLimit: 2 });
  play(guest, 'tt1', 600);
  await world.pass(1000);
  void guest.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes });
  await world.pass(1000);
  guest.library().removeFromContinueWatching('tt5');
  await guest.signUp('carl');
  await world.pass(60_000);
  const keys = world.account.history.list('carl').map(({ imdbId, episode }) => `${imdbId} ${episode ?? ''}`);
  expect(keys.sort()).toEqual(['tt1 ', 'tt5 1', 'tt5 2', 'tt5 3']);
  expect(world.account.dismissals.list('carl')).toMatchObject([{ imdbId: 'tt5' }]);
  expect(guest.library().watchedIndex).toHaveLength(3);
});

test('after sign-up, episodes that were cut from the history are marks only in a series that was marked', async () => {
  const guest = world.addDevice('guest', GUEST_PROFILE_ID, 0, { historyLimit: 3 });
  for (const episode of episodes) play(guest, 'tt4', 6000, { type: 'series', ...episode });
  await world.pass(1000);
  const series = { imdbId: 'tt5', type: 'series', title: 'Series', addedAt: isoTime(world.clock.now()) } as const;
  const setWatched = (watched: boolean) =>
    guest.library().markSeries(series, watched, [{ imdbId: 'tt5', watched, episodes }]);
  void setWatched(true);
  await guest.signUp('carl');
  await world.pass(60_000);
  const marks = world.account.history.list('carl').filter(({ isMark }) => isMark);
  expect(marks.map(({ imdbId }) => imdbId)).toEqual(['tt5', 'tt5', 'tt5']);
  void setWatched(false);
  await world.pass(60_000);
  expect(guest.library().watchedIndex).toEqual(['tt4:1:1', 'tt4:1:2', 'tt4:1:3']);
});

test("a guest's data goes to the main profile, even if a kid's profile is opened first", async () => {
  const guest = world.addDevice('guest', 'guest');
  add(guest, 'tt1');
  await world.pass(1000);
  await guest.signUp('kid', 'carl');
  await world.pass(60_000);
  expect(guest.library().library).toEqual([]);
  expect(['kid', 'carl'].map((id) => world.account.library.list(id).length)).toEqual([0, 1]);
});

test('clearing the history affects the profile that requested it, and nothing if it is refused', async () => {
  play(phone, 'tt1', 600);
  await world.pass(1000);
  world.refuseWhen(() => 500);
  const refused = expect(phone.library().clearHistory()).rejects.toThrow();
  await world.pass(1000);
  await refused;
  expect(phone.library().history).toHaveLength(1);
  world.refuseWhen(() => undefined);
  const cleared = phone.library().clearHistory();
  phone.show('ben');
  play(phone, 'tt2', 600);
  await world.pass(1000);
  await cleared;
  expect(phone.library().history).toHaveLength(1);
  phone.show('anna');
  expect(phone.library().history).toEqual([]);
});

test('a film that is unmarked offline stays unwatched, and keeps other offline edits and progress', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  add(phone, 'tt1');
  phone.library().setWatched('tt1', true, 'movie');
  play(phone, 'tt1', 6000);
  await world.pass(40_000);
  phone.goOnline(false);
  phone.library().toggleFavorite('tt1');
  phone.library().setWatched('tt1', false, 'movie');
  play(phone, 'tt1', 600);
  phone.restart();
  await world.pass(1000);
  phone.goOnline(true);
  await world.pass(60_000);
  for (const device of [phone, tablet]) {
    expect(device.library()).toMatchObject({
      library: [{ isFavorite: true, watched: false }],
      history: [{ currentTime: 600 }],
      watchedIndex: [],
    });
  }
});

test.each([true, false])(
  'marking a half-watched film hides it from Continue Watching, and unmarking restores its position, online: %s',
  async (isOnline) => {
    const tablet = world.addDevice('tablet', 'anna');
    const goesOn = ({ library, history }: ReturnType<typeof phone.library>) =>
      buildContinueWatchingList(withMarkedFilms(history, library), {}, [], library).map(
        ({ currentTime }) => currentTime,
      );
    add(phone, 'tt1');
    await world.pass(40_000);
    phone.goOnline(isOnline);
    play(phone, 'tt1', 600);
    await world.pass(40_000);
    phone.library().setWatched('tt1', true, 'movie');
    await world.pass(40_000);
    expect(goesOn(phone.library())).toEqual([]);
    if (isOnline) expect(goesOn(tablet.library())).toEqual([]);
    phone.library().setWatched('tt1', false, 'movie');
    await world.pass(1000);
    phone.goOnline(true);
    await world.pass(60_000);
    for (const device of [phone, tablet]) expect(goesOn(device.library())).toEqual([600]);
    expect(world.account.history.list('anna')).toMatchObject([{ currentTime: 600 }]);
    phone.library().setWatched('tt1', true, 'movie');
    await world.pass(1000);
    play(phone, 'tt1', 900);
    expect(goesOn(phone.library())).toEqual([900]);
  },
);

test('a film that was finished offline stays unwatched if it is unmarked before the row was sent', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  await world.pass(40_000);
  phone.goOnline(false);
  play(phone, 'tt1', 6000);
  play(tablet, 'tt2', 600);
  await world.pass(70_000);
  phone.goOnline(true);
  await world.pass(100);
  phone.library().setWatched('tt1', false, 'movie');
  await world.pass(5000);
  expect(phone.library()).toMatchObject({ history: [{ imdbId: 'tt2' }], watchedIndex: [] });
  expect(world.account.history.list('anna')).toMatchObject([{ imdbId: 'tt2' }]);
});

test.each([true, false])(
  'episodes that are marked offline (watched: %s) are synced to all devices',
  async (watched) => {
    const tablet = world.addDevice('tablet', 'anna');
    if (!watched) void phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes });
    await world.pass(40_000);
    phone.goOnline(false);
    void phone.library().markEpisodes({ imdbId: 'tt5', watched, episodes });
    await world.pass(1000);
    phone.restart();
    phone.goOnline(true);
    await world.pass(60_000);
    for (const device of [phone, tablet]) expect(device.library().watchedIndex).toHaveLength(watched ? 3 : 0);
  },
);

test('a failing deletion blocks no other writes', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  await world.pass(1000);
  world.refuseWhen(({ method }) => (method === 'DELETE' ? 500 : undefined));
  play(tablet, 'tt5', 100, { type: 'series', season: 1, episode: 1 });
  await world.pass(15_000);
  phone.library().removeFromContinueWatching('tt5');
  await world.pass(30_000);
  expect(phone.library().history).toEqual([]);
  play(phone, 'tt5', 200, { type: 'series', season: 1, episode: 2 });
  await world.pass(70_000);
  expect(tablet.library().history.map(({ episode }) => episode)).toEqual([2, 1]);
  world.refuseWhen(() => undefined);
  await world.pass(70_000);
  for (const device of [phone, tablet]) expect(device.library().history.map(({ episode }) => episode)).toEqual([2]);
});

test("changes of another profile's settings are ignored", async () => {
  const tablet = world.addDevice('tablet', 'ben');
  await world.pass(1000);
  tablet.settings().updateSettings({ skipIntro: true });
  await world.pass(5000);
  tablet.show('anna');
  tablet.settings().updateSettings({ autoPlay: true });
  await world.pass(5000);
  expect(phone.settings().settings).toMatchObject({ autoPlay: true, skipIntro: false });
});

test('failed writes are repeated automatically', async () => {
  world.refuseWhen(({ path }) => (path === '/user/history' || path === '/sync/library' ? 503 : undefined));
  play(phone, 'tt1', 600);
  add(phone, 'tt1');
  await world.pass(30_000);
  world.refuseWhen(() => undefined);
  await world.pass(90_000);
  expect(world.account.history.list('anna')).toHaveLength(1);
  expect(world.account.library.list('anna')).toHaveLength(1);
});

const TEN_MINUTES = 600_000;
const playByOwnClock = (device: SimulatedDevice, currentTime: number, more: Partial<HistoryItem> = {}) =>
  play(device, 'tt1', currentTime, { watchedAt: isoTime(device.now()), ...more });
const firstEpisode = { type: 'series', season: 1, episode: 1 } as const;
const markFirst = (device: SimulatedDevice, watched: boolean) =>
  device.library().markEpisodes({ imdbId: 'tt1', watched, episodes: episodes.slice(0, 1) });

test.each<[string, (device: SimulatedDevice) => unknown, Partial<HistoryItem>]>([
  ['clearing the history', (device) => device.library().clearHistory(), {}],
  ['unwatching a film', (device) => device.library().setWatched('tt1', false, 'movie'), {}],
  ['marking an episode', (device) => markFirst(device, true), firstEpisode],
  ['unmarking an episode', (device) => markFirst(device, false), firstEpisode],
])('on a device whose clock is behind, progress after %s is kept', async (_what, act, more) => {
  const tablet = world.addDevice('tablet', 'anna', -TEN_MINUTES);
  await world.pass(1000);
  void act(tablet);
  await world.pass(5000);
  playByOwnClock(tablet, 600, more);
  await world.pass(40_000);
  for (const device of [tablet, phone]) expect(device.library().history).toMatchObject([{ currentTime: 600 }]);
});

test('a device whose clock is ahead can undo its own edits, and does not block the progress of others', async () => {
  const tablet = world.addDevice('tablet', 'anna', TEN_MINUTES);
  tablet.library().addToLibrary({ imdbId: 'tt2', type: 'movie', title: 'tt2', addedAt: isoTime(tablet.now()) });
  playByOwnClock(tablet, 600);
  await world.pass(40_000);
  tablet.library().removeFromLibrary('tt2');
  tablet.library().removeFromContinueWatching('tt1');
  await world.pass(70_000);
  expect(phone.library()).toMatchObject({ library: [], history: [] });
  playByOwnClock(phone, 900);
  await world.pass(1000);
  expect(world.account.history.list('anna')).toMatchObject([{ currentTime: 900 }]);
});

test.each([
  ['revisions', 'anna'],
  ['a snapshot', 'ben'],
])('clearing the history deletes a row with a future date, received through %s', async (_how, meanwhile) => {
  const tablet = world.addDevice('tablet', 'anna', TEN_MINUTES);
  playByOwnClock(tablet, 600);
  await world.pass(40_000);
  tablet.show(meanwhile);
  await world.pass(15_000);
  void phone.library().clearHistory();
  await world.pass(15_000);
  tablet.show('anna');
  await world.pass(15_000);
  expect(tablet.library().history).toEqual([]);
});

test('a title of a type that the backend does not accept stays on the device', async () => {
  phone.library().addToLibrary({ imdbId: 'tt1', type: 'anime', title: 'tt1', addedAt: isoTime(world.clock.now()) });
  for (const profileId of ['anna', 'ben', 'anna']) {
    phone.show(profileId);
    await world.pass(15_000);
  }
  expect(phone.library().isInLibrary('tt1')).toBe(true);
});

test('a title that was saved offline keeps its marks when another device marks it too', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  add(tablet, 'tt2');
  phone.goOnline(false);
  add(phone, 'tt1');
  phone.library().toggleFavorite('tt1');
  await world.pass(60_000);
  play(tablet, 'tt2', 600);
  await world.pass(60_000);
  phone.goOnline(true);
  await world.pass(60_000);
  const { addedAt } = phone.library().library.find(({ imdbId }) => imdbId === 'tt1')!;
  tablet.library().setWatched('tt1', true, 'movie', { imdbId: 'tt1', type: 'movie', title: 'tt1', addedAt });
  await world.pass(60_000);
  expect(world.account.library.get('anna', 'tt1')).toMatchObject({
    isInLibrary: true,
    isFavorite: true,
    watched: true,
  });
});

test('changes that another device has undone are not sent to Simkl', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  const film = (imdbId: string) => ({ imdbId, type: 'movie' as const, title: imdbId, addedAt: '' });
  const mark = (device: SimulatedDevice, imdbId: string, watched: boolean) =>
    device.library().setWatched(imdbId, watched, 'movie', film(imdbId));
  await world.pass(20_000);
  phone.goOnline(false);
  for (const id of ['tt1', 'tt2']) add(phone, id);
  for (const id of ['tt3', 'tt4']) mark(phone, id, true);
  await world.pass(60_000);
  add(tablet, 'tt1');
  mark(tablet, 'tt3', true);
  await world.pass(20_000);
  tablet.library().removeFromLibrary('tt1');
  mark(tablet, 'tt3', false);
  await world.pass(20_000);
  phone.goOnline(true);
  await world.pass(70_000);
  expect(phone.sentToSimkl()).toEqual([
    { to: 'plantowatch', items: [{ imdbId: 'tt2', type: 'movie' }], remove: false },
    { imdbId: 'tt4', type: 'movie', watched: true },
  ]);
  expect(phone.storage.getAllKeys().filter((key) => key.startsWith('pending_'))).toEqual([]);
});

test('a change that was lost on the way to Simkl is sent again', async () => {
  world.setNetwork({ ...RELIABLE_NETWORK, lost: 1 });
  add(phone, 'tt1');
  await world.pass(1000);
  world.setNetwork(RELIABLE_NETWORK);
  await world.pass(60_000);
  expect(phone.sentToSimkl()).toHaveLength(1);
});

test('a removed title is not restored by a response, while its removal is queued or if the request was sent earlier', async () => {
  add(phone, 'tt1');
  add(phone, 'tt2');
  await world.pass(60_000);
  const snapshot = { resource: 'snapshot', profileId: 'anna', data: { library: world.account.library.list('anna') } };
  const askedAt = phone.now();
  phone.library().removeFromLibrary('tt1');
  await world.pass(1000);
  world.refuseWhen(({ method }) => (method === 'DELETE' ? 500 : undefined));
  phone.library().removeFromLibrary('tt2');
  await world.pass(1000);
  phone.receive('sync:event', { ...snapshot, at: isoTime(askedAt), askedAt });
  expect(phone.library().library).toEqual([]);
});

test('an unsent title survives a snapshot after the cursor has become invalid', async () => {
  world.refuseWhen(({ path }) => (path === '/sync/library' ? 503 : undefined));
  add(phone, 'tt1');
  phone.storage.setItem('kinzo.sync.revisionCursor.anna', String(Number.MAX_SAFE_INTEGER));
  await world.pass(40_000);
  expect(asked()).toContain('GET /sync/snapshot');
  expect(phone.library().isInLibrary('tt1')).toBe(true);
});

test.each([400, 422])('a save that is refused with %i is sent again with the next pull', async (status) => {
  world.refuseWhen(({ path }) => (path === '/user/history' ? status : undefined));
  play(phone, 'tt1', 600);
  await world.pass(1000);
  world.refuseWhen(() => undefined);
  await world.pass(70_000);
  expect(world.account.history.list('anna')).toHaveLength(1);
});

test('an episode that only the watched index has can be deleted on a device whose clock is behind', async () => {
  const tablet = world.addDevice('tablet', 'anna', -TEN_MINUTES, { historyLimit: 1 });
  void phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes });
  await world.pass(40_000);
  tablet.library().removeFromHistory('tt5', 1, 1);
  await world.pass(40_000);
  for (const device of [phone, tablet]) expect(device.library().watchedIndex).toEqual(['tt5:1:2', 'tt5:1:3']);
});

test('edits of known records count on a device whose clock is behind', async () => {
  const tablet = world.addDevice('tablet', 'anna', -TEN_MINUTES);
  add(phone, 'tt2');
  playByOwnClock(phone, 600, firstEpisode);
  await world.pass(40_000);
  tablet.library().removeFromLibrary('tt2');
  tablet.library().removeFromHistory('tt1', 1, 1);
  await world.pass(5000);
  tablet.library().addToLibrary({ imdbId: 'tt2', type: 'movie', title: 'again', addedAt: isoTime(tablet.now()) });
  playByOwnClock(tablet, 900, firstEpisode);
  await world.pass(40_000);
  expect(phone.library()).toMatchObject({ library: [{ title: 'again' }], history: [{ currentTime: 900 }] });
});

const YEAR = 365 * 24 * 60 * 60_000;

test.each<[string, (device: SimulatedDevice) => unknown]>([
  ['clearing the history', (device) => device.library().clearHistory()],
  ['unwatching a film', (device) => device.library().setWatched('tt1', false, 'movie')],
  ['dismissing a film', (device) => device.library().removeFromContinueWatching('tt1')],
])('after %s with a wrong clock that is then corrected, new progress is kept', async (_, remove) => {
  const tablet = world.addDevice('tablet', 'anna');
  phone.setClock(YEAR);
  playByOwnClock(phone, 6000);
  await world.pass(5000);
  void remove(phone);
  await world.pass(30_000);
  phone.setClock(0);
  playByOwnClock(phone, 1200);
  await world.pass(60_000);
  for (const device of [phone, tablet]) expect(device.library().history).toMatchObject([{ currentTime: 1200 }]);
});

test('setting the clock back while the app is open does not stop the sync', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  play(phone, 'tt1', 600);
  play(phone, 'tt2', 600);
  await world.pass(40_000);
  phone.goOnline(false);
  phone.library().removeFromContinueWatching('tt2');
  phone.setClock(-YEAR);
  phone.goOnline(true);
  play(tablet, 'tt1', 3000);
  await world.pass(60_000);
  expect(phone.library().history).toMatchObject([{ imdbId: 'tt1', currentTime: 3000 }]);
  expect(world.account.history.list('anna')).toMatchObject([{ imdbId: 'tt1', currentTime: 3000 }]);
});

test.each([
  ['marks', undefined],
  ['whole titles', createPlainAccount],
])('the first edits on a new device undo no other marks, on a backend that stores %s', async (_, account) => {
  world = createSimulatedWorld(createRandom(1), account);
  phone = world.addDevice('phone', 'anna');
  await world.pass(1000);
  add(phone, 'tt1');
  add(phone, 'tt2');
  phone.library().toggleFavorite('tt2');
  phone.library().setWatched('tt2', true, 'movie');
  phone.library().removeFromLibrary('tt2');
  await world.pass(20_000);
  world.setNetwork({ ...RELIABLE_NETWORK, slow: 1 });
  const tablet = world.addDevice('tablet', 'anna');
  await world.pass(1000);
  const item = { type: 'movie', title: 'tt', addedAt: isoTime(world.clock.now()) };
  tablet.library().toggleFavorite('tt1', { ...item, imdbId: 'tt1' });
  tablet.library().addToLibrary({ ...item, imdbId: 'tt2' });
  await world.pass(120_000);
  world.setNetwork(RELIABLE_NETWORK);
  await world.pass(60_000);
  for (const device of [phone, tablet]) {
    expect(Object.fromEntries(device.library().library.map((row) => [row.imdbId, row]))).toMatchObject({
      tt1: { isInLibrary: true, isFavorite: true },
      tt2: { isInLibrary: true, isFavorite: true, watched: true },
    });
  }
});

test('titles that are played and saved again before their removal was sent stay on a backend that ignores times', async () => {
  world = createSimulatedWorld(createRandom(1), createPlainAccount);
  phone = world.addDevice('phone', 'anna');
  play(phone, 'tt1', 600);
  for (const { episode } of episodes) play(phone, 'tt5', 600, { type: 'series', season: 1, episode });
  add(phone, 'tt2');
  phone.library().setWatched('tt2', true, 'movie');
  await world.pass(40_000);
  phone.goOnline(false);
  for (const imdbId of ['tt1', 'tt5']) phone.library().removeFromContinueWatching(imdbId);
  phone.library().setWatched('tt2', false, 'movie');
  phone.library().removeFromLibrary('tt2');
  await world.pass(3000);
  play(phone, 'tt1', 900);
  play(phone, 'tt5', 900, { type: 'series', season: 1, episode: 2 });
  add(phone, 'tt2');
  phone.library().setWatched('tt2', true, 'movie');
  await world.pass(3000);
  // The new mark arrives before the deletion of the old one.
  world.refuseWhen(({ path }) => (path.endsWith('/watched') ? 503 : undefined));
  phone.goOnline(true);
  await world.pass(20_000);
  world.refuseWhen(() => undefined);
  await world.pass(60_000);
  for (const { library, history } of [
    phone.library(),
    { library: world.account.library.list('anna'), history: world.account.history.list('anna') },
  ]) {
    expect(library).toMatchObject([{ imdbId: 'tt2', isInLibrary: true, watched: true }]);
    expect(history.map(({ imdbId, episode, currentTime }) => [imdbId, episode, currentTime]).sort()).toEqual([
      ['tt1', undefined, 900],
      ['tt5', 2, 900],
    ]);
  }
});

test("a title that is saved again before its removal was sent stays on another device's watchlist", async () => {
  const tablet = world.addDevice('tablet', 'anna');
  add(phone, 'tt1');
  await world.pass(40_000);
  phone.goOnline(false);
  phone.library().removeFromLibrary('tt1');
  await world.pass(3000);
  tablet.library().addToLibrary({ imdbId: 'tt1', type: 'movie', title: 'tt1', addedAt: '', watchlist: true });
  await world.pass(3000);
  add(phone, 'tt1');
  phone.goOnline(true);
  await world.pass(60_000);
  for (const device of [phone, tablet]) expect(device.library().library).toMatchObject([{ watchlist: true }]);
});

test('marks made after a removal are kept by a backend that dates the removal by its arrival', async () => {
  world = createSimulatedWorld(createRandom(1), createPlainAccount);
  phone = world.addDevice('phone', 'anna');
  add(phone, 'tt1');
  phone.library().toggleFavorite('tt1');
  await world.pass(40_000);
  world.refuseWhen(({ method }) => (method === 'DELETE' ? 503 : undefined));
  phone.library().removeFromLibrary('tt1');
  await world.pass(3000);
  phone.library().setWatched('tt1', true, 'movie');
  let isRemoved = false;
  world.refuseWhen(({ method, path }) => {
    isRemoved ||= method === 'DELETE';
    // Blocks edits until the removal has arrived, and then the fetching of changes until the next edit is sent.
    return (isRemoved ? /revisions|snapshot/ : /library$/).test(path) ? 503 : undefined;
  });
  await world.pass(60_000);
  expect(isRemoved).toBe(true);
  add(phone, 'tt2');
  await world.pass(10_000);
  world.refuseWhen(() => undefined);
  await world.pass(120_000);
  expect(world.account.library.get('anna', 'tt1')).toMatchObject({ isFavorite: true, watched: true });
});

test('a film that is played again before its dismissal was sent is not dismissed', async () => {
  play(phone, 'tt1', 600);
  await world.pass(20_000);
  phone.goOnline(false);
  phone.library().removeFromContinueWatching('tt1');
  await world.pass(3000);
  // At the end of a film, the player removes its row, then saves it as finished.
  phone.library().removeFromHistory('tt1');
  play(phone, 'tt1', 6000);
  expect(phone.library().cwDismissals).toEqual([]);
});

test('clearing the history includes saves under way, but no later ones, on a backend that ignores times', async () => {
  world = createSimulatedWorld(createRandom(1), createPlainAccount);
  phone = world.addDevice('phone', 'anna');
  await world.pass(20_000);
  world.setNetwork({ ...RELIABLE_NETWORK, slow: 1 });
  for (const imdbId of ['tt1', 'tt2', 'tt3']) play(phone, imdbId, 600);
  await world.pass(1000);
  void phone.library().clearHistory();
  await world.pass(1000);
  for (const imdbId of ['tt3', 'tt4']) play(phone, imdbId, 900);
  void phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes: episodes.slice(0, 2) });
  await world.pass(1000);
  void phone.library().markEpisodes({ imdbId: 'tt5', watched: false, episodes: episodes.slice(0, 1) });
  await world.pass(300_000);
  for (const rows of [phone.library().history, world.account.history.list('anna')])
    expect(rows.map((row) => `${historyItemKey(row)} ${row.currentTime}`).sort()).toEqual([
      'tt3:: 900',
      'tt4:: 900',
      'tt5:1:2 2700',
    ]);
});

test('an episode that is marked while its deletion is queued stays marked on a backend that ignores times', async () => {
  world = createSimulatedWorld(createRandom(1), createPlainAccount);
  phone = world.addDevice('phone', 'anna');
  playEpisode(phone, 2, 600);
  await world.pass(20_000);
  world.refuseWhen(({ method }) => (method === 'DELETE' ? 503 : undefined));
  phone.library().removeFromHistory('tt5', 1, 2);
  await world.pass(3000);
  void phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes: episodes.slice(1, 2) });
  await world.pass(3000);
  // If the deletion were still queued, it would delete the mark.
  expect(phone.storage.getAllKeys().filter((key) => key.startsWith('pending_'))).toEqual([]);
  world.refuseWhen(() => undefined);
  await world.pass(120_000);
  expect(phone.library().watchedIndex).toEqual(['tt5:1:2']);
  expect(world.account.history.list('anna')).toMatchObject([{ episode: 2, progress: 100 }]);
});

test('a title that is marked and saved again before the opposite was sent stays marked and saved', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  add(phone, 'tt1');
  add(phone, 'tt2');
  tablet.library().setWatched('tt1', true, 'movie', { imdbId: 'tt1', type: 'movie', title: 'tt1', addedAt: '' });
  await world.pass(40_000);
  world.refuseWhen(({ method }) => (method === 'DELETE' || method === 'PATCH' ? 503 : undefined));
  phone.library().setWatched('tt1', false, 'movie');
  phone.library().removeFromLibrary('tt2');
  await world.pass(1000);
  tablet.library().setWatched('tt1', false, 'movie');
  await world.pass(5000);
  phone.goOnline(false);
  phone.library().setWatched('tt1', true, 'movie');
  add(phone, 'tt1');
  add(phone, 'tt2');
  await world.pass(5000);
  world.refuseWhen(() => undefined);
  phone.goOnline(true);
  await world.pass(90_000);
  for (const device of [phone, tablet]) {
    expect(
      device
        .library()
        .library.map(({ imdbId, watched }) => [imdbId, watched ?? false])
        .sort(),
    ).toEqual([
      ['tt1', true],
      ['tt2', false],
    ]);
  }
});

test('an episode that is played while its series is being dismissed stays, unless it is deleted', async () => {
  world = createSimulatedWorld(createRandom(1), createPlainAccount);
  phone = world.addDevice('phone', 'anna');
  const playEpisode = (episode: number) => play(phone, 'tt5', 600, { type: 'series', season: 1, episode });
  for (const { episode } of episodes) playEpisode(episode);
  await world.pass(40_000);
  phone.library().removeFromContinueWatching('tt5');
  playEpisode(2);
  await world.pass(60_000);
  expect(world.account.history.list('anna')).toMatchObject([{ episode: 2 }]);
  expect(phone.storage.getAllKeys().filter((key) => key.startsWith('pending_'))).toEqual([]);
  world.setNetwork({ ...RELIABLE_NETWORK, slow: 1 });
  phone.library().removeFromContinueWatching('tt5');
  playEpisode(3);
  phone.library().removeFromHistory('tt5', 1, 3);
  await world.pass(300_000);
  expect(world.account.history.list('anna')).toEqual([]);
  for (const { episode } of episodes) playEpisode(episode);
  await world.pass(300_000);
  phone.goOnline(false);
  for (const _press of [1, 2]) phone.library().removeFromContinueWatching('tt5');
  await world.pass(1000);
  playEpisode(2);
  phone.goOnline(true);
  await world.pass(300_000);
  expect(world.account.history.list('anna')).toMatchObject([{ episode: 2 }]);
});

const SERIES = { imdbId: 'tt5', type: 'series', title: 'Series', addedAt: '2026-01-01T00:00:00.000Z' };
const markSeries = (device: SimulatedDevice, watched: boolean, marked = episodes) =>
  void device.library().markSeries(SERIES, watched, [{ imdbId: 'tt5', watched, episodes: marked }]);
const playEpisode = (device: SimulatedDevice, episode: number, currentTime: number) =>
  play(device, 'tt5', currentTime, { type: 'series', season: 1, episode });
const rowOfEpisode = (device: SimulatedDevice, number: number) =>
  device.library().history.find(({ episode }) => episode === number);

test.each(['phone', 'tablet'])(
  'undoing the mark of a series on the %s keeps played episodes and resume positions',
  async (name) => {
    const tablet = world.addDevice('tablet', 'anna');
    playEpisode(phone, 1, 6000);
    playEpisode(phone, 2, 600);
    const season = [1, 2, 3, 4, 5].map((episode) => ({ season: 1, episode }));
    void phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes: season.slice(4) });
    await world.pass(40_000);
    markSeries(phone, true, season);
    await world.pass(40_000);
    expect(tablet.library().watchedIndex).toHaveLength(5);
    playEpisode(tablet, 3, 6000);
    playEpisode(tablet, 4, 900);
    await world.pass(40_000);
    markSeries(name === 'phone' ? phone : tablet, false, season);
    await world.pass(60_000);
    for (const device of [phone, tablet]) {
      expect(device.library().watchedIndex).toEqual(['tt5:1:1', 'tt5:1:3', 'tt5:1:5']);
      expect(rowOfEpisode(device, 2)).toMatchObject({ currentTime: 600, progress: 10 });
      expect(rowOfEpisode(device, 4)).toMatchObject({ currentTime: 900, progress: 15 });
    }
  },
);

test('a title that was saved with a clock ahead can be removed after the clock is corrected', async () => {
  phone.setClock(3_600_000);
  add(phone, 'tt1');
  await world.pass(60_000);
  phone.goOnline(false);
  phone.library().removeFromLibrary('tt1');
  await world.pass(60_000);
  add(phone, 'tt1');
  // A profile switch fetches a snapshot before the title is sent.
  for (const profileId of ['ben', 'anna']) phone.show(profileId);
  phone.goOnline(true);
  await world.pass(60_000);
  phone.restart();
  phone.setClock(0);
  await world.pass(60_000);
  phone.library().removeFromLibrary('tt1');
  await world.pass(60_000);
  expect(world.account.library.list('anna')).toEqual([]);
});

test('a title that was removed with a clock ahead can be saved after the correction, also by older versions of the app', async () => {
  const old = world.addDevice('old', 'anna', 3_600_000, { sendsWholeTitles: true });
  await world.pass(20_000);
  add(old, 'tt1');
  await world.pass(60_000);
  old.setClock(0);
  old.goOnline(false);
  old.library().toggleFavorite('tt1');
  old.library().toggleFavorite('tt1');
  old.library().removeFromLibrary('tt1');
  old.goOnline(true);
  await world.pass(60_000);
  expect(old.library().library).toEqual([]);
  add(old, 'tt1');
  await world.pass(60_000);
  expect(world.account.library.list('anna')).toMatchObject([{ imdbId: 'tt1', isInLibrary: true }]);
});

test('marking a series offline and undoing it keeps an episode that was played on another device', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  await world.pass(20_000);
  phone.goOnline(false);
  playEpisode(tablet, 2, 6000);
  await world.pass(60_000);
  markSeries(phone, true);
  await world.pass(60_000);
  phone.goOnline(true);
  await world.pass(60_000);
  expect(tablet.library().watchedIndex).toHaveLength(3);
  tablet.goOnline(false);
  markSeries(tablet, false);
  await world.pass(60_000);
  tablet.goOnline(true);
  await world.pass(60_000);
  for (const device of [phone, tablet]) expect(device.library().watchedIndex).toEqual(['tt5:1:2']);
});

test.each(['before', 'after'])(
  'progress on a device that is offline until %s a series is unmarked is kept',
  async (moment) => {
    const tablet = world.addDevice('tablet', 'anna');
    await world.pass(20_000);
    tablet.goOnline(false);
    playEpisode(tablet, 1, 6000);
    playEpisode(tablet, 2, 900);
    await world.pass(20_000);
    markSeries(phone, true);
    await world.pass(20_000);
    if (moment === 'before') tablet.goOnline(true);
    await world.pass(60_000);
    markSeries(phone, false);
    await world.pass(20_000);
    tablet.goOnline(true);
    await world.pass(90_000);
    for (const device of [phone, tablet]) {
      expect(device.library().watchedIndex).toEqual(['tt5:1:1']);
      expect(device.library().history).toHaveLength(2);
      expect(rowOfEpisode(device, 2)).toMatchObject({ currentTime: 900 });
    }
    expect(tablet.storage.getAllKeys().filter((key) => key.startsWith('pending_'))).toEqual([]);
  },
);

test('the mark of a long series is short, and can be undone although most rows were cut from the history', async () => {
  const tablet = world.addDevice('tablet', 'anna', 0, { historyLimit: 20 });
  const long = Array.from({ length: 1200 }, (_, index) => ({
    season: 1 + Math.floor(index / 100),
    episode: 1 + (index % 100),
  }));
  playEpisode(phone, 7, 6000);
  await world.pass(20_000);
  markSeries(phone, true, long);
  await world.pass(600_000);
  expect(JSON.stringify(world.account.library.get('anna', 'tt5')).length).toBeLessThan(600);
  expect(tablet.library().watchedIndex).toHaveLength(1200);
  markSeries(tablet, false, long);
  await world.pass(600_000);
  for (const device of [phone, tablet]) expect(device.library().watchedIndex).toEqual(['tt5:1:7']);
});

test.each([true, false])('a refused mark of a series (watched: %s) is undone and can be repeated', async (watched) => {
  playEpisode(phone, 1, 6000);
  playEpisode(phone, 2, 600);
  await world.pass(20_000);
  const mark = (value: boolean) =>
    phone.library().markSeries(SERIES, value, [{ imdbId: 'tt5', watched: value, episodes }]);
  if (!watched) void mark(true);
  await world.pass(25_000);
  world.refuseWhen(({ path }) => (path.endsWith('/mark') ? 500 : undefined));
  const refused = expect(mark(watched)).rejects.toThrow();
  await world.pass(1000);
  await refused;
  world.refuseWhen(() => undefined);
  await world.pass(60_000);
  expect(phone.library().library[0]?.watched ?? false).toBe(!watched);
  expect(phone.library().watchedIndex).toHaveLength(watched ? 1 : 3);
  void mark(watched);
  await world.pass(60_000);
  expect(phone.library().watchedIndex).toHaveLength(watched ? 3 : 1);
  expect(rowOfEpisode(phone, 2)).toMatchObject({ progress: watched ? 100 : 10 });
});

test('a series can be unmarked on the same device if the backend does not store seriesMark', async () => {
  world = createSimulatedWorld(createRandom(1), createPlainAccount);
  phone = world.addDevice('phone', 'anna');
  playEpisode(phone, 1, 6000);
  playEpisode(phone, 2, 600);
  await world.pass(40_000);
  markSeries(phone, true);
  await world.pass(40_000);
  phone.library().toggleFavorite('tt5');
  await world.pass(40_000);
  markSeries(phone, false);
  await world.pass(60_000);
  expect(phone.library().watchedIndex).toEqual(['tt5:1:1']);
  expect(rowOfEpisode(phone, 2)).toMatchObject({ currentTime: 600 });
  expect(world.account.history.list('anna')).toHaveLength(2);
});

test.each([
  ['the backend', createSimulatedAccount, undefined],
  ['a backend that ignores times', createPlainAccount, undefined],
  ['a backend that refuses large requests', createSimulatedAccount, 413],
])('offline marks of a long series reach %s', async (_name, createAccount, refusedWith) => {
  world = createSimulatedWorld(createRandom(1), createAccount);
  phone = world.addDevice('phone', 'anna');
  const tablet = world.addDevice('tablet', 'anna');
  await world.pass(20_000);
  const long = Array.from({ length: 300 }, (_, index) => ({ season: 1, episode: 1 + index }));
  const sent = () => asked().filter((request) => /^(POST|DELETE) \/user\/history/.test(request)).length;
  if (refusedWith) world.refuseWhen(({ path }) => (path.endsWith('/mark') ? refusedWith : undefined));
  for (const watched of [true, false]) {
    phone.goOnline(false);
    void phone.library().markEpisodes({ imdbId: 'tt5', watched, episodes: long });
    await world.pass(20_000);
    if (watched) playEpisode(tablet, 7, 600);
    await world.pass(20_000);
    world.requests.length = 0;
    phone.goOnline(true);
    await world.pass(120_000);
    expect(phone.storage.getAllKeys().filter((key) => key.startsWith('pending_'))).toEqual([]);
    for (const device of [phone, tablet]) {
      expect(device.library().watchedIndex).toHaveLength(watched ? long.length - 1 : 0);
      if (watched) expect(rowOfEpisode(device, 7)).toMatchObject({ currentTime: 600 });
    }
    if (!refusedWith) expect(sent()).toBeLessThanOrEqual(3);
  }
});

test('a mark that arrives after the series was unmarked on another device has no effect', async () => {
  const tablet = world.addDevice('tablet', 'anna');
  playEpisode(tablet, 2, 600);
  await world.pass(60_000);
  phone.goOnline(false);
  markSeries(phone, true);
  await world.pass(60_000);
  for (const watched of [true, false]) {
    markSeries(tablet, watched);
    await world.pass(60_000);
  }
  phone.goOnline(true);
  await world.pass(120_000);
  for (const device of [phone, tablet]) {
    expect(device.library().watchedIndex).toEqual([]);
    expect(rowOfEpisode(device, 2)).toMatchObject({ currentTime: 600 });
  }
});

test('isSnapshotComing is set once, not with each retry', async () => {
  world.refuseWhen(({ path }) => (path === '/sync/snapshot' ? 503 : undefined));
  const couch = world.addDevice('couch', 'anna');
  let [wasComing, announced] = [false, 0];
  for (let at = 0; at < 60_000; at += 5) {
    await world.pass(5);
    const { isSnapshotComing } = couch.library();
    if (isSnapshotComing && !wasComing) announced += 1;
    wasComing = isSnapshotComing;
  }
  expect([announced, reads().length > 2]).toEqual([1, true]);
});

test('a profile counts as never synced until the device has received its titles, also after an offline restart', async () => {
  world.refuseWhen(({ path }) => (path === '/sync/snapshot' ? 503 : undefined));
  const couch = world.addDevice('couch', 'anna');
  const shown: boolean[][] = [];
  for (const change of [
    () => phone.show('ben'),
    () => {
      phone.show('anna');
      couch.goOnline(false);
      couch.restart();
    },
    () => {
      world.refuseWhen(() => undefined);
      couch.goOnline(true);
    },
    () => phone.show(GUEST_PROFILE_ID),
  ]) {
    change();
    await world.pass(5000);
    shown.push([phone, couch].map((device) => device.library().isNeverSynced));
  }
  expect(shown).toEqual([
    [true, true],
    [false, true],
    [false, false],
    [false, false],
  ]);
});

test('pullLibrary repeats a failed sync at once', async () => {
  world.refuseWhen(({ path }) => (path === '/sync/snapshot' ? 503 : undefined));
  const couch = world.addDevice('couch', 'anna');
  await world.pass(1000);
  world.refuseWhen(() => undefined);
  couch.library().pullLibrary();
  await world.pass(500);
  expect(couch.library()).toMatchObject({ isNeverSynced: false, isLoading: false });
});
