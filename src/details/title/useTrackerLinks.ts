import { useEffect } from 'react';
import { catalogService } from '#/addons/titles/catalogService';
import { useLoaded } from '#/core/useLoaded';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { usePindle, useSimkl } from '#/library/trackers/TrackerProviders';
import { simklLinkbackFor, trackerLinkbackByImdb } from '#/library/trackers/trackerLinkbacks';
import type { TrackerState } from '#/library/trackers/trackerStore';

function useLibraryOf(isActive: boolean | undefined, loadLibrary: TrackerState['loadLibrary']): void {
  useEffect(() => {
    if (isActive) void loadLibrary({ background: true, refreshIfStale: true });
  }, [isActive, loadLibrary]);
}

/** Returns links to the title's pages on the connected trackers that have it in their lists. */
export function useTrackerLinks(catalogId: string, trackingImdbId: string | null) {
  const simkl = useSimkl();
  const pindle = usePindle();
  const hasSimkl = simkl.status?.connected && simkl.status.enabled;
  const hasPindle = pindle.status?.configured && pindle.status.connected && pindle.status.enabled;
  useLibraryOf(hasSimkl, simkl.loadLibrary);
  useLibraryOf(hasPindle, pindle.loadLibrary);
  // A failed request only hides the link.
  const animeSimklId = useLoaded(hasSimkl && isAnimeCatalogId(catalogId) ? catalogId : null, (id) =>
    catalogService.getAnimeSimklId(id).catch(() => null),
  );
  const query = { catalogId, trackingImdbId, animeSimklId };
  return {
    simkl: hasSimkl ? simklLinkbackFor(simkl.library?.items, query) : undefined,
    pindle: hasPindle ? trackerLinkbackByImdb(pindle.items, query) : undefined,
  };
}
