/** The browser tab's own store, which a reload keeps and closing the tab empties. */
function withTabStore<Result>(work: (store: Storage) => Result): Result | null {
  try {
    return work(sessionStorage);
  } catch {
    // A browser may forbid it. A reload then starts afresh.
    return null;
  }
}

/** Leaves a note for the page that a reload brings, or takes it back. */
export function keepForReload(key: string, note: string | null): void {
  withTabStore((store) => (note ? store.setItem(key, note) : store.removeItem(key)));
}

export const keptForReload = (key: string): string | null => withTabStore((store) => store.getItem(key));

/** False where the user has entered the address or followed a link. */
export function wasReloaded(): boolean {
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return visit?.type === 'reload';
}
