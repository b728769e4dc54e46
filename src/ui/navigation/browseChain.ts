const BROWSE_ROUTES: readonly string[] = ['Metadata', 'Person'];
/** As many as somebody still remembers having come through. */
export const LONGEST_CHAIN = 6;

/**
 * From title to actor to title one can walk for ever, and every page of the way is kept. The oldest ones are given up:
 * back then leads through the latest pages and on to where the walk began.
 */
export function chainRoutesToDrop(routes: readonly { key: string; name: string }[]): string[] {
  const start = routes.findLastIndex((route) => !BROWSE_ROUTES.includes(route.name)) + 1;
  return routes.slice(start, Math.max(start, routes.length - LONGEST_CHAIN)).map((route) => route.key);
}
