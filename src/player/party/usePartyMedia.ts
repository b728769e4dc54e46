import { useEffect, useEffectEvent, useState } from 'react';
import { releaseWithoutNames } from '#/addons/streams/sourceIdentity';
import { omitNullish } from '#/core/values/records';
import { partyRoomKey, partyStreamsParams } from '#/library/episodes/partyEpisodes';
import { armingOf } from '#/party/rules/startGate';
import { useWatchParty, useWatchPartyStore } from '#/party/WatchPartyProvider';
import { useEngineState } from '#/playback/usePlayerEngine';
import { buildSourceTags } from '#/sources/partySource';
import { getParsedStreamInfo } from '#/sources/ranking/parsedStreamInfo';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import { tracksForNextEpisode } from '../episodes/tracksForNextEpisode';
import { isAtEndOfFilm } from '../filmEnd';
import type { Playback } from '../playback';
import type { CurrentSource } from '../playerSource';
import type { PlayerExit } from '../usePlayerExit';
import type { PlayerIdentity } from '../usePlayerIdentity';
import { playsWithParty, showsOnlyClip } from './partyRole';
import type { PartyTitle } from './partyTitle';

interface PartyMediaInputs {
  route: PlayerRouteParams;
  identity: PlayerIdentity;
  partyTitle: PartyTitle | null;
  source: CurrentSource;
  playback: Playback;
  exit: PlayerExit;
}

/**
 * Keeps the player on the room's title. The host announces a new one, guests follow it, and all return to the lobby
 * when a film ends. Returns the current source's duration, 0 while unknown.
 */
export function usePartyMedia({ route, identity, partyTitle, source, playback, exit }: PartyMediaInputs): number {
  const party = useWatchPartyStore();
  const isPartyPlayer = useWatchParty(playsWithParty);
  const isHost = useWatchParty((room) => room.isHost) && isPartyPlayer;
  const roomKey = useWatchParty(({ media }) => media && partyRoomKey(media));
  const duration = useEngineState(playback, (state) => (isPartyPlayer && state.loaded ? state.duration : 0));
  const isAtItsPosition = useEngineState(playback, (state) => isPartyPlayer && state.loaded && !state.resuming);
  const hasEnded = useEngineState(
    playback,
    (state) =>
      isPartyPlayer && route.type === 'movie' && isAtEndOfFilm(state) && !showsOnlyClip(state, party.getState()),
  );

  // After a change of source, ignores the previous source's duration, which the engine still reports briefly.
  const [measuredUri, setMeasuredUri] = useState(source.uri);
  if (duration === 0 && measuredUri !== source.uri) setMeasuredUri(source.uri);
  const ownDuration = measuredUri === source.uri ? duration : 0;

  const playing = partyTitle?.title;
  const ownKey = partyTitle?.roomKey;

  const announce = useEffectEvent(() => {
    if (!playing) return;
    const media = { ...playing, type: route.type ?? 'movie', title: identity.historyTitle ?? '', poster: route.poster };
    const tags = buildSourceTags(getParsedStreamInfo({ name: source.releaseTitle ?? '' }));
    const info = { infoHash: source.infoHash, fileIdx: source.fileIdx, tags, durationSec: duration };
    party.getState().emitMediaChange(media, playback.getPosition(), info);
  });
  useEffect(() => {
    if (isHost && isAtItsPosition && roomKey && roomKey !== ownKey) announce();
  }, [isHost, isAtItsPosition, roomKey, ownKey]);

  useEffect(() => {
    const room = party.getState();
    if (isHost && ownDuration > 0 && !showsOnlyClip(playback.store.getState(), room))
      room.emitHostDuration(ownDuration);
  }, [party, playback.store, isHost, ownDuration]);

  // Follows the room's state, not its events, so that a change during a lost connection isn't missed.
  const [followedKey, setFollowedKey] = useState(roomKey);
  if (!isPartyPlayer && followedKey !== roomKey) setFollowedKey(roomKey);
  const follow = useEffectEvent(() => {
    const { media, hostSource, matchKey } = party.getState();
    if (!media?.imdbId || roomKey === ownKey) return;
    const token = hostSource?.matchToken;
    const isSameSeries = media.imdbId === playing?.imdbId;
    const names = [route.title, identity.episodeTitle];
    exit.followParty({
      ...partyStreamsParams(media),
      ...omitNullish({ poster: media.poster, partyMatchToken: token, partyMatchKey: token ? matchKey : null }),
      ...(isSameSeries && tracksForNextEpisode(playback)),
      title: media.title,
      // The room is waiting, so a guest without the host's file gets the best source without having to choose.
      launch: {
        kind: 'best',
        ...(isSameSeries && omitNullish({ previousRelease: releaseWithoutNames(source.releaseTitle, names) })),
      },
    });
  });
  useEffect(() => {
    if (isPartyPlayer && !isHost && roomKey !== followedKey) follow();
  }, [isPartyPlayer, isHost, roomKey, followedKey]);

  // Returns to the lobby only when no start is pending, since the lobby would otherwise reopen the player at once.
  const isWaiting = useWatchParty((room) => room.gate.kind === 'arming');
  const returnToLobby = useEffectEvent(exit.backToLobby);
  useEffect(() => {
    if (hasEnded && !isWaiting) returnToLobby();
  }, [hasEnded, isWaiting]);

  // When the host starts again, a guest whose film has failed returns to the lobby, which then joins that start.
  const nextStart = useWatchParty((room) => (room.isHost ? null : (armingOf(room.gate)?.armUntil ?? null)));
  const tryAgain = useEffectEvent(() => {
    if (isPartyPlayer && playback.store.getState().error) exit.backToLobby();
  });
  useEffect(() => {
    if (nextStart !== null) tryAgain();
  }, [nextStart]);

  return ownDuration;
}
