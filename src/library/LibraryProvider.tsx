import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { profileService } from '#/account/profileService';
import { monotonicClock, systemClock } from '#/core/clock';
import { reportError } from '#/core/reports/telemetry';
import { apiClient } from '#/core/requests/apiClient';
import { backendOnline } from '#/core/requests/backendOnline';
import { authService } from '#/core/session/authService';
import { guestSession } from '#/core/session/guestSession';
import { freshAccessToken } from '#/core/session/tokenRefresh';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { emitAddonSync, emitProfileSync, emitSettingsSync } from '#/core/syncBuses';
import { onAppStateChange } from '#/platform/device/appState';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { emitHandoffNotice, emitHistoryRemoved, emitTitleMarked } from './libraryEvents';
import { createLibraryStore, type LibraryState } from './store/libraryStore';
import { createSyncEngine } from './sync/syncEngine';
import { syncService } from './sync/syncService';
import { openSyncSocket } from './sync/syncSocket';
import { simklService } from './trackers/trackerServices';

const context = createStoreContext<LibraryState>('useLibrary must be used within LibraryProvider');

export const useLibrary = context.useStoreContext;
export const useLibraryStore = context.useStoreApi;

const createStore = () =>
  createLibraryStore({
    storage,
    clock: systemClock,
    monotonicClock,
    sync: syncService,
    guest: guestSession,
    listeners: {
      simkl: simklService,
      emitTitleMarked,
      emitHistoryRemoved,
    },
    createEngine: (getProfileId) =>
      createSyncEngine({
        api: apiClient,
        storage,
        clock: monotonicClock,
        openSocket: openSyncSocket,
        getToken: freshAccessToken,
        getUserId: () => authService.getStoredUser()?.id ?? null,
        getProfileId,
        emitHandoff: emitHandoffNotice,
        noteConnected: backendOnline.noteSocketConnected,
        appVersion: deviceInfo.appVersion,
      }),
    profileIds: () => profileService.getCachedProfiles().map(({ id }) => id),
    isSignedIn: authService.isAuthenticated,
    subscribeAccessToken,
    onAppStateChange,
    backendOnline,
    emitAddonSync,
    emitSettingsSync,
    emitProfileSync,
    report: reportError,
  });

export function LibraryProvider({ children }: { children: ReactNode }) {
  const profiles = useProfilesStore();
  const [{ store, setProfile, connect }] = useState(createStore);
  // A layout effect runs before the screens are painted, so none shows the previous profile's library. It also runs
  // before an edit could be stored for a profile that was just removed from the device.
  useLayoutEffect(() => {
    const follow = () => {
      const { activeProfile, profiles: all } = profiles.getState();
      setProfile(activeProfile?.id ?? null, all[0]?.id);
    };
    follow();
    return profiles.subscribe(follow);
  }, [profiles, setProfile]);
  useEffect(() => connect(), [connect]);
  return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
}
