import type { AddonMeta } from '#/addons/addonTypes';
import { catalogService } from '#/addons/titles/catalogService';
import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { useLoaded } from '#/core/useLoaded';
import { trackingIdFor } from '#/details/trackingId';
import { knownEpisodeTitle } from '#/downloads/downloadPresentation';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { historyTitleFor } from '#/library/titles/animeTitles';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import { type RouteIdentity, routeIdentity } from './playerRoute';

export interface PlayerIdentity extends RouteIdentity {
  /** IMDb id for the history. Without it, nothing is saved. */
  trackingId: string | undefined;
  historyTitle: string | undefined;
  episodeTitle: string | undefined;
  /** The whole series that an anime catalogue's entry is a part of. */
  animeTitle: AddonMeta | undefined;
  /** Length of the film or of a typical episode, as text from the catalogue. */
  catalogRuntime: AddonMeta['runtime'];
}

export function usePlayerIdentity(route: PlayerRouteParams): PlayerIdentity {
  const identity = routeIdentity(route);
  const { contentId } = identity;
  const kind = route.type === 'movie' ? 'movie' : 'series';
  const own = trackingIdFor(contentId);

  const needsLookup = own.needsLookup && !route.untracked && !route.trackingImdbId;
  const lookedUp = useLoaded(needsLookup && contentId, async (id, isCancelled) => {
    const outcome = await catalogService.resolveTrackingIdWithRetry(kind, id, undefined, isCancelled);
    if (outcome.status === 'answered') return outcome.imdbId;
    if (!isCancelled()) {
      console.warn(
        `[Player] tracking id lookup failed after ${outcome.attempts} attempts for ${id}; progress will not be saved`,
      );
    }
    return null;
  });
  const trackingId = route.untracked ? undefined : (route.trackingImdbId ?? own.imdbId ?? lookedUp ?? undefined);

  const animeTitle = useLoaded(isAnimeCatalogId(contentId) && trackingId, (id) => catalogService.getMetadata(kind, id));
  const meta = useLoaded(isMovieOrSeriesType(route.type) && contentId, (id) => catalogService.getMetadata(kind, id));
  // The route may lack the episode's title.
  const video = meta?.videos?.find(({ id }) => id === route.episodeId);

  return {
    ...identity,
    trackingId,
    historyTitle: historyTitleFor(contentId, route.title, animeTitle?.name) || undefined,
    episodeTitle: route.episodeTitle ?? (video && knownEpisodeTitle(video)),
    animeTitle: animeTitle ?? undefined,
    catalogRuntime: meta?.runtime,
  };
}
