import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import { textsIn } from '#/core/values/records';
import { isoTime, parseTime } from '#/core/values/times';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { isWatchedRow } from '#/library/history/watchedRule';
import type { LibraryItem } from '#/library/items/libraryItem';
import type { ProfileLists } from '#/library/store/libraryLists';
import { continueWatching, FILMS, listsOfAccount, SERIES, titleSnapshot } from './simulatedScreens';
import type { Random } from './simulatedTime';
import type { SimulatedDevice, SimulatedWorld } from './simulatedWorld';

export const PROFILES = ['anna', 'ben'];
const EPISODES = [1, 2, 3];
/** A series that is never played, only marked as watched or unwatched, all episodes at once. */
const LONG_SERIES = 'tt7';
const LONG_SERIES_EPISODES = Array.from({ length: 20 }, (_, at) => at + 1);
const SETTINGS = {
  subtitleLanguage: ['en', 'de', 'fr'],
  audioLanguage: ['en', 'es', 'it'],
  autoPlay: [false, true],
} as const;
export const SETTING_NAMES = Object.keys(SETTINGS) as (keyof typeof SETTINGS)[];
const ADDONS = ['one', 'two', 'three'];
/** The owner of add-ons, which belong to the account rather than a profile. */
export const ACCOUNT_OWNER = 'account';
const DURATION = 6000;
const NOWHERE = 'nowhere';
/** The editable properties of a title. */
const TITLE_SUBJECTS = ['saved', 'watchlist', 'favourite', 'watched'];
/**
 * Edits within this time count as simultaneous. Episodes that are marked together get slightly different dates, and an
 * edit right after them may be dated a second later.
 */
const SAME_MOMENT_MS = 1050;

/** Ignores fractions of a second, which some backends don't store. */
const isSameSecond = (a: string, b: string) => a.slice(0, 19) === b.slice(0, 19);

const rowKeysOf = (id: string) => (SERIES.includes(id) ? EPISODES.map((episode) => `${id}:1:${episode}`) : [`${id}::`]);

/** An action, and the check that must hold at the end unless a later action has the same subject, like "tt1 saved". */
interface Action {
  at: number;
  deviceId: string;
  what: string;
  holds(): boolean;
}

/** An edit that affects titles in "continue watching". */
interface TitleEdit {
  /** Whether the edit was refused or is still pending. */
  isVoid?(): boolean;
  /** Reverts the edit. Only set for buttons that are easily pressed by mistake. */
  undo?(): TitleEdit;
}

interface UndoableEdit extends TitleEdit {
  profileId: string;
  imdbId: string;
  /** The title's entry in "continue watching" before the edit, if all devices agreed on it. */
  entry: string | undefined;
  /** The number of edits of the title so far. */
  editCount: number;
}

