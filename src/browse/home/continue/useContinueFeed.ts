import { createContext, useContext, useState } from 'react';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useDownloadsStore } from '#/downloads/DownloadProvider';
import {
  buildContinueWatchingList,
  type ContinueWatchingItem,
  filterTrackerContinueWatching,
  MOST_CONTINUED,
} from '#/library/continue/continueWatchingList';
import type { EpisodeAvailabilitySummary } from '#/library/episodes/episodeAvailability';
import { useEpisodeSignals } from '#/library/episodes/useEpisodeSignals';
import { useLibrary } from '#/library/LibraryProvider';
import { useNamed } from '#/library/titles/titleMetaCache';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import { useRootNavigation } from '#/ui/navigation/routes';
import { useAllowedTitles } from '../../useAudience';
import { continueTarget, downloadKeyOf, openContinueTarget } from './continueLaunch';

interface ContinueFeed {
  entries: readonly ContinueWatchingItem[];
  /** By IMDb id: what is new in each series. */
  episodeSignals: Readonly<Record<string, EpisodeAvailabilitySummary>>;
  open(entry: ContinueWatchingItem): void;
  /** For what is in progress on a media server. */
  openOnServer(entry: ContinueWatchingItem): void;
  openMenu(entry: ContinueWatchingItem): void;
  /** Whose menu is open. */
  menuOf: ContinueWatchingItem | null;
  closeMenu(): void;
}

/** Goes on with an entry, from its download when there is one. What nobody knows by an id can't be opened. */
export function useOpenContinueEntry(
  keepsEngine: boolean,
  preferServer = false,
): (entry: ContinueWatchingItem) => Promise<void> {
  const navigation = useRootNavigation();
  const downloads = useDownloadsStore();
  return async (entry) => {
    if (!entry.imdbId) return;
    const saved = await downloads.getState().getExistingDownload(downloadKeyOf(entry));
    if (navigation.isFocused())
      openContinueTarget(navigation, continueTarget(entry, saved, { keepsEngine, preferServer }));
  };
}

/** What the profile is in the middle of, with what can be done about it. */
export function useContinueFeed(): ContinueFeed {
  const open = useOpenContinueEntry(true);
  const openOnServer = useOpenContinueEntry(true, true);
  const history = useHistoryOfAllTitles();
  const dismissals = useLibrary((state) => state.cwDismissals);
  const library = useLibrary((state) => state.library);
  const showSimklContinueWatchingOnHome = useSettings((state) => state.settings.showSimklContinueWatchingOnHome);
  const showPindleContinueWatchingOnHome = useSettings((state) => state.settings.showPindleContinueWatchingOnHome);
  const episodeSignals = useEpisodeSignals(history);
  const [menuOf, setMenuOf] = useState<ContinueWatchingItem | null>(null);

  const list = buildContinueWatchingList(history, episodeSignals, dismissals, library);
  const wanted = { showSimklContinueWatchingOnHome, showPindleContinueWatchingOnHome };
  const allowed = useAllowedTitles(filterTrackerContinueWatching(list, wanted));
  const entries = useNamed(allowed.slice(0, MOST_CONTINUED));
  return {
    entries,
    episodeSignals,
    open,
    openOnServer,
    openMenu: (entry) => entry.imdbId && setMenuOf(entry),
    menuOf,
    closeMenu: () => setMenuOf(null),
  };
}

const FeedContext = createContext<ContinueFeed | null>(null);

/** Hands the feed past the list, which is not drawn again when a position is saved. */
export const ContinueFeedProvider = FeedContext;

export function useSharedContinueFeed(): ContinueFeed {
  const feed = useContext(FeedContext);
  if (!feed) throw new Error('The continue-watching row must stand on Home');
  return feed;
}
