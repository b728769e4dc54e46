export interface ConfirmedValue<Value> {
  /** Takes the backend's answer, unless a move was under way at any time since the question. Fails when `load` does. */
  read(load: () => Promise<Value>): Promise<void>;
  /** Shows `wanted` at once. `write` answers what the backend holds afterwards. Fails when `write` does. */
  move(wanted: Value, write: () => Promise<Value>): Promise<void>;
}

/**
 * A value that the backend keeps and the user changes without waiting for it. Writes go out one after another, so the
 * backend ends with the newest. Once none is left, what shows is the last value that the backend confirmed.
 */
export function createConfirmedValue<Value>(
  initial: Value,
  onChange: (shown: Value, confirmed: Value) => void,
): ConfirmedValue<Value> {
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
      // Its own caller hears of a failure; the next write goes out all the same.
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
