const BROWSE_ROUTES: readonly string[] = ['Metadata', 'Person'];
export const MAX_CHAIN_LENGTH = 6;

/**
 * Users can go from a title to a person to a title without end. Finds the oldest pages of such a chain, to remove them
 * from the stack: back then goes through the latest pages, and on to the screen where the chain began.
 */
export function chainRoutesToDrop(routes: readonly { key: string; name: string }[]): string[] {
  const start = routes.findLastIndex((route) => !BROWSE_ROUTES.includes(route.name)) + 1;
  return routes.slice(start, Math.max(start, routes.length - MAX_CHAIN_LENGTH)).map((route) => route.key);
}