/** Performs random actions, and records what must result from them. */
export function createPeople(
  world: SimulatedWorld,
  devices: readonly SimulatedDevice[],
  random: Random,
  clockErrorMs: number,
  /** Whether the account stores the dates of marks and the reasons for dismissals. */
  knowsTimes: boolean,
) {
  const actions = new Map<string, Action[]>();
  /** Subjects that a concurrent change of another device may have overwritten. */
  const races = new Set<string>();
  const log: string[] = [];
  /** Undone edits that didn't restore the title's entry in "continue watching". */
  const lostAtOnce: string[] = [];
  /** The last edit on each device that can be undone. */
  const undoable = new Map<SimulatedDevice, UndoableEdit>();
  /** The titles affected by the current edit. */
  let concerned = new Set<string>();
  /** Profiles whose history is being cleared. */
  const clearing: string[] = [];
  const { clock, account } = world;

  /** A guest's data ends up in the account's first profile. */
  const ownerOf = (device: SimulatedDevice) =>
    device.profileId() === GUEST_PROFILE_ID ? PROFILES[0]! : device.profileId();
  const titleOf = (profileId: string, id: string) => account.library.get(profileId, id);
  const rowOf = (profileId: string, key: string) => account.history.get(profileId, key);

  function note(
    device: SimulatedDevice,
    subject: string,
    what: string,
    holds: () => boolean,
    profileId = ownerOf(device),
  ): void {
    const key = `${profileId} ${subject}`;
    const text = `${device.id} as ${profileId}: ${what}`;
    for (const imdbId of subject.match(/tt\d+/) ?? []) concerned.add(imdbId);
    const action = { at: clock.now(), deviceId: device.id, what: text, holds };
    actions.set(key, [...(actions.get(key) ?? []), action]);
    log.push(`${isoTime(clock.now()).slice(11, 23)} ${text}`);
  }

  /** Records a side effect on `subjects`. It may override earlier edits of them, so only later ones are checked. */
  function touch(device: SimulatedDevice, subjects: readonly string[]): void {
    for (const subject of subjects) {
      const key = `${ownerOf(device)} ${subject}`;
      const action = { at: clock.now(), deviceId: device.id, what: '', holds: () => true };
      actions.set(key, [action, ...(actions.get(key) ?? [])]);
    }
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
    // The player does the same at the end of a film.
    if (isEnd && !episode) device.library().removeFromHistory(imdbId);
    device.library().updateProgress(row, random.happens(0.3), random.pick(['autosave', 'pause', 'exit']));
    const key = historyItemKey(row);
    const wasGuest = device.profileId() === GUEST_PROFILE_ID;
    const savedAt = device.library().getProgress(imdbId, row.season, episode)?.watchedAt;
    note(device, `off ${imdbId}`, `puts ${imdbId} back on the list`, () => true);
    note(device, key, `${isEnd ? 'ends' : 'plays'} ${key} at ${currentTime}`, () => {
      const stored = rowOf(profileId, key);
      // If a length limit removed the entry from the guest's history, the account only learns that it was watched.
      if (wasGuest && isEnd) return isWatchedRow(stored as HistoryItem | undefined);
      // `savedAt` is missing if a short history dropped the entry at once.
      const isSame = stored?.currentTime === currentTime && (!savedAt || isSameSecond(stored.watchedAt, savedAt));
      return isSame && (!isEnd || isWatchedRow(stored));
    });
  }

  function addTitle(device: SimulatedDevice, item: LibraryItem, watchlist = false): TitleEdit {
    const { imdbId: id } = item;
    const title = () => titleOf(profileId, id);
    const profileId = ownerOf(device);
    device.library().addToLibrary({ ...item, addedAt: isoTime(device.now()), watchlist });
    note(device, `${id} saved`, `adds ${id}`, () => title()?.isInLibrary === true);
    if (watchlist) note(device, `${id} watchlist`, `plans ${id}`, () => title()?.watchlist === true);
    return {};
  }

  function setWatched(device: SimulatedDevice, item: LibraryItem, watched: boolean): TitleEdit {
    const { imdbId: id } = item;
    const profileId = ownerOf(device);
    const type = item.type === 'movie' ? 'movie' : 'series';
    device.library().setWatched(id, watched, type, item);
    const isMarked = () => (titleOf(profileId, id)?.watched ?? false) === watched;
    note(device, `${id} watched`, `watched ${id} ${watched}`, isMarked);
    if (!watched && type === 'movie') {
      const isUnwatched = () => !isWatchedRow(rowOf(profileId, `${id}::`) as HistoryItem | undefined);
      note(device, `${id}::`, `unwatches ${id}`, isUnwatched);
    }
    return {};
  }

  function editTitle(device: SimulatedDevice): TitleEdit | undefined {
    const profileId = ownerOf(device);
    const id = random.pick([...FILMS, ...SERIES]);
    const type = FILMS.includes(id) ? 'movie' : 'series';
    const library = device.library();
    const now = isoTime(device.now());
    const item: LibraryItem = { imdbId: id, type, title: id, addedAt: now };
    const heldRow = library.library.find((row) => row.imdbId === id);
    const title = () => titleOf(profileId, id);
    const act = random.between(1, 10);
    if (act <= 5 && library.isInLibrary(id)) {
      library.removeFromLibrary(id);
      if (device.profileId() === GUEST_PROFILE_ID) touch(device, rowKeysOf(id));
      note(device, `${id} saved`, `removes ${id}`, () => !title() || title()?.isInLibrary === false);
      note(device, `${id} watchlist`, `drops ${id}`, () => !title()?.watchlist);
      return { undo: () => addTitle(device, item) };
    }
    if (act <= 5) {
      return addTitle(device, item, random.happens(0.3));
    }
    if (act <= 8) {
      library.toggleFavorite(id, item);
      const isFavorite = !heldRow?.isFavorite;
      note(
        device,
        `${id} favourite`,
        `favourite ${id} ${isFavorite}`,
        () => (title()?.isFavorite ?? false) === isFavorite,
      );
      return undefined;
    }
    const wasSeen = library.watchedIndex.includes(id);
    setWatched(device, item, !heldRow?.watched);
    return heldRow?.watched || wasSeen ? undefined : { undo: () => setWatched(device, item, false) };
  }

  function takeOff(device: SimulatedDevice, id: string): void {
    const profileId = ownerOf(device);
    const at = device.now();
    device.library().removeFromContinueWatching(id);
    // Signing up may turn a guest's removal into one from the library, which also changes these properties.
    if (device.profileId() === GUEST_PROFILE_ID)
      touch(
        device,
        TITLE_SUBJECTS.map((subject) => `${id} ${subject}`),
      );
    note(device, `off ${id}`, `takes ${id} off the list`, () =>
      account.history
        .list(profileId)
        .every((row) => row.imdbId !== id || isWatchedRow(row as HistoryItem) || (parseTime(row.watchedAt) ?? 0) > at),
    );
    for (const key of rowKeysOf(id)) note(device, key, `takes ${id} off the list`, () => true);
  }

  function mark(device: SimulatedDevice): TitleEdit {
    const isLong = random.happens(0.2);
    const imdbId = isLong ? LONG_SERIES : random.pick(SERIES);
    const watched = random.happens(0.6);
    // Watched episodes can only be marked as unwatched, and the others only as watched.
    const isOffered = (episode: number, asWatched: boolean) =>
      device.library().watchedIndex.includes(`${imdbId}:1:${episode}`) !== asWatched;
    const episodes = (isLong ? LONG_SERIES_EPISODES : EPISODES.filter(() => random.happens(0.6))).filter((episode) =>
      isOffered(episode, watched),
    );
    const edit = markEpisodes(device, imdbId, episodes, watched);
    const marked = () => episodes.filter((episode) => isOffered(episode, false));
    return watched ? { ...edit, undo: () => markEpisodes(device, imdbId, marked(), false) } : edit;
  }

  function markEpisodes(
    device: SimulatedDevice,
    imdbId: string,
    numbers: readonly number[],
    watched: boolean,
  ): TitleEdit {
    const profileId = ownerOf(device);
    const library = device.library();
    const episodes = numbers.map((episode) => ({ season: 1, episode }));
    const wasMark = new Set(numbers.filter((episode) => library.getProgress(imdbId, 1, episode)?.isMark));
    note(device, `off ${imdbId}`, `puts ${imdbId} back on the list`, () => true);
    let isRefused = false;
    library.markEpisodes({ imdbId, watched, episodes, title: imdbId }).catch(() => {
      isRefused = true;
    });
    for (const episode of numbers) {
      const key = `${imdbId}:1:${episode}`;
      const isMarked = () => {
        const row = rowOf(profileId, key) as HistoryItem | undefined;
        // An episode that was played on another device meanwhile stays watched when the mark is removed.
        return isRefused || isWatchedRow(row) === watched || (wasMark.has(episode) && !row?.isMark);
      };
      note(device, key, `marks ${key} ${watched}`, isMarked);
    }
    return { isVoid: () => isRefused };
  }

  function forget(device: SimulatedDevice): void {
    const profileId = ownerOf(device);
    const [imdbId, episode] = [random.pick(SERIES), random.pick(EPISODES)];
    const key = `${imdbId}:1:${episode}`;
    device.library().removeFromHistory(imdbId, 1, episode);
    note(device, key, `forgets ${key}`, () => !rowOf(profileId, key));
  }

  function clear(device: SimulatedDevice): TitleEdit {
    const profileId = ownerOf(device);
    const episodes = [...SERIES.flatMap((id) => EPISODES.map((e) => `${id}:1:${e}`))];
    const longSeries = LONG_SERIES_EPISODES.map((e) => `${LONG_SERIES}:1:${e}`);
    const keys = [...FILMS.map((id) => `${id}::`), ...episodes, ...longSeries];
    const at = device.now();
    let isCleared = false;
    clearing.push(profileId);
    const isGone = (key: string) => (parseTime(rowOf(profileId, key)?.watchedAt) ?? Number.POSITIVE_INFINITY) > at;
    for (const key of keys) note(device, key, `clears ${key}`, () => !isCleared || isGone(key), profileId);
    device
      .library()
      .clearHistory()
      .then(() => {
        isCleared = true;
      })
      .catch(() => {})
      .finally(() => clearing.splice(clearing.indexOf(profileId), 1));
    return { isVoid: () => true };
  }

  /** Records an edit of data that is sent as a whole. Concurrent changes of two devices may overwrite each other. */
  function noteShared(
    device: SimulatedDevice,
    subject: string,
    whole: { key: string; isChangedOn(other: SimulatedDevice): boolean },
    what: string,
    holds: () => boolean,
    owner = ownerOf(device),
  ) {
    const isAlone = devices.every((other) => other === device || !whole.isChangedOn(other));
    note(device, subject, what, holds, owner);
    if (isAlone) races.delete(`${owner} ${subject}`);
    else for (const key of actions.keys()) if (key.startsWith(`${owner} ${whole.key}`)) races.add(key);
  }

  function changeSetting(device: SimulatedDevice): void {
    const profileId = ownerOf(device);
    const name = random.pick(SETTING_NAMES);
    const value = random.pick<string | boolean>(SETTINGS[name]);
    device.settings().updateSettings({ [name]: value });
    const key = `setting ${name}`;
    const isChangedOn = ({ storage }: SimulatedDevice) =>
      textsIn(storage.getJSON(`settings_unsent_${profileId}`)).includes(name);
    // A guest's default values are only sent once a setting has changed. Until then, the account has no settings.
    const isHeld = () => (account.settings.get(profileId) ?? DEFAULT_SETTINGS)[name] === value;
    noteShared(device, key, { key, isChangedOn }, `sets ${name} to ${value}`, isHeld);
  }

  function changeAddons(device: SimulatedDevice): void {
    const id = random.pick(ADDONS);
    const { addons, installAddon, removeAddon, toggleAddon } = device.addons();
    const installed = addons.find((addon) => addon.id === id);
    const row = () => account.addons.get(ACCOUNT_OWNER, id);
    const list = {
      key: 'addon ',
      isChangedOn: ({ storage }: SimulatedDevice) => storage.getItem('addonsListUnsent') !== null,
    };
    const noteAddon = (what: string, holds: () => boolean) =>
      noteShared(device, `addon ${id}`, list, `${what} ${id}`, holds, ACCOUNT_OWNER);
    if (!installed) {
      void installAddon(`https://${id}.test/manifest.json`, { id, name: id, version: '1' });
      noteAddon('installs', () => row() !== null);
    } else if (random.happens(0.5)) {
      removeAddon(id);
      noteAddon('uninstalls', () => row() === null);
    } else {
      // If another device has removed the add-on, there is nothing to check.
      const isInstalled = row() !== null || device.storage.getItem('addonsListUnsent')?.includes(installed.manifestUrl);
      toggleAddon(id, !installed.enabled);
      noteAddon(`switches ${!installed.enabled}`, () => !isInstalled || row()?.enabled === !installed.enabled);
    }
  }

  const entryIn = (lists: ProfileLists, imdbId: string) =>
    continueWatching(lists).find((entry) => entry.startsWith(`${imdbId}:`)) ?? NOWHERE;
  const editCountOf = (profileId: string, imdbId: string) => actions.get(`${profileId} entry ${imdbId}`)?.length ?? 0;

  /** Whether all devices and the account agree on a title, and no change of it is pending. */
  function isAgreed(device: SimulatedDevice, imdbId: string): boolean {
    const profileId = device.profileId();
    if (profileId === GUEST_PROFILE_ID) return true;
    if (clearing.includes(profileId)) return false;
    const expected = titleSnapshot(listsOfAccount(account, profileId), imdbId);
    return [device, ...devices].every(
      (other) =>
        !other.storage.getAllKeys().some((key) => key.startsWith('pending_') && key.endsWith(profileId)) &&
        (other.profileId() !== profileId || titleSnapshot(other.library(), imdbId) === expected),
    );
  }

  /** Runs an edit. All devices must end up with the "continue watching" entry that the device shows right after it. */
  function withEntries(device: SimulatedDevice, edit: () => TitleEdit | undefined): void {
    const profileId = ownerOf(device);
    const titles = [...FILMS, ...SERIES, LONG_SERIES];
    const before = new Map(
      titles.filter((id) => isAgreed(device, id)).map((id) => [id, entryIn(device.library(), id)]),
    );
    concerned = new Set();
    const { isVoid = () => false, undo } = edit() ?? {};
    for (const imdbId of concerned) {
      const entry = entryIn(device.library(), imdbId);
      const isSeen = () => isVoid() || entryIn(listsOfAccount(account, profileId), imdbId) === entry;
      const holds = before.has(imdbId) && knowsTimes ? isSeen : () => true;
      note(device, `entry ${imdbId}`, `sees ${imdbId} ${entry}`, holds, profileId);
      if (undo) {
        const editCount = editCountOf(profileId, imdbId);
        undoable.set(device, { profileId, imdbId, entry: before.get(imdbId), editCount, undo, isVoid });
      }
    }
  }

  function undo(device: SimulatedDevice, { profileId, imdbId, entry, editCount, ...edit }: UndoableEdit): void {
    // Without `knowsTimes`, the account stores no reason for a dismissal, so a film that is watched again looks
    // dismissed. Undo is then only checked for titles that are in progress for the first time.
    const isWatchedAgain = isWatchedRow(device.library().getProgress(imdbId));
    const isKept = knowsTimes ? entry !== NOWHERE : entry?.includes(' at ') && !isWatchedAgain;
    const isExpected =
      entry !== undefined && isKept && editCount === editCountOf(profileId, imdbId) && !edit.isVoid?.();
    withEntries(device, edit.undo!);
    const found = entryIn(device.library(), imdbId);
    if (isExpected && found !== entry) lostAtOnce.push(`${device.id} had ${imdbId} ${entry}, and has it ${found}`);
  }

  /** Whether the edit may have been overwritten by an older app, which sends a title's properties as a whole. */
  function isOverwritten(subject: string): boolean {
    const [title = '', name = ''] = subject.split(/(?<= tt\d+ )/);
    if (!TITLE_SUBJECTS.includes(name)) return false;
    const all = [...actions].flatMap(([other, done]) => (other.startsWith(title) ? done : []));
    const ids = new Set(all.map(({ deviceId }) => deviceId));
    return ids.size > 1 && devices.some((device) => device.sendsWholeTitles && ids.has(device.id));
  }

  function act(device: SimulatedDevice): TitleEdit | undefined {
    const id = random.pick([...FILMS, ...SERIES]);
    const kind = random.between(1, 112);
    if (kind <= 40) save(device, id, SERIES.includes(id) ? random.pick(EPISODES) : undefined, random.happens(0.25));
    else if (kind <= 75) return editTitle(device);
    else if (kind <= 85) takeOff(device, id);
    else if (kind <= 95) return mark(device);
    else if (kind <= 97) device.appState(random.pick(['active', 'background']));
    else if (kind <= 99) forget(device);
    else if (kind <= 100) return clear(device);
    else if (kind <= 106) changeSetting(device);
    else changeAddons(device);
    return undefined;
  }

  return {
    log,
    act(device: SimulatedDevice): void {
      const last = undoable.get(device);
      undoable.delete(device);
      if (last?.profileId === ownerOf(device) && random.happens(0.4)) undo(device, last);
      else withEntries(device, () => act(device));
    },
    /** The last edits of titles and settings whose result was lost, including `lostAtOnce`. */
    losses(): string[] {
      const lost = [...lostAtOnce];
      for (const [subject, all] of actions) {
        const last = all.at(-1)!;
        const isContested = all.some((other) => {
          const errorMs = other.deviceId === last.deviceId ? 0 : 2 * clockErrorMs + SAME_MOMENT_MS;
          return other !== last && last.at - other.at < errorMs;
        });
        if (!isContested && !races.has(subject) && !last.holds() && !isOverwritten(subject))
          lost.push(`${subject}: ${last.what}`);
      }
      return lost;
    },
  };
}
