import { isoTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import type { useLibraryStore } from '#/library/LibraryProvider';
import { showSystemToast } from '#/platform/toast';
import { libraryEntryOf } from '../title/titleInfo';
import type { ShownTitle } from '../title/titleLaunch';
import { type EpisodeMarks, markRequests, seriesEpisodeMarks } from './episodeMarks';

type Library = ReturnType<typeof useLibraryStore>;

const showFailure = () => showSystemToast(t('Could not update. Try again.'));

const requestsOf = (title: ShownTitle, marks: EpisodeMarks) =>
  markRequests(marks, title.episodes, title.meta, title.historyTitle);

export function markEpisodes(library: Library, title: ShownTitle, marks: EpisodeMarks): void {
  for (const request of requestsOf(title, marks)) library.getState().markEpisodes(request).catch(showFailure);
}

export function markSeries(library: Library, title: ShownTitle, watched: boolean): void {
  const marks = seriesEpisodeMarks(title.episodes, title.progress, watched);
  const entry = libraryEntryOf(title, isoTime(Date.now()));
  if (entry) library.getState().markSeries(entry, watched, requestsOf(title, marks)).catch(showFailure);
  else markEpisodes(library, title, marks);
}
