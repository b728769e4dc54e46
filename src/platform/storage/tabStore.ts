/** Calls `work` with the tab's `sessionStorage`, which survives a reload but not closing the tab. */
function withTabStore<Result>(work: (store: Storage) => Result): Result | null {
  try {
    return work(sessionStorage);
  } catch {
    // The browser may deny access. Then nothing survives a reload.
    return null;
  }
}

/** Keeps a text for this tab's next load, or removes it if `note` is null. */
export function saveForReload(key: string, note: string | null): void {
  withTabStore((store) => (note ? store.setItem(key, note) : store.removeItem(key)));
}

export const readAfterReload = (key: string): string | null => withTabStore((store) => store.getItem(key));

/** False if the user entered the address or followed a link. */
export function wasReloaded(): boolean {
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return visit?.type === 'reload';
}
