import type { KeyValueStorage } from '#/core/storage';
import type { Clock } from '../clock';
import { type CwDismissal, mergeDismissals, parseDismissals } from '../history/continueWatchingDismissals';
import type { HistoryItem } from '../history/historyItem';
import type { WatchedIndex } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';

/** What a profile has gathered. */
export interface ProfileLists {
  library: readonly LibraryItem[];
  /** Saves come first; after a merge with the account the newest do. */
  history: readonly HistoryItem[];
  watchedIndex: WatchedIndex;
  cwDismissals: readonly CwDismissal[];
}

export const NO_LISTS: ProfileLists = { library: [], history: [], watchedIndex: [], cwDismissals: [] };

const KEYS: Readonly<Record<keyof ProfileLists, string>> = {
  library: 'library_',
  history: 'history_',
  watchedIndex: 'watched_index_',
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
export function createLibraryLists(storage: KeyValueStorage, clock: Clock, show: (lists: ProfileLists) => void) {
  let loadedId: string | null = null;
  let loaded = NO_LISTS;

  const isStored = (profileId: string) => NAMES.some((name) => storage.getItem(KEYS[name] + profileId) !== null);

  function read(profileId: string): ProfileLists {
    const list = (name: keyof ProfileLists) => {
      const value = storage.getJSON(KEYS[name] + profileId);
      return Array.isArray(value) ? value : [];
    };
    return {
      library: list('library'),
      history: list('history'),
      watchedIndex: list('watchedIndex'),
      cwDismissals: mergeDismissals(parseDismissals(list('cwDismissals')), [], clock.now()),
    };
  }

  return {
    loadedId: () => loadedId,
    /** Shows the lists of another profile; none for nobody. */
    load(profileId: string | null): void {
      loadedId = profileId;
      loaded = profileId ? read(profileId) : NO_LISTS;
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
      const changed = NAMES.filter((name) => !isSameList(edited[name], before[name]));
      if (changed.length === 0) return;
      // A list that says the same stays the same one, so that nobody redraws.
      const after = { ...before, ...Object.fromEntries(changed.map((name) => [name, edited[name]])) };
      for (const name of profileId ? changed : []) storage.setJSON(KEYS[name] + profileId, after[name]);
      if (!isLoaded) return;
      loaded = after;
      show(loaded);
    },
  };
}

export type LibraryLists = ReturnType<typeof createLibraryLists>;
