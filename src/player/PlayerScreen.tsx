import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useStore } from 'zustand';
import { useKidContentGuard } from '#/addons/titles/useKidContentGuard';
import { getBackgroundUrl, getLogoUrl } from '#/cards/artwork/imageAddresses';
import { useDownloads } from '#/downloads/DownloadProvider';
import { useServerThumbnails } from '#/mediaservers/thumbnails/useServerThumbnails';
import { useWatchParty } from '#/party/WatchPartyProvider';
import { isFileUrl } from '#/playback/engine/engineTransitions';
import { playerEpisodeLine } from '#/playback/episodeLine';
import { useEngineState } from '#/playback/usePlayerEngine';
import { EngineView } from '#/playback/view/EngineView';
import { downloadKeyOf } from '#/sources/opening/downloadFromList';
import { useRouteParams } from '#/ui/navigation/routes';
import { ControlsScrim, PlayerControls } from './controls/PlayerControls';
import { TapSurface } from './controls/TapSurface';
import { useControls } from './controls/useControls';
import { EpisodePickerModal } from './episodes/EpisodePickerModal';
import { episodeSourcesParams } from './episodes/episodeList';
import { useEpisodeList } from './episodes/useEpisodeList';
import { useEpisodeSwitch } from './episodes/useEpisodeSwitch';
import { PlayerFailure } from './failures/PlayerFailure';
import { isVideoCovered, LoadingCover } from './loading/LoadingCover';
import { PlayerNotices } from './notices/PlayerNotices';
import { PlayerSourcePanel } from './panels/PlayerSourcePanel';
import { SpeedPanel } from './panels/SpeedPanel';
import { PartyOverlays } from './party/PartyOverlays';
import { playsWithParty } from './party/partyRole';
import { partyTitleOf } from './party/partyTitle';
import { GateScrim } from './party/StartGateViews';
import { usePartyMedia } from './party/usePartyMedia';
import { usePartySync } from './party/usePartySync';
import { playingTitle } from './playerRoute';
import { PlayerPrompts } from './prompts/PlayerPrompts';
import { usePrompts } from './prompts/usePrompts';
import { PlayerSubtitles } from './tracks/PlayerSubtitles';
import { usePlayback } from './usePlayback';
import { usePlayerExit } from './usePlayerExit';
import { usePlayerIdentity } from './usePlayerIdentity';
import { usePresence } from './usePresence';

/**
 * The video and its overlays, from back to front. Only the components that show the position select it, so that the
 * others don't re-render.
 */
