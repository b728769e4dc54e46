import { releaseTitleOf } from '#/addons/streams/sourceIdentity';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { omitNullish } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { savedAudioChoice } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { resolvePlayerSession } from '#/playback/session/playerSession';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { TriangleAlert } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { loadLastVersion, stopActiveServerPlay, withSavedAudio } from '../../play/serverPlay';
import { streamOptionsOfItem } from '../../play/serverSources';
import type { ServerStreamOption } from '../../play/streamOptions';
import { newerPositionSeconds, type ServerItem } from '../../rules/serverItems';
import { MS_TEXT, playbackErrorMessage } from '../../rules/serverTexts';

/** Title data for the player. Without `imdbId`, nothing is saved to the history. */
interface ServerPlayTitle {
  imdbId?: string;
  type: 'movie' | 'series';
  title: string;
  season?: number;
  episode?: number;
  episodeTitle?: string;
  poster?: string;
}

/** The server of an item that is being opened. `isCurrent` is false once the user has left or opened another item. */
export interface OpenAttempt {
  client: MediaServerClient;
  entry: MediaServerEntry;
  isCurrent(): boolean;
}

type ChooseVersion = (options: ServerStreamOption[], play: (option: ServerStreamOption) => void) => void;

/** Returns a function that plays a server's item from its latest resume position. */
export function useServerPlay(chooseVersion: ChooseVersion) {
  const navigation = useRootNavigation();
  const settings = useSettingsStore();
  const library = useLibraryStore();
  const { showDialog } = useDialog();

  function playStream(option: ServerStreamOption, title: ServerPlayTitle, resumeSec: number) {
    const session = resolvePlayerSession(option, settings.getState().settings);
    if (!session) {
      reportMediaServerFailure('playback', 'UNSUPPORTED', 'step=open');
      return showDialog({
        title: t('Cannot play this file'),
        message: t('Kinzo cannot play this file directly.'),
        icon: TriangleAlert,
      });
    }
    const { url: uri, headers, responseHeaders, videoType } = session.primary;
    const { imdbId, season, episode } = title;
    const isEpisode = imdbId && season !== undefined && episode !== undefined;
    navigation.navigate('Player', {
      uri,
      headers,
      responseHeaders,
      videoType,
      preferredEngine: session.preferredEngine,
      ...omitNullish({
        ...title,
        id: imdbId,
        episodeId: isEpisode ? `${imdbId}:${season}:${episode}` : undefined,
        resumeTime: resumeSec > 0 ? resumeSec : undefined,
        untracked: imdbId ? undefined : true,
        // Saved to the history, so that the title continues from this server.
        torrentTitle: releaseTitleOf(option),
      }),
      mediaServer: option.mediaServer,
    });
  }

  return async function playItem({ client, entry, isCurrent }: OpenAttempt, item: ServerItem, title: ServerPlayTitle) {
    const fail = (error: unknown, errorCode?: string | null) => {
      reportMediaServerFailure('playback', error, 'step=playback_info');
      // An error code shows that the server has responded, so it isn't offline.
      const words = errorCode
        ? { title: t('Cannot play this file'), message: playbackErrorMessage(errorCode) }
        : { title: MS_TEXT.offline, message: MS_TEXT.playerNoAnswer };
      if (isCurrent()) showDialog({ ...words, icon: TriangleAlert });
    };
    const { audioLanguage } = settings.getState().settings;
    const [result, lastVersion] = await Promise.all([
      streamOptionsOfItem(client, entry, item.Id, audioLanguage).catch(fail),
      // `item` may be outdated, since the user may have continued it on another device.
      loadLastVersion({ entryId: entry.id, itemId: item.Id }),
    ]);
    if (!result || !isCurrent()) return;
    const { options, errorCode } = result;
    const { imdbId, season, episode } = title;
    const { history, getProgress } = library.getState();
    const local = imdbId ? getProgress(imdbId, season, episode) : undefined;
    const resumeSec = newerPositionSeconds((lastVersion ?? item).UserData, local);
    const play = async (offered: ServerStreamOption) => {
      const option = await withSavedAudio(offered, imdbId && savedAudioChoice(history, { imdbId, season, episode }));
      if (isCurrent()) await stopActiveServerPlay();
      if (isCurrent()) playStream(option, title, resumeSec);
    };
    if (!options[0]) fail('NO_SOURCE', errorCode);
    else if (options.length > 1) chooseVersion(options, play);
    else await play(options[0]);
  };
}
