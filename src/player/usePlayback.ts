import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import type { AddonStream } from '#/addons/addonTypes';
import { useStableCallback } from '#/cards/useStableCallback';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { savedAudioChoice } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { stopActiveServerPlay } from '#/mediaservers/play/serverPlay';
import { useMediaServerReporting } from '#/mediaservers/play/useMediaServerReporting';
import { useWatchParty, useWatchPartyStore } from '#/party/WatchPartyProvider';
import { watchPartyService } from '#/party/watchPartyService';
import { createListeners } from '#/platform/subscription';
import { isRunning } from '#/playback/engine/engineTransitions';
import type { PlayerCommand } from '#/playback/engineTypes';
import { resetSourceFailures } from '#/playback/failures/sourceFailureDiagnosis';
import { cachedHeadersForUrl } from '#/playback/linkCache';
import { isFinishedPosition, type SkipSegments } from '#/playback/segments/skipSegments';
import { buildPlayerSession, resolvePlayerSession } from '#/playback/session/playerSession';
import { usePlayerEngine } from '#/playback/usePlayerEngine';
import { rememberBingeGroup } from '#/sources/bingeGroups';
import { p2pService } from '#/sources/p2p/p2pService';
import { buildSourceTags } from '#/sources/partySource';
import { getParsedStreamInfo } from '#/sources/ranking/parsedStreamInfo';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { AlertCircle } from '#/ui/icons/icons';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import { sourceInfo } from './failures/failureRoutes';
import { playsWithParty, showsOnlyClip } from './party/partyRole';
import { type Playback, positionForNextSource, positionInFile } from './playback';
import { type CurrentSource, sourceOfConversion, sourceOfRoute, sourceOfStream } from './playerSource';
import { useSkipSegments } from './prompts/useSkipSegments';
import { useServerConversions } from './server/useServerConversions';
import type { PlayerIdentity } from './usePlayerIdentity';

