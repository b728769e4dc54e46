import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { onProfileDeleted } from '#/account/profileLost';
import { useAddonsStore } from '#/addons/AddonProvider';
import { systemClock } from '#/core/clock';
import { fetchNetworkState } from '#/core/network';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { storage } from '#/core/storage';
import { createStoreContext } from '#/core/storeContext';
import { onGuestAdopted } from '#/library/libraryEvents';
import { checkCompanion } from '#/platform/launch';
import { hasDownloadEngine } from '#/platform/transfers/hasDownloadEngine';
import { createDownloadStore } from './downloadStore';
import { createDownloadsState, type DownloadsState } from './downloadsState';

const context = createStoreContext<DownloadsState>('useDownloads must be used within DownloadProvider');

export const useDownloads = context.useStoreContext;
export const useDownloadsStore = context.useStoreApi;

async function loadManager() {
  try {
    return (await import('./transfers/deviceDownloads')).downloadManager;
  } catch (error) {
    // A failed import doesn't update `isCompanionOnline`, which the notice depends on.
    await checkCompanion();
    throw error;
  }
}

export function DownloadProvider({ children }: { children: ReactNode }) {
  const profiles = useProfilesStore();
  const addons = useAddonsStore();
  const settings = useSettingsStore();
  const [{ store, setProfile, completeTitles, adoptGuestDownloads, removeAllOf }] = useState(() =>
    createDownloadsState({
      records: createDownloadStore(storage, systemClock),
      isAvailable: hasDownloadEngine,
      loadManager,
      queryStreams: (type, id) => addons.getState().queryAllStreams(type, id),
      isWifiOnly: () => settings.getState().settings.downloadWifiOnly,
      fetchNetworkState,
    }),
  );
  // A layout effect runs before the screens are painted, so none shows another profile's downloads.
  useLayoutEffect(() => {
    const follow = () => {
      const { activeProfile } = profiles.getState();
      setProfile(activeProfile?.id ?? null, activeProfile?.isKid);
    };
    follow();
    return profiles.subscribe(follow);
  }, [profiles, setProfile]);
  // Subscribes in a layout effect, since `LibraryProvider` may emit this event at startup, in a layout effect that runs
  // after this one.
  useLayoutEffect(() => onGuestAdopted(adoptGuestDownloads), [adoptGuestDownloads]);
  useEffect(() => onProfileDeleted(removeAllOf), [removeAllOf]);
  useWhenOnline(completeTitles);
  return <context.StoreProvider store={store}>{children}</context.StoreProvider>;
}
