import type { StoreApi } from 'zustand';

/** Aborted by the first change after which the condition no longer holds: for a question that then makes no sense. */
export function signalWhile<State>(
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
