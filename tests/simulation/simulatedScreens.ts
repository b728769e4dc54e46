import { buildContinueWatchingList, episodeToOpen } from '#/library/continue/continueWatchingList';
import type { CwDismissal } from '#/library/history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { historyOfAllTitles } from '#/library/history/historyLimit';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { withMarkedFilms } from '#/library/history/markedFilms';
import { isWatchedRow } from '#/library/history/watchedRule';
import type { LibraryItem } from '#/library/items/libraryItem';
import type { ProfileLists } from '#/library/store/libraryLists';
import type { SimulatedAccount } from './simulatedAccount';

export const FILMS = ['tt1', 'tt2', 'tt3', 'tt4'];
export const SERIES = ['tt5', 'tt6'];

/** Every series has another episode that is out, but unwatched. */
const nextEpisode = { season: 2, episode: 1, releaseDate: new Date(0) };
const SUMMARIES = Object.fromEntries([...SERIES, 'tt7'].map((id) => [id, { nextEpisode }])) as never;

/** A profile's data on the account, in the format of a device. */
export const listsOfAccount = (
  { history, library, dismissals }: Pick<SimulatedAccount, 'history' | 'library' | 'dismissals'>,
  profileId: string,
): ProfileLists => ({
  history: history.list(profileId) as HistoryItem[],
  library: library.list(profileId) as LibraryItem[],
  cwDismissals: dismissals.list(profileId) as CwDismissal[],
  watchedIndex: [],
  lastSeen: [],
});

/** "Continue Watching" as shown on Home and in the Library: the episode that each entry opens, and its position. */
export function continueWatching(lists: ProfileLists): string[] {
  const history = withMarkedFilms(historyOfAllTitles(lists), lists.library);
  return buildContinueWatchingList(history, SUMMARIES, lists.cwDismissals, lists.library)
    .map((entry) => {
      const key = historyItemKey({ imdbId: entry.imdbId, ...episodeToOpen(entry) });
      return entry.isNextUp ? key : `${key} at ${Math.round(entry.currentTime ?? 0)}`;
    })
    .sort();
}

/** The positions from which the films' pages resume. */
export const filmResumeSeconds = ({ history, library }: ProfileLists): (number | undefined)[] =>
  FILMS.map((id) => resumeSecondsFor(withMarkedFilms(history, library).find((row) => row.imdbId === id)));

/** All data that determines a title's entry in "continue watching". */
export const titleSnapshot = ({ history, library, cwDismissals }: ProfileLists, imdbId: string): string =>
  JSON.stringify([
    library
      .filter((row) => row.imdbId === imdbId)
      .map(({ isInLibrary, watched = false, watchedAt }) => [isInLibrary !== false, watched, watched && watchedAt]),
    history
      .filter((row) => row.imdbId === imdbId)
      .map(({ placeBefore, ...row }) =>
        [historyItemKey(row), row.watchedAt, row.currentTime, isWatchedRow(row), placeBefore?.watchedAt].join(' '),
      )
      .sort(),
    cwDismissals
      .filter((row) => row.imdbId === imdbId)
      .map(({ dismissedAt, isRemoval }) => `${dismissedAt} ${isRemoval}`)
      .sort(),
  ]);