export function PlayerScreen() {
  const [route] = useState(useRouteParams<'Player'>());
  const identity = usePlayerIdentity(route);
  // A kid's profile lists only downloads for kids. Its history may still lead to other files, which are blocked here.
  const isHiddenFile = useDownloads(
    ({ downloads }) => isFileUrl(route.uri) && !downloads.some(({ filePath }) => filePath === route.uri),
  );
  useKidContentGuard(identity.contentId ?? '', route.type ?? '', isHiddenFile);
  const { engine, playback, source, segments, switchSource, server } = usePlayback(route, identity);
  usePresence(route, identity, playback);
  const exit = usePlayerExit(playback, route.fromAutoResume === true);
  const { controls, transport, gestures } = useControls(playback);
  const serverThumbAt = useServerThumbnails(source.mediaServer);
  const panel = useStore(controls, (state) => state.panel);
  const episodes = useEpisodeList(route, identity);
  const { advance, pick } = useEpisodeSwitch({ route, identity, episodes, source, playback, exit });
  const { prompts, autoNext, choosesSource } = usePrompts({
    playback,
    catalogRuntime: identity.catalogRuntime,
    segments,
    episodes,
    source,
    isPanelOpen: panel !== null,
    onSeek: transport.skipTo,
    onAdvance: advance,
    onEnd: exit.closePlayer,
  });

  const partyTitle = partyTitleOf(identity, route);
  const sync = usePartySync(playback, transport, route, partyTitle);
  const duration = usePartyMedia({ route, identity, partyTitle, source, playback, exit });
  const isArming = useWatchParty((party) => playsWithParty(party) && party.gate.kind === 'arming');
  const isCountingDown = useStore(sync, (view) => view.countdown !== null);
  const isGated = isArming || isCountingDown;
  const hidesControls = useEngineState(playback, isVideoCovered) && !isGated;

  const isInParty = useWatchParty(playsWithParty);
  const areControlsHidden = useStore(controls, (state) => state.visibility === 'hidden');
  const closePanel = useStore(controls, (state) => state.closePanel);
  const rate = useEngineState(playback, (state) => state.playbackRate);
  const offline = useEngineState(playback, (state) => state.offline);
  const art = { id: identity.contentId, poster: route.poster, backdrop: route.backdrop, logo: route.logo };
  const background = getBackgroundUrl(art);

  return (
    <View style={styles.screen}>
      {/* Not after a failed conversion, which the server would start again for a player that loads on. */}
      {!server.serverMessage && <EngineView engine={engine} sparseProgress={areControlsHidden && !isInParty} />}
      {isGated && <GateScrim />}
      <ControlsScrim controls={controls} />
      <TapSurface gestures={gestures} controls={controls} />
      <PlayerSubtitles
        playback={playback}
        controls={controls}
        server={source.mediaServer}
        onServerTracks={server.switchServerTracks}
      />
      {/* Before the controls in the tab order, since prompts are visible for only a few seconds. */}
      {!hidesControls && (
        <PlayerPrompts
          playback={playback}
          controls={controls}
          prompts={prompts}
          segments={segments}
          autoNext={autoNext}
          choosesSource={choosesSource}
          downloadKeyFor={(next) => downloadKeyOf(episodeSourcesParams(next, episodes, route))}
          onSeek={transport.skipTo}
        />
      )}
      {!hidesControls && (
        <PlayerControls
          playback={playback}
          controls={controls}
          transport={transport}
          title={route.title}
          episodeLine={
            playerEpisodeLine(identity.season, identity.episode, route.episodeTitle ?? episodes.current?.title) ??
            route.episodeTitle ??
            null
          }
          segments={segments}
          serverThumbAt={serverThumbAt}
          hasEpisodes={episodes.videos.length > 0}
          onClose={exit.requestClose}
        />
      )}
      {!isGated && (
        <LoadingCover
          playback={playback}
          title={playingTitle(route)}
          imageUri={background}
          logoUri={getLogoUrl(art)}
          onChangeSource={() => controls.getState().openPanel('sources')}
          onClose={exit.requestClose}
        />
      )}
      <PlayerFailure
        playback={playback}
        route={route}
        source={source}
        serverMessage={server.serverMessage}
        exit={exit}
      />
      <PlayerNotices playback={playback} controls={controls} />
      <PartyOverlays
        playback={playback}
        controls={controls}
        sync={sync}
        sourceUri={source.uri}
        duration={duration}
        logoUri={getLogoUrl(art)}
        backToHome={exit.backToHome}
      />
      <SpeedPanel
        visible={panel === 'speed'}
        rate={rate}
        onSelect={(rate) => playback.sendCommand({ type: 'setPlaybackRate', rate })}
        onClose={closePanel}
      />
      <PlayerSourcePanel
        visible={panel === 'sources'}
        offline={offline}
        route={route}
        current={source}
        isStalled={() => {
          const { buffering, error } = playback.store.getState();
          return buffering || error !== null;
        }}
        onSelectSource={switchSource}
        onPlayElsewhere={() => playback.sendCommand({ type: 'pause' })}
        onClose={closePanel}
      />
      <EpisodePickerModal
        visible={panel === 'episodes'}
        episodes={episodes}
        playing={identity}
        frostUri={background}
        onSelectEpisode={pick}
        onClose={closePanel}
      />
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1, backgroundColor: '#000', overflow: 'hidden' } });
