/**
 * For loads where only the latest counts, such as a search while the user types. After each await, a run checks
 * whether it is still the latest, and drops its result if it isn't.
 */
interface LatestRun {
  /**
   * Starts a run, which replaces the previous one. Returns a function that tells whether the run is still the latest.
   */
  begin(): () => boolean;
  /** Drops the current run, for example because its screen has closed. */
  end(): void;
}

export function createLatestRun(): LatestRun {
  let latest = 0;
  return {
    begin() {
      latest += 1;
      const own = latest;
      return () => own === latest;
    },
    end() {
      latest += 1;
    },
  };
}
