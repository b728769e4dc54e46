import { type ComponentType, lazy } from 'react';
import { PlainScreen, PlainTab } from './PlainScreen';
import type { RootRoute, TabRoute } from './routes';

/** The code of a screen is loaded when it is first opened: `screen(async () => (await import('...')).AuthScreen)`. */
export const screen = (load: () => Promise<ComponentType>) => lazy(async () => ({ default: await load() }));

export const rootScreens: Record<Exclude<RootRoute, 'MainTabs'>, ComponentType> = {
  Auth: screen(async () => (await import('#/account/signIn/AuthScreen')).AuthScreen),
  EmailVerification: screen(
    async () => (await import('#/account/signIn/EmailVerificationScreen')).EmailVerificationScreen,
  ),
  ProfileSelect: screen(async () => (await import('#/account/picker/ProfileSelectScreen')).ProfileSelectScreen),
  Metadata: PlainScreen,
  Person: PlainScreen,
  BrowseCatalog: PlainScreen,
  LibraryRow: PlainScreen,
  Streams: PlainScreen,
  Player: PlainScreen,
  Addons: screen(async () => (await import('#/addons/screens/AddonsScreen')).AddonsScreen),
  WatchParty: PlainScreen,
  WatchPartyLobby: PlainScreen,
  Friends: PlainScreen,
  Recap: PlainScreen,
  SubtitleSettings: PlainScreen,
  Licenses: PlainScreen,
  Downloads: PlainScreen,
  DeleteAccount: screen(async () => (await import('#/account/signIn/DeleteAccountScreen')).DeleteAccountScreen),
};

export const tabScreens: Record<TabRoute, ComponentType> = {
  Home: screen(async () => (await import('#/browse/home/HomeScreen')).HomeScreen),
  Search: PlainTab,
  Library: PlainTab,
  Calendar: PlainTab,
  Settings: PlainTab,
};
