import { t } from '#/i18n/messages';
import type { useLibraryStore } from '#/library/LibraryProvider';
import { showSystemToast } from '#/platform/toast';
import type { ShownTitle } from '../title/titleLaunch';
import { type EpisodeMarks, markRequests } from './episodeMarks';

export function markEpisodes(
  library: ReturnType<typeof useLibraryStore>,
  title: ShownTitle,
  marks: EpisodeMarks,
  mark: 'markEpisodes' | 'markSeries' = 'markEpisodes',
): void {
  for (const request of markRequests(marks, title.episodes, title.meta, title.historyTitle)) {
    library
      .getState()
      [mark](request)
      .catch(() => showSystemToast(t('Could not update. Try again.')));
  }
}
