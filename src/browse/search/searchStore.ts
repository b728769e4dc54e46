import { createStore } from 'zustand/vanilla';
import type { CatalogItem } from '#/addons/addonTypes';
import type { CatalogRowService } from '#/addons/catalogs/catalogRowService';
import type { Clock } from '#/core/clock';
import { createNewestRun } from '#/core/newestRun';

export type SearchKind = 'all' | 'movie' | 'series';

interface SearchState {
  /** As it stands in the field. */
  text: string;
  kind: SearchKind;
  results: readonly CatalogItem[];
  /** Kind and words of the search that brought the results, which stay while the next one runs. */
  resultsKey: string;
  /** What the newest search looks for; empty when there is none. */
  query: string;
  /** The newest search has brought nothing yet. */
  searching: boolean;
  /** Kind and words of the last search that ran to its end. */
  finishedKey: string | null;
  /** No add-on has answered it. */
  hasFailed: boolean;
}

const SHORTEST = 2;
const PAUSE_MS = 400;
const NO_SEARCH = { results: [], resultsKey: '', query: '', searching: false, finishedKey: null, hasFailed: false };

const keyOf = (kind: SearchKind, words: string) => `${kind}|${words}`;
export const isSearchable = (text: string): boolean => text.trim().length >= SHORTEST;

/** Something may still come for what stands in the field. */
export const isSearchBusy = ({ text, kind, results, searching, finishedKey }: SearchState): boolean =>
  searching || (isSearchable(text) && finishedKey !== keyOf(kind, text.trim()) && results.length === 0);

export type Search = ReturnType<typeof createSearchStore>;

/** One search for each pause in typing. Only the newest one changes anything. */
export function createSearchStore(searchCatalogs: CatalogRowService['searchCatalogs'], clock: Clock) {
  const store = createStore<SearchState>(() => ({ text: '', kind: 'all', ...NO_SEARCH }));
  const runs = createNewestRun();
  let cancelPause = () => {};

  async function run(): Promise<void> {
    cancelPause();
    const isCurrent = runs.begin();
    const { text, kind } = store.getState();
    if (!isSearchable(text)) return store.setState(NO_SEARCH);
    const query = text.trim();
    const resultsKey = keyOf(kind, query);
    store.setState({ query, searching: true });
    const found = await searchCatalogs(query, kind === 'all' ? null : kind, (partial) => {
      if (isCurrent() && partial.length > 0) store.setState({ results: partial, resultsKey, searching: false });
    }).catch((error: Error) => {
      console.warn('[Search] Failed:', error?.name);
      return null;
    });
    if (!isCurrent()) return;
    const ended = { resultsKey, searching: false, finishedKey: resultsKey };
    store.setState({ ...ended, results: found ?? [], hasFailed: found === null });
  }

  function end(): void {
    cancelPause();
    runs.end();
  }

  return {
    store,
    end,
    /** Without waiting for a pause. */
    submit: () => void run(),
    setText(text: string): void {
      store.setState({ text });
      cancelPause();
      cancelPause = clock.after(PAUSE_MS, run);
    },
    setKind(kind: SearchKind): void {
      store.setState({ kind });
      if (isSearchable(store.getState().text)) void run();
    },
    clear(): void {
      end();
      store.setState({ text: '', ...NO_SEARCH });
    },
  };
}
