import { createContext, useContext, useState } from 'react';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useDownloadsStore } from '#/downloads/DownloadProvider';
import {
  buildContinueWatchingList,
  type ContinueWatchingItem,
  filterTrackerContinueWatching,
  MAX_CONTINUE_WATCHING,
} from '#/library/continue/continueWatchingList';
import type { EpisodeAvailabilitySummary } from '#/library/episodes/episodeAvailability';
import { useEpisodeSignals } from '#/library/episodes/useEpisodeSignals';
import { useLibrary } from '#/library/LibraryProvider';
import { useWithTitles } from '#/library/titles/titleMetaCache';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import { useRootNavigation } from '#/ui/navigation/routes';
import { useAllowedTitles } from '../../useAllowedTitles';
import { continueTarget, downloadKeyOf, openContinueTarget } from './continueLaunch';

export interface ContinueFeed {
  entries: readonly ContinueWatchingItem[];
  /** New episodes, by the series' IMDb id. */
  episodeSignals: Readonly<Record<string, EpisodeAvailabilitySummary>>;
  open(entry: ContinueWatchingItem): void;
  openMenu(entry: ContinueWatchingItem): void;
  menuOf: ContinueWatchingItem | null;
  closeMenu(): void;
}

/** Resumes an entry, from its download if there is one. Entries without an IMDb id can't be opened. */
export function useOpenContinueEntry(keepsEngine: boolean): (entry: ContinueWatchingItem) => Promise<void> {
  const navigation = useRootNavigation();
  const downloads = useDownloadsStore();
  return async (entry) => {
    if (!entry.imdbId) return;
    const download = await downloads.getState().getExistingDownload(downloadKeyOf(entry));
    if (navigation.isFocused()) openContinueTarget(navigation, continueTarget(entry, download, { keepsEngine }));
  };
}

/** The profile's titles in progress, with their actions. */
export function useContinueFeed(): ContinueFeed {
  const open = useOpenContinueEntry(true);
  const history = useHistoryOfAllTitles();
  const dismissals = useLibrary((state) => state.cwDismissals);
  const library = useLibrary((state) => state.library);
  const showSimklContinueWatchingOnHome = useSettings((state) => state.settings.showSimklContinueWatchingOnHome);
  const showPindleContinueWatchingOnHome = useSettings((state) => state.settings.showPindleContinueWatchingOnHome);
  const wanted = { showSimklContinueWatchingOnHome, showPindleContinueWatchingOnHome };
  const episodeSignals = useEpisodeSignals(history, undefined, filterTrackerContinueWatching(history, wanted));
  const [menuOf, setMenuOf] = useState<ContinueWatchingItem | null>(null);

  const list = buildContinueWatchingList(history, episodeSignals, dismissals, library);
  const allowed = useAllowedTitles(filterTrackerContinueWatching(list, wanted));
  const entries = useWithTitles(allowed.slice(0, MAX_CONTINUE_WATCHING));
  return {
    entries,
    episodeSignals,
    open,
    openMenu: (entry) => entry.imdbId && setMenuOf(entry),
    menuOf,
    closeMenu: () => setMenuOf(null),
  };
}

const FeedContext = createContext<ContinueFeed | null>(null);

/** Passes the feed to its row, so that saving a position doesn't re-render the whole list. */
export const ContinueFeedProvider = FeedContext;

export function useSharedContinueFeed(): ContinueFeed {
  const feed = useContext(FeedContext);
  if (!feed) throw new Error('The continue-watching row must stand on Home');
  return feed;
}
