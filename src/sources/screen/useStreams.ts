import { useIsFocused } from '@react-navigation/native';
import { useEffect, useLayoutEffect, useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { backendOnline } from '#/core/requests/backendOnline';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { useDownloadsStore } from '#/downloads/DownloadProvider';
import { savedAudioChoice } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { serverResumeFor, stopActiveServerPlay, withSavedAudio } from '#/mediaservers/play/serverPlay';
import { findServerSources } from '#/mediaservers/play/serverSources';
import { onAppStateChange } from '#/platform/device/appState';
import { openLink } from '#/platform/links';
import { playVideoSiteId } from '#/playback/trailers/trailerLauncher';
import { type StreamsRouteParams, useRootNavigation } from '#/ui/navigation/routes';
import { downloadKeyOf } from '../opening/downloadFromList';
import type { P2pPick } from '../p2p/p2pPick';
import { p2pService } from '../p2p/p2pService';
import type { SourceScan } from '../search/sourceScan';
import { type TitleIdentity, titleIdentity } from '../streamsRoute';
import { useShowNotice } from '../useShowNotice';
import { createStreamsStore, type PartyScreenStore, type StreamsStore } from './streamsStore';

export function useStreams(
  params: StreamsRouteParams,
  scan: SourceScan,
  pick: P2pPick,
  party: PartyScreenStore,
): StreamsStore {
  const navigation = useRootNavigation();
  const isFocused = useIsFocused();
  const settings = useSettingsStore();
  const profiles = useProfilesStore();
  const library = useLibraryStore();
  const downloads = useDownloadsStore();
  const showNotice = useShowNotice();

  const [streams] = useState(() => {
    const historyRow = ({ imdbId, season, episode }: TitleIdentity) =>
      library.getState().getProgress(imdbId, season, episode);
    return createStreamsStore(params, {
      scan,
      settings,
      party,
      navigation,
      showNotice,
      historyRow,
      findServerSources,
      withSavedAudio(option, asked) {
        const { initialAudioTrackId } = asked;
        const { history } = library.getState();
        return withSavedAudio(option, initialAudioTrackId ?? savedAudioChoice(history, titleIdentity(asked)));
      },
      backendOnline,
      onAppStateChange,
      playVideoSiteId,
      openLink,
      p2p: p2pService,
      prepareP2p: pick.prepare,
      cancelP2p: pick.cancel,
      profileId: () => profiles.getState().activeProfile?.id,
      savedFile(title) {
        const { getDownload, getExistingDownload } = downloads.getState();
        const key = downloadKeyOf(title);
        if (getDownload(key)?.status !== 'completed') return null;
        return getExistingDownload(key).then((saved) => saved?.filePath);
      },
      stopServerPlay: stopActiveServerPlay,
      serverResumePoint: serverResumeFor,
    });
  });
  useLayoutEffect(() => streams.setRoute(params, isFocused), [streams, params, isFocused]);
  useEffect(() => streams.connect(), [streams]);
  return streams;
}
