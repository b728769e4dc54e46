import { trackParams } from '#/ui/navigation/trackParams';
import type { Playback } from '../playback';

/**
 * The sound and subtitles that are on now. A downloaded subtitle was made for one episode, so its language is handed on,
 * as with a track of the file; an offset was set for one file alone.
 */
export function tracksForNextEpisode({ savedChoices, store }: Pick<Playback, 'savedChoices' | 'store'>) {
  const { subtitleId, audioTrackId } = savedChoices();
  const { onlineSubtitles, activeOnlineSubIdx } = store.getState();
  const online = subtitleId && activeOnlineSubIdx !== null ? onlineSubtitles[activeOnlineSubIdx] : undefined;
  return trackParams({ subtitleId: online ? `addon:${online.languageCode}` : subtitleId, audioTrackId });
}
