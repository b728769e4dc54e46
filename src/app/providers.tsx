import { type ComponentType, createElement, type ReactNode } from 'react';
import { ProfileProvider, useProfiles } from '#/account/ProfileProvider';
import { ParentalPinProvider } from '#/account/pin/ParentalPinProvider';
import { AddonProvider } from '#/addons/AddonProvider';
import { AuthProvider } from '#/core/session/AuthProvider';
import { SettingsProvider } from '#/core/settings/SettingsProvider';
import { DownloadProvider } from '#/downloads/DownloadProvider';
import { LibraryProvider } from '#/library/LibraryProvider';
import { PindleProvider, SimklProvider } from '#/library/trackers/TrackerProviders';
import { WatchPartyProvider } from '#/party/WatchPartyProvider';
import { DialogProvider } from '#/ui/dialogs/DialogProvider';
import { ThemeProvider } from '#/ui/theme/ThemeProvider';

type Provider = ComponentType<{ children: ReactNode }>;

function ActiveProfileSettings({ children }: { children: ReactNode }) {
  const profileId = useProfiles((state) => state.activeProfile?.id ?? null);
  return <SettingsProvider profileId={profileId}>{children}</SettingsProvider>;
}

/** App-wide providers, outermost first. Each may use those before it. */
const providers: readonly Provider[] = [
  ThemeProvider,
  DialogProvider,
  AuthProvider,
  ProfileProvider,
  ParentalPinProvider,
  ActiveProfileSettings,
  AddonProvider,
  LibraryProvider,
  DownloadProvider,
  SimklProvider,
  PindleProvider,
  WatchPartyProvider,
];

export function StoreProviders({ children }: { children: ReactNode }) {
  return providers.reduceRight<ReactNode>((inner, provider) => createElement(provider, null, inner), children);
}
