import { DEFAULT_ADDON_SEEDS } from '#/addons/list/defaultAddonSeeds';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { isoTime } from '#/core/values/times';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { isWatchedRow } from '#/library/history/watchedRule';
import type { LibraryItem } from '#/library/items/libraryItem';
import type { createSimulatedAccount } from './simulatedAccount';
import { ACCOUNT_OWNER, createPeople, PROFILES, SETTING_NAMES } from './simulatedPeople';
import { continueWatching, FILMS, filmResumeSeconds, listsOfAccount } from './simulatedScreens';
import { createRandom } from './simulatedTime';
import { createSimulatedWorld, RELIABLE_NETWORK, type SimulatedDevice, type SimulatedWorld } from './simulatedWorld';

const MINUTE = 60_000;
/**
 * How far a device's clock may be off. Edits of the same item on two devices within twice that time may be applied in
 * either order.
 */
const CLOCK_ERRORS_MS = [0, 0, 0, 30_000, 10 * MINUTE, 3000 * MINUTE];
/** How many history entries some devices keep: not all, but enough for all titles in progress. */
const SHORT_HISTORY = 12;
/** The add-ons of an existing account. */
const FIRST_ADDONS = DEFAULT_ADDON_SEEDS.map(({ id, manifestUrl }, sortOrder) => ({
  id,
  manifestUrl,
  manifest: { id, name: id, version: '1' },
  enabled: true,
  sortOrder,
  disabledCapabilities: [],
}));

const UNSENT = /^(pending|settings_unsent)_/;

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
 * The device's and the account's state of the current profile, to be compared. With a short history, the device may
 * lack entries of watched titles.
 */
function statesOf(device: SimulatedDevice, { account }: SimulatedWorld, hasShortHistory: boolean, isPlain: boolean) {
  const profileId = device.profileId();
  const lists = device.library();
  const { library, history, watchedIndex } = lists;
  const { settings } = device.settings();
  const accountRows = account.history.list(profileId) as HistoryItem[];
  const held = new Set(history.map(historyItemKey));
  const isDoneWith = (row: HistoryItem) => isWatchedRow(row) && resumeSecondsFor(row) === undefined;
  const isHeld = (row: HistoryItem) => !hasShortHistory || held.has(historyItemKey(row)) || !isDoneWith(row);
  const accountLists = {
    ...listsOfAccount(account, profileId),
    // Leaves out entries that the device has dropped, and uses its `watchedIndex` and `lastSeen` in their place.
    ...(hasShortHistory && { history: accountRows.filter(isHeld), watchedIndex, lastSeen: lists.lastSeen }),
    // Uses the device's lists: `createPlainAccount` doesn't store when a title was marked or why it was dismissed.
    ...(isPlain && { library, cwDismissals: lists.cwDismissals }),
  };
  return {
    device: {
      library: titlesOf(library),
      history: rowsOf(history),
      watched: [...watchedIndex],
      onList: continueWatching(lists),
      // Resume positions, as used by Home's banner, Downloads and server lists.
      positions: FILMS.map((id) => resumeSecondsFor(lists.getProgress(id))),
      settings: SETTING_NAMES.map((name) => settings[name]),
      addons: device.addons().addons.map(({ id, enabled }) => `${id} ${enabled}`),
      waiting: device.storage
        .getAllKeys()
        .filter((key) => key === 'addonsListUnsent' || (UNSENT.test(key) && key.endsWith(profileId))),
    },
    account: {
      library: titlesOf(account.library.list(profileId)),
      history: rowsOf(accountRows.filter(isHeld)),
      watched: accountRows
        .filter(isWatchedRow)
        .map(({ imdbId, episode }) => (episode ? `${imdbId}:1:${episode}` : imdbId))
        .sort(),
      onList: continueWatching(accountLists),
      positions: filmResumeSeconds(accountLists),
      settings: SETTING_NAMES.map((name) => account.settings.get(profileId)?.[name] ?? settings[name]),
      addons: account.addons.list(ACCOUNT_OWNER).map(({ id, enabled }) => `${id} ${enabled}`),
      waiting: [],
    },
  };
}

/**
 * Simulates a few people with two profiles on two or three devices. Returns the log and all problems found, or an empty
 * list if there are none. With `createAccount`, there is one device with a correct clock and a reliable network.
 */
export async function runScenario(seed: number, createAccount?: typeof createSimulatedAccount): Promise<string[]> {
  const random = createRandom(seed);
  const world = createSimulatedWorld(random, createAccount);
  const clockErrorMs = createAccount ? 0 : random.pick(CLOCK_ERRORS_MS);
  const devices: SimulatedDevice[] = [];
  const people = createPeople(world, devices, random, clockErrorMs, !createAccount);
  const hasShortHistory = random.happens(0.3);
  const addDevice = (name: string, profileId = 'anna') =>
    world.addDevice(name, profileId, random.between(-clockErrorMs, clockErrorMs), {
      isOnline: random.happens(0.8),
      ...(hasShortHistory && { historyLimit: SHORT_HISTORY }),
      sendsWholeTitles: random.happens(0.1),
    });
  const names = ['phone', 'tablet', 'couch'].slice(0, createAccount ? 1 : random.between(2, 3));
  const pass = () => world.pass(random.pick(createAccount ? [3000, 15_000, 70_000] : [3, 300, 3000, 15_000, 70_000]));
  const happened = (device: SimulatedDevice, what: string) =>
    people.log.push(`${isoTime(world.clock.now()).slice(11, 23)} ${device.id} ${what}`);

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
    await world.pass(5000);
  } else {
    const request = { method: 'PUT', path: '/sync/addons', body: { addons: FIRST_ADDONS }, options: {} };
    world.account.respond('', request);
  }
  devices.push(...names.map((name) => addDevice(name)));
  world.setNetwork({
    lost: random.pick([0, 0.05, 0.2]),
    repeated: createAccount ? 0 : random.pick([0, 0.1]),
    slow: createAccount ? 0 : random.pick([0, 0.1, 0.3]),
    intercepted: random.pick([0, 0, 0.1]),
    refused: random.pick([0, 0, 0.1]),
  });

  for (let step = random.between(5, 40); step > 0; step--) {
    const device = random.pick(devices);
    const turn = random.between(1, 100);
    if (clockErrorMs > 0 && random.happens(0.08)) {
      const aheadMs = random.happens(0.6) ? 0 : random.between(-clockErrorMs, clockErrorMs);
      device.setClock(aheadMs);
      happened(device, `sets its clock to ${aheadMs}`);
    } else if (turn <= 12) {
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

  world.setNetwork(RELIABLE_NETWORK);
  for (const device of devices) device.goOnline(true);
  // Sends saves that are delayed until the app is in the background.
  for (const device of devices) device.appState('background');
  const problems: string[] = [];
  const compare = (when: string, leftOut: object = {}) => {
    for (const device of devices) {
      const states = statesOf(device, world, hasShortHistory, !!createAccount);
      const [own, accounts] = [states.device, states.account].map((state) => JSON.stringify({ ...state, ...leftOut }));
      if (own !== accounts) problems.push(`${when}, ${device.id} as ${device.profileId()} has\n${own}\n${accounts}`);
    }
  };
  // Compares before changing profiles, since that loads a snapshot, which would hide errors in incremental changes.
  await world.pass(3 * MINUTE);
  // Leaves out "Continue Watching", since a dismissal that the socket missed only arrives with the next pull.
  compare('left alone', { onList: undefined });
  // The first round sends each device's pending edits, the second one receives those of the others.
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
