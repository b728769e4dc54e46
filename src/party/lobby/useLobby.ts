import { useIsFocused } from '@react-navigation/native';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useAddons, useAddonsStore } from '#/addons/AddonProvider';
import { addonService } from '#/addons/addonService';
import { hasStreamSource } from '#/addons/streams/streamAvailability';
import { systemClock } from '#/core/clock';
import { useAuth } from '#/core/session/AuthProvider';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { useDownloadsStore } from '#/downloads/DownloadProvider';
import { idsForAddons } from '#/library/episodes/animeRefs';
import { partyStreamId, partyStreamsParams } from '#/library/episodes/partyEpisodes';
import { askP2pConsent } from '#/sources/p2p/p2pPick';
import { useShowNotice } from '#/sources/useShowNotice';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { useRootNavigation } from '#/ui/navigation/routes';
import { endPartyDialog } from '../endPartyDialog';
import type { PartyMedia } from '../partyProtocol';
import { isStartMissed, pendingStart } from '../rules/startGate';
import { useKidCheck } from '../screens/useKidCheck';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { lobbyDownloadParams, lobbyStreamsParams, runCountdown } from './lobbyHandOver';
import type { LobbyQuery } from './lobbySearch';
import { createLobbySourcesStore, type LobbySourcesStore } from './lobbySourcesStore';
import { findOwnFiles } from './ownFiles';

function useLobbySources(media: PartyMedia | null): LobbySourcesStore {
  const party = useWatchPartyStore();
  const myId = useAuth((auth) => auth.user?.id ?? '');
  const showNotice = useShowNotice();
  const [sources] = useState(() => createLobbySourcesStore(party, myId, () => askP2pConsent(showNotice)));
  const addons = useAddonsStore();
  const downloads = useDownloadsStore();
  const hasAddons = useAddons((addons) => hasStreamSource(addons.activeAddons));
  const roomCode = useWatchParty((room) => room.roomCode);
  // Same ids as on the sources screen, so that it finds the source picked here.
  const type = media && partyStreamsParams(media).type;
  const id = media && partyStreamId(media);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the next party may be about the same title
  useEffect(() => {
    // Not the hook's `media`, which may change without being another title. That would restart the search.
    const { media } = party.getState();
    if (!media || !type || !id) return;
    const ids = idsForAddons({ ...media, videoId: id });
    const query: LobbyQuery = async (without, onStreams, onFailed) => {
      if (hasAddons) {
        const asked = addons.getState().activeAddons.filter((addon) => !without.has(addon.id));
        await addonService.queryAllStreams(asked, type, ids, onStreams, onFailed);
      }
      const canPlay = sources.store.getState().candidates.some(({ use }) => use === 'plays');
      if (!canPlay) await findOwnFiles(media, downloads.getState(), onStreams);
    };
    return sources.search(query, hasAddons);
  }, [sources, roomCode, type, id, hasAddons, addons, party, downloads]);
  return sources;
}

function useLobbyActivity(media: PartyMedia | null): void {
  const party = useWatchPartyStore();
  useEffect(() => {
    if (!media) return;
    const { imdbId, type: mediaType, title, season, episode, poster } = media;
    const numbers = { season: season ?? undefined, episode: episode ?? undefined };
    const activity = { imdbId, mediaType, title, ...numbers, poster, watchParty: true };
    return party.getState().broadcastActivity(activity);
  }, [party, media]);
}

/**
 * Returns the seconds until the film starts for everyone. Calls `onStart` when they are over, or at once if the members
 * are already loading the film.
 */
function useLobbyCountdown(isShown: boolean, onStart: () => void): number | null {
  const party = useWatchPartyStore();
  const isArmed = useWatchParty(({ gate, hasLeftStart }) => gate.kind === 'arming' && !hasLeftStart);
  const startAt = useWatchParty(({ gate }) => pendingStart(gate)?.startAt ?? null);
  const startsFilm = useWatchParty(({ gate }) => ['start', 'resync'].includes(pendingStart(gate)?.reason ?? ''));
  const [seconds, show] = useState<number | null>(null);
  const start = useEffectEvent(onStart);

  useEffect(() => {
    if (isShown && isArmed) start();
  }, [isShown, isArmed]);
  useEffect(() => {
    if (!isShown || startAt === null) return;
    const { serverNow, releaseStart } = party.getState();
    const remainingMs = () => startAt - serverNow();
    if (!startsFilm || isStartMissed({ startAt }, serverNow())) {
      return systemClock.after(Math.max(0, remainingMs()) + 250, releaseStart);
    }
    return runCountdown({ clock: systemClock, remainingMs, show, onEnd: () => start() });
  }, [party, isShown, startAt, startsFilm]);
  return startAt !== null && startsFilm ? seconds : null;
}

/** State and actions of the lobby screen. `media` is null if there is nothing to show. */
export function useLobby() {
  const party = useWatchPartyStore();
  const navigation = useRootNavigation();
  const isFocused = useIsFocused();
  const settings = useSettingsStore();
  const { showDialog } = useDialog();
  const isInParty = useWatchParty((room) => room.isInParty);
  const screen = useWatchParty((room) => room.screen);
  // `roomMedia` stays set while another screen covers the lobby. Otherwise, the search would start again on return, which
  // loses the chosen source.
  const roomMedia = useWatchParty((room) => (room.screen === 'film' ? null : room.media));
  const media = useKidCheck(roomMedia) === 'allowed' ? roomMedia : null;
  const sources = useLobbySources(media);
  const isLeaving = useRef(false);
  useEffect(() => {
    if (isFocused && !isLeaving.current) party.getState().setScreen('lobby');
  }, [party, isFocused]);
  useLobbyActivity(screen === 'lobby' ? media : null);

  function handOver(): void {
    const room = party.getState();
    if (isLeaving.current || !room.media) return;
    isLeaving.current = true;
    const { selected } = sources.store.getState();
    const params = lobbyStreamsParams(room, room.media, selected);
    const ofDownload = lobbyDownloadParams(params, selected, settings.getState().settings);
    room.setScreen('film');
    if (ofDownload) navigation.replace('Player', ofDownload);
    else navigation.replace('Streams', params);
  }
  const countdown = useLobbyCountdown(media !== null && isFocused, handOver);

  function leave(): void {
    const { isHost, leaveRoom } = party.getState();
    if (!isHost) {
      leaveRoom();
      return;
    }
    showDialog(endPartyDialog(party));
  }

  useEffect(() => {
    void party.getState().loadFriends();
  }, [party]);

  const askToEnd = useEffectEvent(leave);
  useEffect(
    () =>
      navigation.addListener('beforeRemove', (event) => {
        const room = party.getState();
        if (!room.isHost || !room.isInParty || isLeaving.current || event.data.action.type === 'RESET') return;
        event.preventDefault();
        askToEnd();
      }),
    [navigation, party],
  );

  useEffect(() => {
    if (isInParty || !isFocused || isLeaving.current) return;
    isLeaving.current = true;
    if (navigation.canGoBack()) navigation.goBack();
    else navigation.replace('MainTabs');
  }, [isInParty, isFocused, navigation]);

  return { media, sources, countdown, handOver, leave };
}
