import { trackParams } from '#/ui/navigation/trackParams';
import type { Playback } from '../playback';

/**
 * Route parameters for the chosen audio and subtitles. A downloaded subtitle fits only one episode, so its language is
 * kept instead. An offset fits only one file, so it is dropped.
 */
export function tracksForNextEpisode({ savedChoices, store }: Pick<Playback, 'savedChoices' | 'store'>) {
  const { subtitleId, audioTrackId } = savedChoices();
  const fileId = /^addon:(.*:.*)/.exec(subtitleId ?? '')?.[1];
  const file = store.getState().onlineSubtitles.find(({ id }) => id === fileId);
  const ofFile = file && `addon:${file.languageCode}`;
  return trackParams({ subtitleId: fileId ? ofFile : subtitleId, audioTrackId });
}
