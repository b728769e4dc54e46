import type { StreamsRouteParams } from '#/ui/navigation/routes';

/**
 * Replaces the player, and the sources screen that opened it, with a new sources screen. Otherwise, back would lead
 * from the next episode to the previous one.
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
