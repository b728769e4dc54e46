import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { isoTime, timeOf } from '#/core/values/times';
import { filterDismissedContinueWatching } from '#/library/history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { isVisibleContinueWatchingItem, resumeSecondsFor } from '#/library/history/historyProgressRules';
import { isWatchedRow } from '#/library/history/watchedRule';
import type { LibraryItem } from '#/library/items/libraryItem';
import { createRandom, type Random } from './simulatedTime';
import { createSimulatedWorld, RELIABLE, type SimulatedDevice, type SimulatedWorld } from './simulatedWorld';

const PROFILES = ['anna', 'ben'];
const FILMS = ['tt1', 'tt2', 'tt3', 'tt4'];
const SERIES = ['tt5', 'tt6'];
const EPISODES = [1, 2, 3];
/** Only ever marked, and all at once. */
const LONG_SERIES = 'tt7';
const LONG_SERIES_EPISODES = Array.from({ length: 20 }, (_, at) => at + 1);
/** Less than there may be rows, but enough for all that can be gone on with. */
const SHORT_HISTORY = 12;
const DURATION = 6000;
const MINUTE = 60_000;
/** What the account dates by its own clock may be dated this much later than it was done. */
const UNSURE_MS = MINUTE;
/** How far devices' clocks are off. What two of them do to the same within twice that time may change places. */
const CLOCK_ERRORS_MS = [0, 0, 0, 30_000, 10 * MINUTE, 3000 * MINUTE];

/** What someone did, and what must be left of it unless something later was done to the same. */
interface Action {
  at: number;
  deviceId: string;
  what: string;
  isUnsure?: boolean;
  holds(): boolean;
}

