import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { steadyClock } from '#/core/clock';
import { createHolder } from '#/core/holder';
import { setPlaybackTelemetryDisabled } from '#/core/reports/telemetry';
import { accountReach } from '#/core/requests/accountReach';
import { setActiveMediaServers } from '#/core/servers/activeMediaServers';
import { registerSecretBases } from '#/core/servers/secretBases';
import { tokenStore } from '#/core/session/tokenStore';
import { storage } from '#/core/storage';
import { subscribeSettingsSync } from '#/core/syncBuses';
import { createSettingsStore, type SettingsState } from './settingsStore';
import { pullSettings, pushSettings } from './settingsSync';
import { landscapePlayerHeightDp } from './values/playerHeight';

const holder = createHolder<SettingsState>('useSettings must be used within SettingsProvider');

export const useSettings = holder.useHolder;
export const useSettingsStore = holder.useHolderStore;

interface SettingsProviderProps {
  /** Of the active profile; null while there is none. */
  profileId: string | null;
  children: ReactNode;
}

export function SettingsProvider({ profileId, children }: SettingsProviderProps) {
  const [{ store, setProfile, connect }] = useState(() =>
    createSettingsStore(
      {
        storage,
        sync: { pullSettings, pushSettings },
        clock: steadyClock,
        reach: accountReach,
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
  // Before the next frame, so that no screen shows one profile with the settings of another.
  useLayoutEffect(() => setProfile(profileId), [setProfile, profileId]);
  useEffect(() => connect(), [connect]);
  return <holder.HolderProvider store={store}>{children}</holder.HolderProvider>;
}
