import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { monotonicClock } from '#/core/clock';
import { setPlaybackTelemetryDisabled } from '#/core/reports/telemetry';
import { backendOnline } from '#/core/requests/backendOnline';
import { setActiveMediaServers } from '#/core/servers/activeMediaServers';
import { registerSecretBases } from '#/core/servers/secretBases';
import { tokenStore } from '#/core/session/tokenStore';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { subscribeSettingsSync } from '#/core/syncBuses';
import { createSettingsStore, type SettingsState } from './settingsStore';
import { pullSettings, pushSettings } from './settingsSync';
import { landscapePlayerHeightDp } from './values/playerHeight';

const context = createStoreContext<SettingsState>('useSettings must be used within SettingsProvider');

export const useSettings = context.useStoreContext;
export const useSettingsStore = context.useStoreApi;

interface SettingsProviderProps {
  profileId: string | null;
  children: ReactNode;
}

export function SettingsProvider({ profileId, children }: SettingsProviderProps) {
  const [{ store, setProfile, connect }] = useState(() =>
    createSettingsStore(
      {
        storage,
        sync: { pullSettings, pushSettings },
        clock: monotonicClock,
        backendOnline,
        currentSession: tokenStore.currentSession,
        subscribeSettingsSync,
        playerHeight: landscapePlayerHeightDp,
        setTelemetryDisabled: setPlaybackTelemetryDisabled,
        registerSecretBases,
        setActiveMediaServers,
      },
      profileId,
    ),
  );
  // Before the next paint, so that no screen shows a profile with another one's settings.
  useLayoutEffect(() => setProfile(profileId), [setProfile, profileId]);
  useEffect(() => connect(), [connect]);
  return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
}
