import type { Clock } from '#/core/clock';
import { MAX_HISTORY_ITEMS } from '#/core/constants';
import type { KeyValueStorage } from '#/core/storage';
import { readStoredRows, writeStoredRows } from '#/core/storedRows';
import { newestFirst } from '#/core/values/times';
import { type CwDismissal, mergeDismissals, parseDismissals } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { type LastSeen, lastSeenAfter, limitHistory } from '../history/historyLimit';
import type { WatchedIndex } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';

/** What a profile has gathered. */
export interface ProfileLists {
  library: readonly LibraryItem[];
  /** Saves come first; after a merge with the account the newest do. */
  history: readonly HistoryItem[];
  watchedIndex: WatchedIndex;
  lastSeen: readonly LastSeen[];
  cwDismissals: readonly CwDismissal[];
}

export const NO_LISTS: ProfileLists = { library: [], history: [], watchedIndex: [], lastSeen: [], cwDismissals: [] };

const KEYS: Readonly<Record<keyof ProfileLists, string>> = {
  library: 'library_',
  history: 'history_',
  watchedIndex: 'watched_index_',
  lastSeen: 'last_seen_',
  cwDismissals: 'cw_dismissals_',
};
const NAMES = Object.keys(KEYS) as (keyof ProfileLists)[];

const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a === b ||
  (a.length === b.length &&
    a.every((row, place) => row === b[place] || JSON.stringify(row) === JSON.stringify(b[place])));

/**
 * The lists of all profiles in the device's store, those of the loaded one also in memory. Each change is made to the
 * latest lists and written at once.
 */
export function createLibraryLists(
  storage: KeyValueStorage,
  clock: Clock,
  show: (lists: ProfileLists) => void,
  historyLimit = MAX_HISTORY_ITEMS,
) {
  let loadedId: string | null = null;
  let loaded = NO_LISTS;

  /** This one is there for every profile that was ever loaded, as long as the profile is on the device. */
  const isStored = (profileId: string) => storage.getItem(KEYS.watchedIndex + profileId) !== null;

  function read(profileId: string): ProfileLists {
    const stored = (name: keyof ProfileLists) => storage.getJSON(KEYS[name] + profileId);
    const [index, lastSeen] = [stored('watchedIndex'), stored('lastSeen')];
    const titles = readStoredRows<LibraryItem>(storage, KEYS.library + profileId);
    const rows = readStoredRows<HistoryItem>(storage, KEYS.history + profileId);
    return {
      library: newestFirst(titles, ({ addedAt }) => addedAt),
      history: newestFirst(rows, ({ watchedAt }) => watchedAt),
      watchedIndex: Array.isArray(index) ? index : [],
      lastSeen: Array.isArray(lastSeen) ? lastSeen : [],
      cwDismissals: mergeDismissals(parseDismissals(stored('cwDismissals')), [], clock.now()),
    };
  }

  function write(profileId: string, name: keyof ProfileLists, before: ProfileLists, after: ProfileLists): void {
    const key = KEYS[name] + profileId;
    if (name === 'library') writeStoredRows(storage, key, before.library, after.library, ({ imdbId }) => imdbId);
    else if (name === 'history') writeStoredRows(storage, key, before.history, after.history, historyItemKey);
    else storage.setJSON(key, after[name]);
  }

  return {
    loadedId: () => loadedId,
    /** Shows the lists of another profile; none for nobody. */
    load(profileId: string | null): void {
      loadedId = profileId;
      loaded = profileId ? read(profileId) : NO_LISTS;
      if (profileId && !isStored(profileId)) storage.setJSON(KEYS.watchedIndex + profileId, []);
      show(loaded);
    },

    of: (profileId: string | null): ProfileLists => (profileId === loadedId || !profileId ? loaded : read(profileId)),

    /**
     * An answer may come when another profile is loaded by then: the change is made all the same, unless the profile has
     * left the device meanwhile. Without a profile nothing is kept.
     */
    change(profileId: string | null, edit: (lists: ProfileLists) => Partial<ProfileLists>): void {
      const isLoaded = profileId === loadedId;
      if (!isLoaded && (!profileId || !isStored(profileId))) return;
      const before = isLoaded || !profileId ? loaded : read(profileId);
      const edited = { ...before, ...edit(before) };
      const rows = edited.history;
      edited.history = limitHistory(rows, historyLimit);
      if (edited.history !== rows || edited.watchedIndex !== before.watchedIndex) {
        edited.lastSeen = lastSeenAfter(edited, rows);
      }
      const changed = NAMES.filter((name) => !isSameList(edited[name], before[name]));
      if (changed.length === 0) return;
      // A list that says the same stays the same one, so that nobody redraws.
      const after = { ...before, ...Object.fromEntries(changed.map((name) => [name, edited[name]])) };
      if (profileId) for (const name of changed) write(profileId, name, before, after);
      if (!isLoaded) return;
      loaded = after;
      show(loaded);
    },
  };
}

export type LibraryLists = ReturnType<typeof createLibraryLists>;
