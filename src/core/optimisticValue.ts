export interface OptimisticValue<Value> {
  /** Loads the backend's value. Its result is ignored if a write ran meanwhile. Throws if `load` does. */
  read(load: () => Promise<Value>): Promise<void>;
  /** Shows `wanted` at once. `write` returns the value that the backend has afterwards. Throws if `write` does. */
  move(wanted: Value, write: () => Promise<Value>): Promise<void>;
}

/**
 * A value of the backend with optimistic updates. Writes run one after another, so the backend ends with the newest.
 * After the last write, the value that the backend confirmed is shown.
 */
export function createOptimisticValue<Value>(
  initial: Value,
  onChange: (shown: Value, confirmed: Value) => void,
): OptimisticValue<Value> {
  let confirmed = initial;
  let newestWanted = initial;
  let unsettled = 0;
  let generation = 0;
  let queue: Promise<unknown> = Promise.resolve();
  const publish = () => onChange(unsettled > 0 ? newestWanted : confirmed, confirmed);

  return {
    async read(load) {
      const own = ++generation;
      const wasSettled = unsettled === 0;
      const result = await load();
      if (!wasSettled || own !== generation) return;
      confirmed = result;
      publish();
    },
    async move(wanted, write) {
      generation += 1;
      unsettled += 1;
      newestWanted = wanted;
      publish();
      const written = queue.then(write);
      // The caller handles a failure, and the next write runs all the same.
      queue = written.catch(() => {});
      try {
        confirmed = await written;
      } finally {
        unsettled -= 1;
        publish();
      }
    },
  };
}
