import { useEffect, useEffectEvent } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { removeCachedLink } from '#/playback/linkCache';
import { useEngineState } from '#/playback/usePlayerEngine';
import { rememberBingeGroup } from '#/sources/bingeGroups';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import { trackParams } from '#/ui/navigation/trackParams';
import { type Playback, positionForNextSource } from '../playback';
import { routeIdentity } from '../playerRoute';
import type { CurrentSource } from '../playerSource';
import type { PlayerExit } from '../usePlayerExit';
import { automaticReturn, type ReturnMode, streamsReturnParams } from './failureRoutes';
import { PlayerErrorOverlay } from './PlayerErrorOverlay';

interface PlayerFailureProps {
  playback: Playback;
  route: PlayerRouteParams;
  source: CurrentSource;
  /** The media server's error, shown instead of the engine's. */
  serverMessage: string | null;
  exit: PlayerExit;
}

/** Handles a final error: returns to the sources automatically, or shows the error overlay. */
export function PlayerFailure({ playback, route, source, serverMessage, exit }: PlayerFailureProps) {
  const profileId = useProfiles((state) => state.activeProfile?.id);
  const error = useEngineState(playback, (state) => state.error);
  const offline = useEngineState(playback, (state) => state.offline);
  const automatic = error && automaticReturn(error, offline);

  function goBack(way: ReturnMode) {
    const { contentId, season, episode } = routeIdentity(route);
    // Forgets the release group. Otherwise, similar sources would rank first in the list and for the next episode.
    if (way !== 'findAgain' && route.type === 'series') rememberBingeGroup(contentId, null);
    if (way === 'nextSource') {
      sessionBreadcrumbs.rotationRequested(error?.bothEnginesFailed ? 'both_engines_failed' : 'source_unavailable');
    } else removeCachedLink(profileId, route.trackingImdbId ?? contentId, season, episode);
    const position = positionForNextSource(playback, source.resumeTime);
    const params = streamsReturnParams(way, route, source, position, error);
    exit.backToSources({ ...params, ...trackParams(playback.savedChoices()) });
  }

  const goBackByItself = useEffectEvent(goBack);
  useEffect(() => {
    if (automatic) goBackByItself(automatic);
  }, [automatic]);

  const shown = serverMessage ? { message: serverMessage, reportable: false } : error;
  if (!shown || automatic) return null;
  return (
    <PlayerErrorOverlay
      error={shown}
      onPlayWith={playback.playWithEngine}
      onChooseSource={() => goBack('chosen')}
      onGoBack={exit.requestClose}
    />
  );
}
