import { createStore } from 'zustand/vanilla';
import type { CatalogItem } from '#/addons/addonTypes';
import { type CatalogRowService, IncompleteSearchError } from '#/addons/catalogs/catalogRowService';
import type { Clock } from '#/core/clock';
import { createLatestRun } from '#/core/latestRun';

export type SearchKind = 'all' | 'movie' | 'series';

export interface SearchState {
  text: string;
  kind: SearchKind;
  results: readonly CatalogItem[];
  /** Key of the search that returned `results`, which stay while the next one runs. */
  resultsKey: string;
  /** Query of the newest search; empty if there is none. */
  query: string;
  /** The newest search has no results yet. */
  searching: boolean;
  /** Key of the last search that finished. */
  finishedKey: string | null;
  /** Whether some or all add-ons failed to respond, if there are no results. */
  silent: 'some' | 'all' | null;
}

const MIN_LENGTH = 2;
const DEBOUNCE_MS = 400;
const NO_SEARCH = {
  results: [],
  resultsKey: '',
  query: '',
  searching: false,
  finishedKey: null,
  silent: null,
} as const;

const keyOf = (kind: SearchKind, words: string) => `${kind}|${words}`;
export const isSearchable = (text: string): boolean => text.trim().length >= MIN_LENGTH;

/** Whether results for the current text may still arrive. */
export const isSearchBusy = ({ text, kind, results, searching, finishedKey }: SearchState): boolean =>
  searching || (isSearchable(text) && finishedKey !== keyOf(kind, text.trim()) && results.length === 0);

export type Search = ReturnType<typeof createSearchStore>;

/** Debounced search. Results of outdated searches are ignored. */
export function createSearchStore(searchCatalogs: CatalogRowService['searchCatalogs'], clock: Clock) {
  const store = createStore<SearchState>(() => ({ text: '', kind: 'all', ...NO_SEARCH }));
  const runs = createLatestRun();
  let cancelDebounce = () => {};

  async function run(): Promise<void> {
    cancelDebounce();
    const isCurrent = runs.begin();
    const { text, kind } = store.getState();
    if (!isSearchable(text)) return store.setState(NO_SEARCH);
    const query = text.trim();
    const resultsKey = keyOf(kind, query);
    store.setState({ query, searching: true });
    let silent: SearchState['silent'] = null;
    const results = await searchCatalogs(query, kind === 'all' ? null : kind, (partial) => {
      if (isCurrent() && partial.length > 0) store.setState({ results: partial, resultsKey, searching: false });
    }).catch((error: Error) => {
      console.warn('[Search] Failed:', error?.name);
      silent = error instanceof IncompleteSearchError && error.hasAnswers ? 'some' : 'all';
      return [];
    });
    if (!isCurrent()) return;
    store.setState({ results, resultsKey, searching: false, finishedKey: resultsKey, silent });
  }

  function end(): void {
    cancelDebounce();
    runs.end();
  }

  return {
    store,
    end,
    /** Searches without a debounce. */
    submit: () => void run(),
    setText(text: string): void {
      store.setState({ text });
      cancelDebounce();
      cancelDebounce = clock.after(DEBOUNCE_MS, run);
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
