import { createStore } from 'zustand/vanilla';
import type { CatalogItem } from '#/addons/addonTypes';
import { type CatalogRowService, UnansweredSearchError } from '#/addons/catalogs/catalogRowService';
import type { Clock } from '#/core/clock';
import { createNewestRun } from '#/core/newestRun';

export type SearchKind = 'all' | 'movie' | 'series';

export interface SearchState {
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
  /** Whose answer is missing, when it has found nothing. */
  silent: 'some' | 'all' | null;
}

const SHORTEST = 2;
const PAUSE_MS = 400;
const NO_SEARCH = {
  results: [],
  resultsKey: '',
  query: '',
  searching: false,
  finishedKey: null,
  silent: null,
} as const;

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
    let silent: SearchState['silent'] = null;
    const results = await searchCatalogs(query, kind === 'all' ? null : kind, (partial) => {
      if (isCurrent() && partial.length > 0) store.setState({ results: partial, resultsKey, searching: false });
    }).catch((error: Error) => {
      console.warn('[Search] Failed:', error?.name);
      silent = error instanceof UnansweredSearchError && error.hasAnswers ? 'some' : 'all';
      return [];
    });
    if (!isCurrent()) return;
    store.setState({ results, resultsKey, searching: false, finishedKey: resultsKey, silent });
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
