/**
 * For loads of which only the latest counts: a search while someone types, the rows of whoever is watching now. After
 * every wait a run asks whether it is still the one, and drops what it brought when it is not.
 */
interface NewestRun {
  /** Begins a run, and with it ends the one before. Its answer tells whether it is still the latest. */
  begin(): () => boolean;
  /** Nobody waits any more: the screen has closed. */
  end(): void;
}

export function createNewestRun(): NewestRun {
  let newest = 0;
  return {
    begin() {
      newest += 1;
      const own = newest;
      return () => own === newest;
    },
    end() {
      newest += 1;
    },
  };
}
