import { CommonActions } from '@react-navigation/native';
import { useEffect, useEffectEvent, useRef } from 'react';
import { abortSignalWhile } from '#/core/abortSignalWhile';
import { t } from '#/i18n/messages';
import { onLobbyOpening, openLobby } from '#/party/openLobby';
import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { hideSystemBars } from '#/playback/view/systemUi';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { LogOut } from '#/ui/icons/icons';
import { applyBaseOrientation, lockPlayerOrientation } from '#/ui/layout/deviceOrientation';
import { resetToHome } from '#/ui/navigation/navigationRef';
import { type StreamsRouteParams, useRootNavigation } from '#/ui/navigation/routes';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { episodeRouteKey, routesForEpisodeSwitch } from './episodes/episodeSwitch';
import { isPartyGuest, playsWithParty } from './party/partyRole';
import type { Playback } from './playback';

export type PlayerExit = ReturnType<typeof usePlayerExit>;

/** Route key of the sources screen that replaced the last player. Null if that player was closed instead. */
let nextSourcesKey: string | null = null;

/**
 * Keeps full screen and landscape while the player is open, and returns the functions that leave it. Only the first
 * call of any of them takes effect.
 */
export function usePlayerExit(playback: Playback, fromAutoResume: boolean) {
  const navigation = useRootNavigation();
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  const hasLeft = useRef(false);
  const showSystemBars = useRef(() => {});

  const enterFullScreen = useEffectEvent(() =>
    hideSystemBars(navigation.getState().routes.at(-2)?.key === nextSourcesKey),
  );

  useEffect(() => {
    void lockPlayerOrientation();
    showSystemBars.current = enterFullScreen();
    return () => {
      showSystemBars.current();
      void applyBaseOrientation();
    };
  }, []);

  function leave(go: () => void): void {
    if (hasLeft.current) return;
    hasLeft.current = true;
    go();
  }

  function saveProgress(): void {
    playback.finishAtEnd();
    playback.saveProgressFinal();
  }
  // The lobby also opens from outside the player, such as from an invite shown over the film.
  const saveBeforeLobby = useEffectEvent(saveProgress);
  useEffect(() => onLobbyOpening(() => saveBeforeLobby()), []);

  const close = (go: () => void) =>
    leave(async () => {
      nextSourcesKey = null;
      saveProgress();
      if (playsWithParty(party.getState())) party.getState().leaveRoom();
      showSystemBars.current();
      // Rotates first, so that the next screen appears in its own orientation.
      await applyBaseOrientation();
      if (navigation.isFocused()) go();
    });

  const closePlayer = () =>
    close(() => {
      // After an automatic resume, also skips the sources screen, which the viewer has never seen.
      const { routes, index } = navigation.getState();
      navigation.pop(fromAutoResume && routes[index - 1]?.name === 'Streams' ? 2 : 1);
    });

  function requestClose(): void {
    const { isHost, partyEndedNotice, setPartyEndedNotice } = party.getState();
    if (!playsWithParty(party.getState())) {
      // The notice was shown over this film, so the next screen needn't repeat it.
      if (partyEndedNotice?.screen === 'film') setPartyEndedNotice(null);
      closePlayer();
      return;
    }
    showDialog({
      title: isHost ? t('End the watch party?') : t('Leave the watch party?'),
      message: isHost
        ? t(
            "You're hosting. Leaving ends the party for everyone. The room closes and the chat goes with it. Everyone keeps their place in what they were watching.",
          )
        : t(
            "The party carries on without you, and you can rejoin from the Friends tab while it's still running. You keep your place either way.",
          ),
      icon: LogOut,
      signal: abortSignalWhile(party, playsWithParty),
      actions: [
        { label: t('Keep watching') },
        { label: isHost ? t('End party') : t('Leave party'), destructive: true, onPress: closePlayer },
      ],
    });
  }

  function replaceWithSources(params: StreamsRouteParams): void {
    const key = episodeRouteKey(Date.now());
    nextSourcesKey = key;
    const state = navigation.getState();
    const next = routesForEpisodeSwitch(state.routes, state.index, { key, params });
    navigation.dispatch(CommonActions.reset({ ...state, ...next }));
  }

  useBackStep({ has: () => true, run: requestClose });

  return {
    closePlayer,
    requestClose,
    backToHome: () => close(resetToHome),
    /** Call when the party's host has switched to another title. */
    followParty: (params: StreamsRouteParams) =>
      leave(() => {
        saveProgress();
        replaceWithSources(params);
      }),
    backToLobby: () => leave(openLobby),
    /** Returns to the sources screen that opened the player, or replaces the player with a new sources screen. */
    backToSources: (params: StreamsRouteParams) =>
      leave(() => {
        saveProgress();
        navigation.popTo('Streams', params);
      }),
    switchEpisode: (params: StreamsRouteParams) =>
      leave(() => {
        // The host's choice applies to the room. A guest who switches leaves the room's playback, but not the room.
        const room = party.getState();
        if (isPartyGuest(room)) room.setScreen('elsewhere');
        replaceWithSources(params);
      }),
  };
}
