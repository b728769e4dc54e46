/** Makes one film at a time: each keeps all processors busy. One whose asker has left by its turn is not made. */
export function createFilmQueue() {
  let last: Promise<unknown> = Promise.resolve();

  return function inTurn(make: () => Promise<string>, signal?: AbortSignal): Promise<string> {
    const made = last.then(() => {
      if (signal?.aborted) throw new Error('Nobody waits for this film any more');
      return make();
    });
    // Its asker hears of a failure.
    last = made.catch(() => {});
    return made;
  };
}
