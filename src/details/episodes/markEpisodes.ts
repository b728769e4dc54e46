import { t } from '#/i18n/messages';
import type { useLibraryStore } from '#/library/LibraryProvider';
import { showSystemToast } from '#/platform/toast';
import type { ShownTitle } from '../title/titleLaunch';
import { type EpisodeMarks, markRequests } from './episodeMarks';

export function markEpisodes(
  library: ReturnType<typeof useLibraryStore>,
  title: ShownTitle,
  marks: EpisodeMarks,
): void {
  for (const request of markRequests(marks, title.episodes, title.meta, title.historyTitle)) {
    library
      .getState()
      .markEpisodes(request)
      .catch(() => showSystemToast(t('Could not update. Try again.')));
  }
}
