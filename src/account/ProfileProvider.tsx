import { type ReactNode, useEffect, useState } from 'react';
import { useAuthStore } from '#/core/AuthProvider';
import { createHolder } from '#/core/holder';
import { onActiveProfileGone } from '#/core/profileGone';
import { subscribeProfileSync } from '#/core/syncBuses';
import { reportError } from '#/core/telemetry';
import { wipeProfileMediaServerSecrets } from '#/mediaservers/mediaServerSecrets';
import { useTheme } from '#/ui/useThemedStyles';
import { notifyActiveProfileLost } from './profileLost';
import { profileService } from './profileService';
import { createProfileStore, type ProfilesState } from './profileStore';

const holder = createHolder<ProfilesState>('useProfiles must be used within ProfileProvider');

export const useProfiles = holder.useHolder;
export const useProfilesStore = holder.useHolderStore;

export function ProfileProvider({ children }: { children: ReactNode }) {
  const account = useAuthStore();
  const { refreshTheme } = useTheme();
  const [{ store, connect }] = useState(() =>
    createProfileStore({
      service: profileService,
      account,
      onActiveProfileGone,
      subscribeProfileSync,
      refreshTheme,
      report: reportError,
      wipeMediaServerSecrets: wipeProfileMediaServerSecrets,
      onActiveProfileLost: notifyActiveProfileLost,
    }),
  );
  useEffect(() => connect(), [connect]);
  return <holder.HolderProvider store={store}>{children}</holder.HolderProvider>;
}