/** Keeps the current source, and runs the engine with it. */
export function usePlayback(route: PlayerRouteParams, identity: PlayerIdentity) {
  const { contentId, season, episode } = identity;
  const settings = useSettings((state) => state.settings);
  const profileId = useProfiles((state) => state.activeProfile?.id);
  const party = useWatchPartyStore();
  const inParty = useWatchParty(playsWithParty);
  const { showDialog } = useDialog();

  const library = useLibraryStore();
  const [lastTime] = useState(() => library.getState().getProgress(identity.trackingId ?? '', season, episode));
  // One state value, so that source and session always match.
  const withSession = (source: CurrentSource) => ({
    source,
    session: buildPlayerSession(source, settings, route.title),
  });
  const [{ source, session }, setPlaying] = useState(() => {
    const cachedHeaders = () => cachedHeadersForUrl(profileId, contentId, season, episode, route.uri);
    const title = { imdbId: identity.trackingId ?? '', season, episode };
    const lastAudio = savedAudioChoice(library.getState().history, title);
    return withSession(sourceOfRoute(route, cachedHeaders, lastTime, lastAudio));
  });
  const creditsSegmentsRef = useRef<SkipSegments>([]);

  useEffect(resetSourceFailures, []);
  useEffect(() => () => p2pService.releaseP2pUrl(source.uri), [source.uri]);

  const engine = usePlayerEngine({
    session,
    settings,
    imdbId: identity.trackingId,
    catalogId: contentId,
    videoId: route.episodeId,
    animeRef: route.anime,
    type: route.type,
    season,
    episode,
    title: identity.historyTitle,
    episodeTitle: identity.episodeTitle,
    poster: route.poster,
    backdrop: route.backdrop,
    catalogRuntime: identity.catalogRuntime,
    lastTime,
    initialSubtitleId: source.tracks.subtitleId,
    initialSubtitleOffset: source.tracks.subtitleOffset,
    initialAudioTrackId: source.tracks.audioTrackId,
    sourcePick: route.sourcePick,
    failedSources: route.failedSources,
    cachedLinkUrl: route.fromLinkCache ? route.uri : undefined,
    lockedResume: Boolean(route.recoverWithSourceHints && (route.torrentInfoHash || route.torrentTitle)),
    resumeTime: source.resumeTime,
    torrentTitle: source.releaseTitle,
    fileSizeBytes: source.sizeBytes,
    streamHints: source.streamHints,
    sourceSwitchSave: source.isSwitch,
    mediaServer: source.mediaServer,
    creditsSegmentsRef,
    reopenTorrent: p2pService.reopenP2pUrl,
    sourceInfo: sourceInfo(route, source, { autoSwitch: settings.autoSwitchSource, inParty }),
  });

  // While resuming, this is the resume position. Reporting 0 would reset the one on the media server.
  const position = () => positionInFile(engine, source.resumeTime);
  const { noteSeek } = useMediaServerReporting(source.mediaServer, {
    position,
    paused: () => !isRunning(engine.store.getState()),
    finished() {
      // Unlike `progressAt`, accepts files much shorter than the title, since the server marks its own item.
      const { duration, endCountsFrom } = engine.store.getState();
      return position() >= endCountsFrom && isFinishedPosition(position(), duration, creditsSegmentsRef.current);
    },
  });
  const server = useServerConversions(source.mediaServer, engine, position, (conversion) => {
    engine.saveProgressFinal();
    replaceSource(sourceOfConversion(source, conversion, position(), engine.savedChoices()));
  });
  const [seeks] = useState(() => createListeners<[{ exact?: boolean }]>('Player'));
  const sendCommand = useStableCallback((command: PlayerCommand) => {
    if (command.type === 'seek') {
      noteSeek();
      seeks.emit(command);
    }
    engine.send(command);
  });
  const [playback] = useState<Playback>(() => ({ ...engine, sendCommand, onSeek: seeks.add }));

  const segments = useSkipSegments(playback, route.type, identity, source.mediaServer);
  useLayoutEffect(() => {
    creditsSegmentsRef.current = segments;
  }, [segments]);

  function replaceSource(next: CurrentSource): void {
    const room = party.getState();
    // The room waits until the host's new source plays. Otherwise, the guests would play on, and then jump back.
    if (playsWithParty(room) && room.isHost && !watchPartyService.isGated()) watchPartyService.emitStall(true);
    setPlaying(withSession(next));
  }

  /** Continues with another stream of the same title, at the same position. */
  function switchSource(stream: AddonStream): void {
    const resolved = resolvePlayerSession(stream, settings);
    if (!resolved) {
      showDialog({
        title: t('Not supported'),
        message: t('This stream has no direct HTTP video URL for the built-in players.'),
        icon: AlertCircle,
      });
      return;
    }
    engine.saveProgressFinal();
    // Must run before the source changes, since it reports the position.
    if (source.mediaServer) void stopActiveServerPlay();
    if (route.type === 'series') rememberBingeGroup(contentId, stream.behaviorHints?.bingeGroup);
    const room = party.getState();
    // After a placeholder clip, the film continues at the room's position. Otherwise, a paused room would jump to the
    // position in the clip.
    const isClipInParty = playsWithParty(room) && showsOnlyClip(engine.store.getState(), room);
    const next = sourceOfStream(
      stream,
      resolved,
      (isClipInParty && room.getFilmPosition()) || positionForNextSource(engine, source.resumeTime),
      engine.savedChoices(),
    );
    replaceSource(next);
    if (playsWithParty(room) && room.isHost) {
      const tags = buildSourceTags(getParsedStreamInfo(stream));
      room.emitSourceUpdate({
        infoHash: next.infoHash ?? null,
        fileIdx: next.fileIdx ?? null,
        tags,
        durationSec: null,
      });
    }
  }

  return { engine, playback, source, segments, switchSource, server };
}
