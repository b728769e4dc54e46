import { type ReactNode, useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { reportError } from '#/core/reports/telemetry';
import { backendOnline } from '#/core/requests/backendOnline';
import { onActiveProfileGone } from '#/core/requests/profileGone';
import { wipeProfileMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import { useAuthStore } from '#/core/session/AuthProvider';
import { clearProfileStorage } from '#/core/session/userScopedKeys';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { subscribeProfileSync } from '#/core/syncBuses';
import { useTheme } from '#/ui/theme/useThemedStyles';
import { notifyActiveProfileLost, notifyProfileDeleted } from './profileLost';
import { profileService } from './profileService';
import { createProfileStore, type ProfilesState } from './profileStore';

const context = createStoreContext<ProfilesState>('useProfiles must be used within ProfileProvider');

export const useProfiles = context.useStoreContext;
export const useProfilesStore = context.useStoreApi;

export function ProfileProvider({ children }: { children: ReactNode }) {
  const account = useAuthStore();
  const { refreshTheme } = useTheme();
  const [{ store, connect }] = useState(() =>
    createProfileStore({
      service: profileService,
      clock: systemClock,
      backendOnline,
      account,
      onActiveProfileGone,
      subscribeProfileSync,
      refreshTheme,
      report: reportError,
      onProfileDeleted(profileId) {
        void wipeProfileMediaServerSecrets(profileId);
        clearProfileStorage(storage, profileId);
        notifyProfileDeleted(profileId);
      },
      onActiveProfileLost: notifyActiveProfileLost,
    }),
  );
  useEffect(() => connect(), [connect]);
  return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
}