function createPeople(world: SimulatedWorld, random: Random, clockErrorMs: number) {
  const actions = new Map<string, Action[]>();
  const log: string[] = [];
  const { clock, account } = world;

  /** What a guest does belongs to the account's first profile in the end. */
  const ownerOf = (device: SimulatedDevice) =>
    device.profileId() === GUEST_PROFILE_ID ? PROFILES[0]! : device.profileId();
  const titleOf = (profileId: string, id: string) => account.library.get(profileId, id);
  const rowOf = (profileId: string, key: string) => account.history.get(profileId, key);

  function note(
    device: SimulatedDevice,
    subject: string,
    what: string,
    holds: () => boolean,
    isUnsure = false,
    profileId = ownerOf(device),
  ): void {
    const key = `${profileId} ${subject}`;
    const text = `${device.id} as ${profileId}: ${what}`;
    const action = { at: clock.now(), deviceId: device.id, what: text, holds, isUnsure };
    actions.set(key, [...(actions.get(key) ?? []), action]);
    log.push(`${isoTime(clock.now()).slice(11, 23)} ${text}`);
  }

  function save(device: SimulatedDevice, imdbId: string, episode: number | undefined, isEnd: boolean): void {
    const profileId = ownerOf(device);
    const currentTime = isEnd ? DURATION : random.between(200, 5000);
    const row: HistoryItem = {
      imdbId,
      type: episode ? 'series' : 'movie',
      ...(episode && { season: 1, episode }),
      title: imdbId,
      duration: DURATION,
      currentTime,
      progress: isEnd ? 100 : (currentTime / DURATION) * 100,
      watchedAt: isoTime(device.now()),
    };
    // As the player does it at the end of a film.
    if (isEnd && !episode) device.library().removeFromHistory(imdbId);
    device.library().updateProgress(row, random.happens(0.3), random.pick(['autosave', 'pause', 'exit']));
    const key = historyItemKey(row);
    const savedAt = device.library().getProgress(imdbId, row.season, episode)?.watchedAt;
    note(device, `off ${imdbId}`, `puts ${imdbId} back on the list`, () => true);
    note(device, key, `${isEnd ? 'ends' : 'plays'} ${key} at ${currentTime}`, () => {
      const kept = rowOf(profileId, key);
      return !!kept && kept.watchedAt === savedAt && kept.currentTime === currentTime && (!isEnd || isWatchedRow(kept));
    });
  }

  function editTitle(device: SimulatedDevice): void {
    const profileId = ownerOf(device);
    const id = random.pick([...FILMS, ...SERIES]);
    const type = FILMS.includes(id) ? 'movie' : 'series';
    const library = device.library();
    const now = isoTime(device.now());
    const item: LibraryItem = { imdbId: id, type, title: id, addedAt: now };
    const known = library.library.find((row) => row.imdbId === id);
    const title = () => titleOf(profileId, id);
    const act = random.between(1, 10);
    if (act <= 5 && library.isInLibrary(id)) {
      library.removeFromLibrary(id);
      note(device, id, `removes ${id}`, () => !title() || title()?.isInLibrary === false);
    } else if (act <= 5) {
      library.addToLibrary({ ...item, watchlist: random.happens(0.3) });
      note(device, id, `adds ${id}`, () => title()?.isInLibrary === true);
    } else if (act <= 8) {
      library.toggleFavorite(id, item);
      const isFavorite = !known?.isFavorite;
      note(device, id, `favourite ${id} ${isFavorite}`, () => (title()?.isFavorite ?? false) === isFavorite);
    } else {
      const watched = !known?.watched;
      library.setWatched(id, watched, type, item);
      note(device, id, `watched ${id} ${watched}`, () => (title()?.watched ?? false) === watched, !watched);
      if (!watched && type === 'movie') note(device, `${id}::`, `unwatches ${id}`, () => true, true);
    }
  }

  function takeOff(device: SimulatedDevice, id: string): void {
    const profileId = ownerOf(device);
    const at = device.now();
    device.library().removeFromContinueWatching(id);
    note(device, `off ${id}`, `takes ${id} off the list`, () =>
      account.history
        .list(profileId)
        .every((row) => row.imdbId !== id || isWatchedRow(row as HistoryItem) || (timeOf(row.watchedAt) ?? 0) > at),
    );
    for (const key of SERIES.includes(id) ? EPISODES.map((episode) => `${id}:1:${episode}`) : [`${id}::`]) {
      note(device, key, `takes ${id} off the list`, () => true);
    }
  }

  function mark(device: SimulatedDevice): void {
    const profileId = ownerOf(device);
    const isLong = random.happens(0.2);
    const imdbId = isLong ? LONG_SERIES : random.pick(SERIES);
    const watched = random.happens(0.6);
    const numbers = isLong ? LONG_SERIES_EPISODES : EPISODES.filter(() => random.happens(0.6));
    const episodes = numbers.map((episode) => ({ season: 1, episode }));
    const markedAt = clock.now();
    note(device, `off ${imdbId}`, `puts ${imdbId} back on the list`, () => true);
    const noteAll = (holds: (key: string) => boolean) => {
      for (const { episode } of episodes) {
        const key = `${imdbId}:1:${episode}`;
        note(
          device,
          key,
          `marks ${key} ${watched} (${isoTime(markedAt).slice(11, 23)})`,
          () => holds(key),
          true,
          profileId,
        );
      }
    };
    noteAll(() => true);
    device
      .library()
      .markEpisodes({ imdbId, watched, episodes, title: imdbId })
      .then(
        () => noteAll((key) => isWatchedRow(rowOf(profileId, key) as HistoryItem | undefined) === watched),
        // The account may have done it all the same.
        () => noteAll(() => true),
      );
  }

  function forget(device: SimulatedDevice): void {
    const profileId = ownerOf(device);
    const [imdbId, episode] = [random.pick(SERIES), random.pick(EPISODES)];
    const key = `${imdbId}:1:${episode}`;
    device.library().removeFromHistory(imdbId, 1, episode);
    note(device, key, `forgets ${key}`, () => !rowOf(profileId, key));
  }

  function clear(device: SimulatedDevice): void {
    const profileId = ownerOf(device);
    const episodes = [...SERIES.flatMap((id) => EPISODES.map((e) => `${id}:1:${e}`))];
    const longSeries = LONG_SERIES_EPISODES.map((e) => `${LONG_SERIES}:1:${e}`);
    const keys = [...FILMS.map((id) => `${id}::`), ...episodes, ...longSeries];
    const noteAll = () => {
      for (const key of keys) note(device, key, `clears ${key}`, () => true, true, profileId);
    };
    noteAll();
    device.library().clearHistory().then(noteAll, noteAll);
  }

  return {
    log,
    act(device: SimulatedDevice): void {
      const id = random.pick([...FILMS, ...SERIES]);
      const kind = random.between(1, 100);
      if (kind <= 40) save(device, id, SERIES.includes(id) ? random.pick(EPISODES) : undefined, random.happens(0.25));
      else if (kind <= 75) editTitle(device);
      else if (kind <= 85) takeOff(device, id);
      else if (kind <= 95) mark(device);
      else if (kind <= 97) device.appState(random.pick(['active', 'background']));
      else if (kind <= 99) forget(device);
      else clear(device);
    },
    /** What was done last to a title or an episode and did not last. */
    losses(): string[] {
      const lost: string[] = [];
      for (const [subject, all] of actions) {
        const last = all.at(-1)!;
        const isContested = all.some((other) => {
          const unsureMs = other.isUnsure || last.isUnsure ? UNSURE_MS : 0;
          const errorMs = other.deviceId === last.deviceId ? 0 : 2 * clockErrorMs;
          return other !== last && last.at - other.at < unsureMs + errorMs;
        });
        if (!isContested && !last.holds()) lost.push(`${subject}: ${last.what}`);
      }
      return lost;
    },
  };
}

const titlesOf = (rows: readonly Pick<LibraryItem, 'imdbId'>[]) =>
  (rows as LibraryItem[])
    .map(({ imdbId, isInLibrary, isFavorite = false, watched = false, watchlist = false, updatedAt }) =>
      [imdbId, isInLibrary !== false, isFavorite, watched, watchlist, updatedAt].join(' '),
    )
    .sort();
const rowsOf = (rows: readonly unknown[]) =>
  (rows as HistoryItem[])
    .map((row) => [historyItemKey(row), row.watchedAt, Math.round(row.currentTime ?? 0), isWatchedRow(row)].join(' '))
    .sort();

