import type { AddonVideo } from '#/addons/addonTypes';
import { releaseWithoutNames } from '#/addons/streams/sourceIdentity';
import { omitNullish } from '#/core/values/records';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { serverPlays } from '#/mediaservers/play/serverPlay';
import { titleIdentity } from '#/sources/streamsRoute';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import type { Playback } from '../playback';
import type { CurrentSource } from '../playerSource';
import type { PlayerExit } from '../usePlayerExit';
import type { PlayerIdentity } from '../usePlayerIdentity';
import { type EpisodeList, episodeSourcesParams } from './episodeList';
import { finishedHistoryRow } from './finishedHistoryRow';
import { tracksForNextEpisode } from './tracksForNextEpisode';

interface EpisodeSwitchInputs {
  route: PlayerRouteParams;
  identity: PlayerIdentity;
  episodes: EpisodeList;
  source: CurrentSource;
  playback: Playback;
  exit: PlayerExit;
}

/** The two ways to another episode. Both open a new sources screen. */
export function useEpisodeSwitch({ route, identity, episodes, source, playback, exit }: EpisodeSwitchInputs) {
  const library = useLibraryStore();

  function saveAsFinished(): void {
    const { duration, isClip, error } = playback.store.getState();
    const hasError = error !== null;
    const finished = finishedHistoryRow({ route, identity, episodes, duration, isClip, hasError, now: Date.now() });
    playback.saveProgressFinal(finished);
    // The server would otherwise keep an episode in progress whose last minutes were skipped.
    if (finished && source.mediaServer) serverPlays.finished.add(source.mediaServer);
  }

  /** Keeps the current audio and subtitles. */
  const sourcesOf = (video: AddonVideo): StreamsRouteParams => ({
    ...episodeSourcesParams(video, episodes, route),
    ...tracksForNextEpisode(playback),
  });

  return {
    /** For an episode that is over: starts the next one from the beginning, with a similar source. */
    advance(video: AddonVideo): void {
      saveAsFinished();
      const names = [route.title, identity.episodeTitle];
      exit.switchEpisode({
        ...sourcesOf(video),
        launch: {
          kind: 'nextEpisode',
          ...omitNullish({ previousRelease: releaseWithoutNames(source.releaseTitle, names) }),
        },
        ...(source.mediaServer && { preferServer: source.mediaServer.entryId }),
      });
    },
    /** For an episode chosen by the viewer: resumes it at its saved position. */
    pick(video: AddonVideo): void {
      const sources = sourcesOf(video);
      const { imdbId, season, episode } = titleIdentity(sources);
      const resumeTime = resumeSecondsFor(library.getState().getProgress(imdbId, season, episode));
      exit.switchEpisode({ ...sources, ...omitNullish({ resumeTime }) });
    },
  };
}
