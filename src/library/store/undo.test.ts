import { beforeEach, expect, test, vi } from 'vitest';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { isoTime } from '#/core/values/times';
import { createPlainAccount } from '../../../tests/simulation/plainAccount';
import { createRandom } from '../../../tests/simulation/simulatedTime';
import {
  createSimulatedWorld,
  type SimulatedDevice,
  type SimulatedWorld,
} from '../../../tests/simulation/simulatedWorld';
import { buildContinueWatchingList } from '../continue/continueWatchingList';
import type { HistoryItem } from '../history/historyItem';
import { resumeSecondsFor } from '../history/historyProgressRules';
import { withMarkedFilms } from '../history/markedFilms';
import type { LibraryItem } from '../items/libraryItem';

let world: SimulatedWorld;
let phone: SimulatedDevice;
let tablet: SimulatedDevice;

async function start(createAccount?: typeof createPlainAccount) {
  world = createSimulatedWorld(createRandom(1), createAccount);
  phone = world.addDevice('phone', 'anna');
  tablet = world.addDevice('tablet', 'anna');
  await world.pass(20_000);
}

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await start();
});

const MINUTE = 60_000;
const ACCOUNTS = [
  ['the backend', undefined],
  ['a backend that ignores times', createPlainAccount],
] as const;
const film: LibraryItem = { imdbId: 'tt1', type: 'movie', title: 'Film', addedAt: '2026-01-01T00:00:00.000Z' };
const series: LibraryItem = { ...film, imdbId: 'tt5', type: 'series', title: 'Series' };
const season = [1, 2, 3].map((episode) => ({ season: 1, episode }));

const play = (device: SimulatedDevice, currentTime: number, row: Partial<HistoryItem> = {}) =>
  device.library().updateProgress({
    imdbId: 'tt1',
    type: 'movie',
    duration: 6000,
    currentTime,
    progress: currentTime / 60,
    watchedAt: isoTime(world.clock.now()),
    ...row,
  });
const playEpisode = (device: SimulatedDevice, episode: number, currentTime: number) =>
  play(device, currentTime, { imdbId: 'tt5', type: 'series', season: 1, episode });

/** The resume positions in Continue Watching. */
const positionsOn = (device: SimulatedDevice) => {
  const { history, library, cwDismissals } = device.library();
  const list = buildContinueWatchingList(withMarkedFilms(history, library), {}, cwDismissals, library);
  return list.map(({ currentTime }) => currentTime);
};

test('if no snapshot can be loaded, saved titles are still sent, and keep their other marks', async () => {
  phone.library().toggleFavorite('tt1', film);
  await world.pass(MINUTE);
  world.refuseWhen(({ path }) => (path === '/sync/snapshot' ? 503 : undefined));
  const couch = world.addDevice('couch', 'anna');
  await world.pass(1000);
  couch.library().addToLibrary(film);
  await world.pass(MINUTE);
  expect(world.account.library.list('anna')).toMatchObject([{ isInLibrary: true, isFavorite: true }]);
  couch.library().addToLibrary(series);
  await world.pass(5000);
  expect(world.account.library.get('anna', 'tt5')).toMatchObject({ isInLibrary: true });
});

test.each(ACCOUNTS)('unmarking an episode restores its resume position, with %s', async (_, createAccount) => {
  await start(createAccount);
  playEpisode(phone, 1, 600);
  for (const watched of [true, false]) {
    await world.pass(MINUTE);
    void phone.library().markEpisodes({ imdbId: 'tt5', watched, episodes: season.slice(0, 1) });
    expect(positionsOn(phone)).toEqual(watched ? [] : [600]);
  }
  await world.pass(MINUTE);
  expect([positionsOn(phone), positionsOn(tablet)]).toEqual([[600], [600]]);
});

test('dismissing a series also deletes the position that a mark covers', async () => {
  playEpisode(phone, 1, 600);
  await world.pass(MINUTE);
  void phone.library().markEpisodes({ imdbId: 'tt5', watched: true, episodes: season.slice(0, 1) });
  await world.pass(MINUTE);
  tablet.library().removeFromContinueWatching('tt5');
  await world.pass(MINUTE);
  void phone.library().markEpisodes({ imdbId: 'tt5', watched: false, episodes: season.slice(0, 1) });
  expect(phone.library().history).toEqual([]);
  await world.pass(MINUTE);
  for (const device of [phone, tablet]) expect(device.library().history).toEqual([]);
});