/**
 * What the device and the account each say about the profile that the device shows. One with a short history may lack rows
 * that are watched and done with.
 */
function statesOf(device: SimulatedDevice, { account }: SimulatedWorld, hasShortHistory: boolean) {
  const profileId = device.profileId();
  const { library, history, watchedIndex, cwDismissals } = device.library();
  const known = account.history.list(profileId) as HistoryItem[];
  const held = new Set(history.map(historyItemKey));
  const isHeld = (row: HistoryItem) =>
    !hasShortHistory || held.has(historyItemKey(row)) || !isWatchedRow(row) || resumeSecondsFor(row) !== undefined;
  const onList = (rows: readonly HistoryItem[], dismissals: typeof cwDismissals) =>
    filterDismissedContinueWatching(rows.filter(isVisibleContinueWatchingItem), rows, dismissals)
      .map(historyItemKey)
      .sort();
  return {
    device: {
      library: titlesOf(library),
      history: rowsOf(history),
      watched: [...watchedIndex],
      onList: onList(history, cwDismissals),
      waiting: device.storage.getAllKeys().filter((key) => key.startsWith('pending_') && key.endsWith(profileId)),
    },
    account: {
      library: titlesOf(account.library.list(profileId)),
      history: rowsOf(known.filter(isHeld)),
      watched: known
        .filter(isWatchedRow)
        .map(({ imdbId, episode }) => (episode ? `${imdbId}:1:${episode}` : imdbId))
        .sort(),
      onList: onList(known, account.dismissals.list(profileId)),
      waiting: [],
    },
  };
}

/** A few people with two profiles on two or three devices. Answers all that came out wrong, after the log of how. */
export async function runScenario(seed: number): Promise<string[]> {
  const random = createRandom(seed);
  const world = createSimulatedWorld(random);
  const clockErrorMs = random.pick(CLOCK_ERRORS_MS);
  const people = createPeople(world, random, clockErrorMs);
  const hasShortHistory = random.happens(0.3);
  const addDevice = (name: string, profileId = 'anna') =>
    world.addDevice(name, profileId, random.between(-clockErrorMs, clockErrorMs), {
      isOnline: random.happens(0.8),
      ...(hasShortHistory && { historyLimit: SHORT_HISTORY }),
    });
  const names = ['phone', 'tablet', 'couch'].slice(0, random.between(2, 3));
  const pass = () => world.pass(random.pick([3, 300, 3000, 15_000, 70_000]));
  const happened = (device: SimulatedDevice, what: string) =>
    people.log.push(`${isoTime(world.clock.now()).slice(11, 23)} ${device.id} ${what}`);

  const devices: SimulatedDevice[] = [];
  if (random.happens(0.25)) {
    const guest = addDevice(names.shift()!, GUEST_PROFILE_ID);
    for (let step = random.between(1, 15); step > 0; step--) {
      people.act(guest);
      await pass();
    }
    guest.goOnline(true);
    await guest.signUp('anna');
    happened(guest, 'signs up');
    devices.push(guest);
  }
  devices.push(...names.map((name) => addDevice(name)));
  world.setNetwork({
    lost: random.pick([0, 0.05, 0.2]),
    repeated: random.pick([0, 0.1]),
    slow: random.pick([0, 0.1, 0.3]),
  });

  for (let step = random.between(5, 40); step > 0; step--) {
    const device = random.pick(devices);
    const turn = random.between(1, 100);
    if (turn <= 12) {
      device.goOnline(!device.isOnline());
      happened(device, device.isOnline() ? 'online' : 'offline');
    } else if (turn <= 17) {
      device.restart();
      happened(device, 'restarts');
    } else if (turn <= 25) {
      device.show(random.pick(PROFILES));
      happened(device, `shows ${device.profileId()}`);
    } else people.act(device);
    await pass();
  }

  world.setNetwork(RELIABLE);
  for (const device of devices) device.goOnline(true);
  // A save whose sending was put off waits for this.
  for (const device of devices) device.appState('background');
  const problems: string[] = [];
  const compare = (when: string, leftOut: object = {}) => {
    for (const device of devices) {
      const said = statesOf(device, world, hasShortHistory);
      const [own, accounts] = [said.device, said.account].map((state) => JSON.stringify({ ...state, ...leftOut }));
      if (own !== accounts) problems.push(`${when}, ${device.id} as ${device.profileId()} has\n${own}\n${accounts}`);
    }
  };
  // First as they stand: a change of profile takes a snapshot, which mends what the numbered changes got wrong.
  await world.pass(3 * MINUTE);
  // Dismissals are not among those changes: one that the socket missed comes with the next pull.
  compare('left alone', { onList: undefined });
  // Once for each device to send what waits, once for all to hear of it.
  for (const round of [1, 2]) {
    for (const profileId of PROFILES) {
      for (const device of devices) device.show(profileId);
      await world.pass(round === 1 ? 75_000 : 45_000);
      if (round === 2) compare('after changing profiles');
    }
  }
  problems.push(...people.losses().map((loss) => `lost: ${loss}`));
  return problems.length > 0 ? [`seed ${seed}`, ...people.log, ...problems] : [];
}
