import { episodeNumbersFromId } from '#/library/episodes/episodeIdMapping';
import { isFullImdbId } from '#/library/titles/fullImdbId';
import type { PlayerRouteParams } from '#/ui/navigation/routes';

/** The playing title or episode, from the route's parameters. */
export interface RouteIdentity {
  /** The title's id in its catalogue. */
  contentId: string | undefined;
  season: number | undefined;
  episode: number | undefined;
}

export function routeIdentity(route: PlayerRouteParams): RouteIdentity {
  const named = episodeNumbersFromId(route.episodeId);
  const key = isFullImdbId(named?.imdbId) ? named : undefined;
  return {
    contentId: route.imdbId || key?.imdbId || route.id,
    season: route.season ?? key?.season,
    episode: route.episode ?? key?.episode,
  };
}

/** The episode's id in add-on requests. Undefined for a film. */
export function episodeStreamId(route: PlayerRouteParams): string | undefined {
  const { contentId, season, episode } = routeIdentity(route);
  if (route.episodeId || !contentId || season === undefined || episode === undefined) return route.episodeId;
  return `${contentId}:${season}:${episode}`;
}

/** "S1E2 - Pilot" if the episode's name is known, else the title. Videos of a channel have a name without numbers. */
export function playingTitle(route: PlayerRouteParams): string | undefined {
  const { season, episode } = routeIdentity(route);
  if (!route.episodeTitle) return route.title || undefined;
  return season === undefined || episode === undefined
    ? route.episodeTitle
    : `S${season}E${episode} - ${route.episodeTitle}`;
}
