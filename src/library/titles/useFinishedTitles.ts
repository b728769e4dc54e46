import { finishedTitleIds } from '../history/finishedTitles';
import type { WatchedIndex, WatchedKey } from '../history/watchedIndexRules';
import { useLibrary } from '../LibraryProvider';
import type { ProfileLists } from '../store/libraryLists';

type Finished = ReadonlySet<string>;

const hasSameMembers = (a: Finished, b: Finished) => a.size === b.size && [...a].every((id) => b.has(id));

/** The selector returns the same set until its members change, so a progress save doesn't render all cards again. */
function createFinishedSelector() {
  let from: Pick<ProfileLists, 'library' | 'history' | 'watchedIndex'> = { library: [], history: [], watchedIndex: [] };
  let finished: Finished = new Set();
  return ({ library, history, watchedIndex }: ProfileLists): Finished => {
    if (from.library === library && from.history === history && from.watchedIndex === watchedIndex) return finished;
    from = { library, history, watchedIndex };
    const next = finishedTitleIds(library, history, watchedIndex);
    if (!hasSameMembers(finished, next)) finished = next;
    return finished;
  };
}

const selectFinished = createFinishedSelector();

export const useFinishedTitles = (): Finished => useLibrary(selectFinished);

const indexSets = new WeakMap<WatchedIndex, ReadonlySet<WatchedKey>>();

function watchedIndexSet({ watchedIndex }: ProfileLists): ReadonlySet<WatchedKey> {
  const set = indexSets.get(watchedIndex) ?? new Set(watchedIndex);
  indexSets.set(watchedIndex, set);
  return set;
}

export const useWatchedIndexSet = (): ReadonlySet<WatchedKey> => useLibrary(watchedIndexSet);
