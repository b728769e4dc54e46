import { trackParams } from '#/ui/navigation/trackParams';
import type { Playback } from '../playback';

/**
 * Route parameters for the current audio and subtitles. A downloaded subtitle fits only one episode, so its language is
 * kept instead. An offset fits only one file, so it is dropped.
 */
export function tracksForNextEpisode({ savedChoices, store }: Pick<Playback, 'savedChoices' | 'store'>) {
  const { subtitleId, audioTrackId } = savedChoices();
  const { onlineSubtitles, activeOnlineSubIdx } = store.getState();
  const online = subtitleId && activeOnlineSubIdx !== null ? onlineSubtitles[activeOnlineSubIdx] : undefined;
  return trackParams({ subtitleId: online ? `addon:${online.languageCode}` : subtitleId, audioTrackId });
}
