/** Renders one film at a time, since each keeps all processors busy. Skips films whose request has been aborted. */
export function createFilmQueue() {
  let last: Promise<unknown> = Promise.resolve();

  return function inTurn(make: () => Promise<string>, signal?: AbortSignal): Promise<string> {
    const made = last.then(() => {
      if (signal?.aborted) throw new Error('Nobody waits for this film any more');
      return make();
    });
    // The caller handles the error of `made`.
    last = made.catch(() => {});
    return made;
  };
}
