import { createContext, useContext, useState } from 'react';
import { useSettings } from '#/core/settings/SettingsProvider';
import { buildContinueWatchingList, type ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import type { EpisodeAvailabilitySummary } from '#/library/episodes/episodeAvailability';
import { useEpisodeSignals } from '#/library/episodes/useEpisodeSignals';
import { filterDismissedContinueWatching } from '#/library/history/continueWatchingDismissals';
import { useLibrary } from '#/library/LibraryProvider';
import { filterTrackerContinueWatching } from '#/library/trackers/trackerRegistry';
import { type RootNavigation, useRootNavigation } from '#/ui/navigation/routes';
import { dedupeContinueWatching, MOST_CONTINUED } from './continueFeed';
import { continueTarget, openContinueTarget } from './continueLaunch';

export interface ContinueFeed {
  entries: readonly ContinueWatchingItem[];
  /** By IMDb id: what is new in each series. */
  episodeSignals: Readonly<Record<string, EpisodeAvailabilitySummary>>;
  open(entry: ContinueWatchingItem): void;
  openMenu(entry: ContinueWatchingItem): void;
  /** Whose menu is open. */
  menuOf: ContinueWatchingItem | null;
  closeMenu(): void;
}

/** What nobody knows by an id can neither be opened nor taken off the list. */
export function openContinueEntry(navigation: RootNavigation, entry: ContinueWatchingItem, keepsEngine: boolean): void {
  if (entry.imdbId) openContinueTarget(navigation, continueTarget(entry, null, { keepsEngine }));
}

/** What the profile is in the middle of, with what can be done about it. */
export function useContinueFeed(): ContinueFeed {
  const navigation = useRootNavigation();
  const history = useLibrary((state) => state.history);
  const dismissals = useLibrary((state) => state.cwDismissals);
  const showSimklContinueWatchingOnHome = useSettings((state) => state.settings.showSimklContinueWatchingOnHome);
  const showPindleContinueWatchingOnHome = useSettings((state) => state.settings.showPindleContinueWatchingOnHome);
  const episodeSignals = useEpisodeSignals(history);
  const [menuOf, setMenuOf] = useState<ContinueWatchingItem | null>(null);

  const all = buildContinueWatchingList(history, episodeSignals);
  const wanted = filterTrackerContinueWatching(filterDismissedContinueWatching(all, history, dismissals), {
    showSimklContinueWatchingOnHome,
    showPindleContinueWatchingOnHome,
  });
  return {
    entries: dedupeContinueWatching(wanted).slice(0, MOST_CONTINUED),
    episodeSignals,
    open: (entry) => openContinueEntry(navigation, entry, true),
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
