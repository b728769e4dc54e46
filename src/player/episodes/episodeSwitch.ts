import type { StreamsRouteParams } from '#/ui/navigation/routes';

/**
 * The stack with a new sources screen in place of the player and of the sources screen that opened it, so that back
 * from the next episode does not lead through the one before.
 */
export function routesForEpisodeSwitch<Route extends { name: string }>(
  routes: readonly Route[],
  index: number,
  next: { key: string; params: StreamsRouteParams },
) {
  const kept = routes.slice(0, Math.max(0, index) + 1);
  for (const name of ['Player', 'Streams']) if (kept.at(-1)?.name === name) kept.pop();
  return { routes: [...kept, { ...next, name: 'Streams' as const }], index: kept.length };
}

let switchCount = 0;

export const episodeRouteKey = (now: number): string => `Streams-episode-${now.toString(36)}-${++switchCount}`;
