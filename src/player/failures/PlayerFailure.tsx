import { useEffect, useEffectEvent } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { removeCachedLink } from '#/playback/linkCache';
import { useEngineState } from '#/playback/usePlayerEngine';
import { type Playback, positionToCarry } from '../playback';
import { routeIdentity } from '../playerRoute';
import type { PlayerExit } from '../usePlayerExit';
import { automaticWayBack, type FailureFacts, streamsReturnParams, type WayBack } from './failureRoutes';
import { PlayerErrorOverlay } from './PlayerErrorOverlay';

interface PlayerFailureProps {
  playback: Playback;
  facts: FailureFacts;
  /** What a media server could not do. It stands in place of the engine's error. */
  serverMessage: string | null;
  exit: PlayerExit;
}

/** What follows a final error: a way back to the sources that is taken without a word, or else the overlay. */
export function PlayerFailure({ playback, facts, serverMessage, exit }: PlayerFailureProps) {
  const profileId = useProfiles((state) => state.activeProfile?.id);
  const error = useEngineState(playback, (state) => state.error);
  const offline = useEngineState(playback, (state) => state.offline);
  const automatic = error && automaticWayBack(error, offline, facts);

  function goBack(way: WayBack) {
    const { contentId, season, episode } = routeIdentity(facts.route);
    if (way === 'advance') {
      sessionBreadcrumbs.rotationRequested(error?.bothEnginesFailed ? 'both_engines_failed' : 'source_unavailable');
    } else removeCachedLink(profileId, contentId, season, episode);
    exit.backToSources(streamsReturnParams(way, facts, positionToCarry(playback, facts.source.resumeTime), error));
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
      onChooseSource={() => goBack('choose')}
      onGoBack={exit.requestClose}
    />
  );
}
