const BROWSE_ROUTES: readonly string[] = ['Metadata', 'Person'];
export const MAX_CHAIN_LENGTH = 6;

/**
 * Finds the oldest pages of a long chain of titles and people, which users can extend without end. Without them, back
 * goes through the latest pages and then to the screen where the chain began.
 */
export function chainRoutesToDrop(routes: readonly { key: string; name: string }[]): string[] {
  const start = routes.findLastIndex((route) => !BROWSE_ROUTES.includes(route.name)) + 1;
  return routes.slice(start, Math.max(start, routes.length - MAX_CHAIN_LENGTH)).map((route) => route.key);
}
