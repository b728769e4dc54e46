import type { StoreApi } from 'zustand';

/** Returns a signal that aborts on the first change of the store after which `holds` returns false. */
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
