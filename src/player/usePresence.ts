import { useEffect } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { systemClock } from '#/core/clock';
import { apiClient } from '#/core/requests/apiClient';
import { useAuth } from '#/core/session/AuthProvider';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { watchPartyService } from '#/party/watchPartyService';
import { onPageUnload } from '#/platform/device/appState';
import { isRunning } from '#/playback/engine/engineTransitions';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { Playback } from './playback';
import type { PlayerIdentity } from './usePlayerIdentity';
import { countWatchTime } from './watchTime';

/** Sends the playing title to friends, and the watch time to the backend. Guest accounts send nothing. */
export function usePresence(route: PlayerRouteParams, identity: PlayerIdentity, playback: Playback): void {
  const party = useWatchPartyStore();
  const isSignedIn = useAuth((session) => session.user !== null && !session.isGuest);
  const profileId = useProfiles((state) => state.activeProfile?.id);
  const profileName = useProfiles((state) => state.activeProfile?.name);
  const { contentId, season, episode, episodeTitle } = identity;
  const { type, title, poster } = route;
  // Other catalogues than IMDb's have ids of their own, under which a series would be listed twice in Analytics. The
  // backend knows those of anime.
  const mediaId = isAnimeCatalogId(contentId) ? contentId : (route.trackingImdbId ?? contentId);

  useEffect(() => {
    watchPartyService.setPlaybackActive(true);
    return () => watchPartyService.setPlaybackActive(false);
  }, []);

  useEffect(() => {
    if (!isSignedIn || !contentId || !title) return;
    const what = { imdbId: contentId, mediaType: type ?? 'movie', title, season, episode, episodeTitle, poster };
    return party.getState().broadcastActivity({ ...what, profileId, profileName });
  }, [party, isSignedIn, contentId, type, title, season, episode, episodeTitle, poster, profileId, profileName]);

  useEffect(() => {
    if (!isSignedIn || !mediaId || !title) return;
    return countWatchTime(
      { contentId: mediaId, type, title, season, episode, profileId },
      {
        clock: systemClock,
        getPaused: () => !isRunning(playback.store.getState()),
        onPageUnload,
        // Not retried, since a lost checkpoint costs only half a minute of watch time.
        send: (checkpoint) =>
          void apiClient.post('/insights/sessions', checkpoint, { outlivesPage: true }).catch(() => {}),
      },
    );
  }, [playback, isSignedIn, mediaId, type, title, season, episode, profileId]);
}
