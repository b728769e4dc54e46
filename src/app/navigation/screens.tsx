import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { whenIdle } from '#/platform/device/idle';
import type { Unsubscribe } from '#/platform/subscription';
import type { RootRoute, TabRoute } from '#/ui/navigation/routes';
import { type AppScreen, screen } from './lazyScreen';

export const rootScreens: Record<Exclude<RootRoute, 'MainTabs'>, AppScreen> = {
  Auth: screen(async () => (await import('#/account/signIn/AuthScreen')).AuthScreen),
  EmailVerification: screen(
    async () => (await import('#/account/signIn/EmailVerificationScreen')).EmailVerificationScreen,
  ),
  ProfileSelect: screen(async () => (await import('#/account/picker/ProfileSelectScreen')).ProfileSelectScreen),
  Metadata: screen(async () => (await import('#/details/title/MetadataScreen')).MetadataScreen),
  Person: screen(async () => (await import('#/details/person/PersonScreen')).PersonScreen),
  BrowseCatalog: screen(async () => (await import('#/browse/search/BrowseCatalogScreen')).BrowseCatalogScreen),
  LibraryRow: screen(async () => (await import('#/browse/library/LibraryRowScreen')).LibraryRowScreen),
  Streams: screen(async () => {
    const { StreamsScreen } = await import('#/sources/screen/StreamsScreen');
    // Preloads the player while the add-ons respond.
    void preloadScreen('Player');
    return () => <StreamsScreen party={useWatchPartyStore()} />;
  }),
  Player: screen(async () => (await import('#/player/PlayerScreen')).PlayerScreen),
  Addons: screen(async () => (await import('#/addons/screens/AddonsScreen')).AddonsScreen),
  WatchParty: screen(async () => (await import('#/party/screens/WatchPartyScreen')).WatchPartyScreen),
  WatchPartyLobby: screen(async () => (await import('#/party/lobby/WatchPartyLobbyScreen')).WatchPartyLobbyScreen),
  Friends: screen(async () => (await import('#/party/friends/FriendsScreen')).FriendsScreen),
  Recap: screen(async () => (await import('#/browse/recap/AnalyticsScreen')).AnalyticsScreen),
  SubtitleSettings: screen(
    async () => (await import('#/subtitles/style/SubtitleSettingsScreen')).SubtitleSettingsScreen,
  ),
  Licenses: screen(async () => (await import('#/settings/about/LicensesScreen')).LicensesScreen),
  Downloads: screen(async () => (await import('#/downloads/screen/DownloadsScreen')).DownloadsScreen),
  DeleteAccount: screen(async () => (await import('#/account/signIn/DeleteAccountScreen')).DeleteAccountScreen),
};

export const tabScreens: Record<TabRoute, AppScreen> = {
  Home: screen(async () => (await import('#/browse/home/HomeScreen')).HomeScreen),
  Search: screen(async () => (await import('#/browse/search/SearchScreen')).SearchScreen),
  Library: screen(async () => (await import('#/browse/library/LibraryScreen')).LibraryScreen),
  Calendar: screen(async () => (await import('#/browse/calendar/CalendarScreen')).CalendarScreen),
  Settings: screen(async () => (await import('#/settings/SettingsScreen')).SettingsScreen),
};

const PRELOAD_DELAY_MS = 1500;

/** Preloads tabs after the current screen has had time to load. */
export function preloadTabs(...tabs: TabRoute[]): Unsubscribe {
  let cancel = () => {};
  const timer = setTimeout(() => {
    cancel = whenIdle(() => {
      // A screen that fails to load shows the error when it is opened.
      for (const tab of tabs) tabScreens[tab].fetchCode?.().catch(() => {});
      import('#/platform/views/text/emojiFonts').catch(() => {});
    });
  }, PRELOAD_DELAY_MS);
  return () => {
    clearTimeout(timer);
    cancel();
  };
}

/** Loads the code of a route's first screen. Never rejects, since the screen itself shows the error. */
export async function preloadScreen(route: RootRoute): Promise<void> {
  const { fetchCode } = route === 'MainTabs' ? tabScreens.Home : rootScreens[route];
  await fetchCode?.().catch(() => {});
}