test('unmarking a season also unmarks its played episodes', async () => {
  playEpisode(phone, 1, 6000);
  playEpisode(phone, 2, 600);
  for (const watched of [true, false]) {
    await world.pass(MINUTE);
    void phone.library().markEpisodes({ imdbId: 'tt5', watched, episodes: season });
  }
  await world.pass(MINUTE);
  for (const device of [phone, tablet])
    expect([device.library().watchedIndex, positionsOn(device)]).toEqual([[], [600]]);
});

test("unmarking an episode offline does not undo another device's later mark", async () => {
  playEpisode(phone, 1, 600);
  const mark = (device: SimulatedDevice, watched: boolean) =>
    void device.library().markEpisodes({ imdbId: 'tt5', watched, episodes: season.slice(0, 1) });
  await world.pass(MINUTE);
  phone.goOnline(false);
  for (const watched of [true, false]) {
    mark(phone, watched);
    await world.pass(MINUTE);
  }
  mark(tablet, true);
  await world.pass(MINUTE);
  phone.goOnline(true);
  await world.pass(MINUTE);
  for (const device of [phone, tablet]) expect(device.library().watchedIndex).toEqual(['tt5:1:1']);
});

test('a series that was played in full can be unmarked as a whole', async () => {
  for (const { episode } of season) playEpisode(phone, episode, 6000);
  for (const watched of [true, false]) {
    await world.pass(MINUTE);
    void phone.library().markSeries(series, watched, [{ imdbId: 'tt5', watched, episodes: season }]);
  }
  await world.pass(MINUTE);
  for (const device of [phone, tablet]) expect(device.library().watchedIndex).toEqual([]);
});

test.each(ACCOUNTS)(
  'a half-watched film that is removed and saved again keeps its position, with %s',
  async (_, createAccount) => {
    await start(createAccount);
    play(phone, 600);
    phone.library().addToLibrary(film);
    await world.pass(MINUTE);
    phone.library().removeFromLibrary('tt1');
    await world.pass(MINUTE);
    expect(positionsOn(phone)).toEqual([]);
    if (!createAccount) expect(positionsOn(tablet)).toEqual([]);
    phone.library().addToLibrary(film);
    await world.pass(MINUTE);
    expect([positionsOn(phone), positionsOn(tablet)]).toEqual([[600], [600]]);
  },
);

test('a title that a guest removed and saved again stays after sign-up', async () => {
  const guest = world.addDevice('guest', GUEST_PROFILE_ID);
  play(guest, 600);
  guest.library().addToLibrary(film);
  guest.library().removeFromLibrary('tt1');
  guest.library().addToLibrary(film);
  await guest.signUp('new');
  await world.pass(MINUTE);
  expect([positionsOn(guest), guest.library().isInLibrary('tt1')]).toEqual([[600], true]);
});

test.each(ACCOUNTS)(
  'a marked film that is played again keeps its position after it is saved, with %s',
  async (_, createAccount) => {
    await start(createAccount);
    play(phone, 600);
    phone.library().setWatched('tt1', true, 'movie', film);
    const resumed = () => resumeSecondsFor(phone.library().getProgress('tt1'));
    expect([positionsOn(phone), resumed()]).toEqual([[], undefined]);
    await world.pass(MINUTE);
    play(phone, 900);
    await world.pass(MINUTE);
    phone.library().addToLibrary(film);
    await world.pass(MINUTE);
    expect([positionsOn(phone), resumed()]).toEqual([[900], 900]);
    if (!createAccount) expect(positionsOn(tablet)).toEqual([900]);
  },
);

test('a film that was marked with a clock ahead can be resumed after it is played again', async () => {
  play(phone, 600);
  await world.pass(MINUTE);
  phone.setClock(60 * MINUTE);
  phone.library().setWatched('tt1', true, 'movie', film);
  await world.pass(MINUTE);
  play(tablet, 900);
  await world.pass(MINUTE);
  expect([positionsOn(phone), positionsOn(tablet)]).toEqual([[900], [900]]);
});
