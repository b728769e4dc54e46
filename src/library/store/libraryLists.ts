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

export interface ProfileLists {
  library: readonly LibraryItem[];
  /** The last saved row is first. A sync or restart sorts the rows by `watchedAt`, newest first. */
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
    a.every((row, index) => row === b[index] || JSON.stringify(row) === JSON.stringify(b[index])));

/**
 * Stores the lists of all profiles, and keeps those of the loaded profile in memory. Changes are written at once.
 */
export function createLibraryLists(
  storage: KeyValueStorage,
  clock: Clock,
  show: (lists: ProfileLists) => void,
  historyLimit = MAX_HISTORY_ITEMS,
) {
  let loadedId: string | null = null;
  let loaded = NO_LISTS;

  /** Whether the profile was ever loaded and is still on the device: `load` always stores a watched index. */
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
    /** Shows the profile's lists; empty ones for null. */
    load(profileId: string | null): void {
      loadedId = profileId;
      loaded = profileId ? read(profileId) : NO_LISTS;
      if (profileId && !isStored(profileId)) storage.setJSON(KEYS.watchedIndex + profileId, []);
      show(loaded);
    },

    of: (profileId: string | null): ProfileLists => (profileId === loadedId || !profileId ? loaded : read(profileId)),

    /**
     * Also changes profiles that aren't loaded, since a response may arrive after the user has switched profiles. Does
     * nothing if the profile has been removed from the device. If `profileId` is null, nothing is stored.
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
      // Lists with equal content keep their identity, which avoids renders.
      const after = { ...before, ...Object.fromEntries(changed.map((name) => [name, edited[name]])) };
      if (profileId) for (const name of changed) write(profileId, name, before, after);
      if (!isLoaded) return;
      loaded = after;
      show(loaded);
    },
  };
}

export type LibraryLists = ReturnType<typeof createLibraryLists>;
