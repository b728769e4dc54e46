import type { StoreApi } from 'zustand';

/** The signal aborts when `holds` returns false after a change of the store. */
export function abortSignalWhile<State>(
  store: Pick<StoreApi<State>, 'subscribe'>,
  holds: (state: State) => boolean,
): AbortSignal {
  const ending = new AbortController();
  const end = store.subscribe((state) => {
    if (holds(state)) return;
    end();
    ending.abort();
  });
  return ending.signal;
}
